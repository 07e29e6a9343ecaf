#pragma once

#include <optional>

#include "engine/control/mixed_record.h"
#include "engine/control/net_src_proxy.h"
#include "engine/control/play_mix.h"
#include "engine/control/play_record.h"
#include "engine/framework/fork_module.h"

namespace AVE {

// One play channel: pulls a stream, and records it as it arrives, gives it to the mix, or both, as
// the engine's mode wants. Driven by the engine's caller.
class CPlayChannel {
public:
    CPlayChannel(int index, EngineMode mode, CEngineReceivers& receivers, CMixedRecord& mixed);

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
    CMixedRecord& m_mixed;
    std::optional<CPlayRecord> m_record;
    std::optional<CPlayMix> m_mix;
    CForkModule<2> m_videoFork{"vfork"};
    CForkModule<2> m_audioFork{"afork"};
    CNetSrcProxy m_source;  // last: its thread feeds the others
    uint32_t m_lastQueryMs = 0;
};

}  // namespace AVE
