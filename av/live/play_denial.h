// What a media server says when it turns a play away. No thread.
#pragma once

#include <string>
#include <vector>

namespace VUMO::AV {

struct PlayDenial {
    enum class Action : int { None = 0, StopPlay = 1, TryNextIP = 2, Redirect = 3, Redispatch = 4 };

    static constexpr int kStreamMissing = 1004;
    static constexpr int kForbidden = 1011;

    Action action = Action::None;  // None also for a text that says nothing usable
    int error = 0;                 // why the play is to stop
    std::vector<std::string> ips;  // where a redirect leads to
    std::vector<std::string> ports;
};

PlayDenial ReadPlayDenial(const std::string& detail);
const char* PlayDenyActionName(PlayDenial::Action action);

}  // namespace VUMO::AV
