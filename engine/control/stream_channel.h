#pragma once

#include <optional>

#include "engine/control/mix_channel.h"
#include "engine/control/net_src_proxy.h"
#include "engine/control/play_mix.h"
#include "engine/control/play_record.h"
#include "engine/framework/fork_module.h"

namespace AVE {

// One play channel: pulls a stream, and records it as it arrives, gives it to the mix, or both, as
// the engine's mode wants. Driven by the engine's caller.
class CStreamChannel {
public:
    CStreamChannel(int index, EngineMode mode, CEngineReceivers& receivers, CMixChannel& mixed);

    void AddTo(CModuleGraph& graph);
    // After the graph's start.
    void Prepare();

    CNetSrcProxy& Source() { return m_source; }
    // Null in a mode without it.
    CPlayRecord* Record() { return m_record ? &*m_record : nullptr; }
    CPlayMix* Mix() { return m_mix ? &*m_mix : nullptr; }

    void GetPlayOutStatus(PlayOutStatus& status);

private:
    void ConnectSource(CEngineReceivers& receivers);

    const int m_index;
    CMixChannel& m_mixed;
    std::optional<CPlayRecord> m_record;
    std::optional<CPlayMix> m_mix;
    CForkModule<2> m_videoFork{"vfork"};
    CForkModule<2> m_audioFork{"afork"};
    CNetSrcProxy m_source;  // last: its thread feeds the others
    uint32_t m_lastQueryMs = 0;
};

}  // namespace AVE
