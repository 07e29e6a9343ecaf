// Counts at a fixed pace what is played over the own transport, for the service's accounts. On
// "mt".
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/signal.h"
#include "base/timer.h"
#include "engine/control/engine.h"

namespace VUMO::AV {

class ChargeSampler : private CVUMOTimer, public has_slots {
public:
    struct Moment {
        std::vector<AVE::PlayOutStatus> plays;  // those over the own transport
        std::string roomID;
    };
    explicit ChargeSampler(std::function<Moment()> look) : m_look(std::move(look)) {}

    // The service's configuration sets the pace; none until then.
    void Init();
    void Uninit();
    void OnTimer(unsigned id) override;

private:
    void HandleCycleDidChange(unsigned seconds);

    const std::function<Moment()> m_look;
};

}  // namespace VUMO::AV
