/*
 * Turns the text of a server's refusal into a PlayDenial. A field is taken over just when it is
 * usable, so the caller gets a plain struct and needs no JSON.
 */
#include "av/live/play_denial.h"

#include "base/json.h"

namespace VUMO::AV {

PlayDenial ReadPlayDenial(const std::string& detail) {
    const CVumoJson json(detail.c_str());
    const int action = json["action"].GetInt();
    PlayDenial denial{.error = json["err"].GetInt()};
    // The range is checked before the cast: an action of 7 stays None instead of becoming a value
    // without an enumerator.
    if (action >= int(PlayDenial::Action::StopPlay) &&
        action <= int(PlayDenial::Action::Redispatch))
        denial.action = PlayDenial::Action(action);
    const CVumoJson servers = json["ins"];
    for (unsigned i = 0; i < servers.GetArraySize(); ++i) {
        const std::string ip = servers[i]["ip"].GetStdString();
        // Address and port go in together or not at all, so ips[i] belongs to ports[i].
        if (ip.empty() || !servers[i].HasMember("port")) continue;
        denial.ips.push_back(ip);
        denial.ports.push_back(std::to_string(servers[i]["port"].GetInt()));
    }
    return denial;
}

const char* PlayDenyActionName(PlayDenial::Action action) {
    switch (action) {
        case PlayDenial::Action::StopPlay:
            return "StopPlay";
        case PlayDenial::Action::TryNextIP:
            return "TryNextIP";
        case PlayDenial::Action::Redirect:
            return "Redirect";
        case PlayDenial::Action::Redispatch:
            return "Redispatch";
        case PlayDenial::Action::None:
            break;
    }
    return "Invalid Action";
}

}  // namespace VUMO::AV
