#pragma once

#include "engine/control/module_graph.h"
#include "engine/control/net_src_proxy.h"
#include "engine/control/record_target.h"
#include "engine/record/rtp_parser.h"

namespace AVE {

// One play channel: pulls a stream and can record it as it arrives.
// Driven by the engine's caller; its modules call the receivers on their own threads.
class CPlayChannel final : private CRecordTarget::IFeed {
public:
    CPlayChannel(int index, CEngineReceivers& receivers);

    // Source, parser and recorder, in this order, and the joins between them.
    void AddTo(CModuleGraph& graph);

    CNetSrcProxy& Source() { return m_source; }
    CRecordTarget& Record() { return m_record; }

    // After the graph's start, so that nothing is copied until a record begins.
    void PauseParser() { m_parser.Stop(); }

    void GetPlayOutStatus(PlayOutStatus& status);

private:
    void CompleteSettings(RecordSettings& settings) override;
    void StartFeed(const RecordSettings& settings) override;
    void StopFeed() override { m_parser.Stop(); }

    void ConnectSource(CEngineReceivers& receivers);
    void ConnectParser(CEngineReceivers& receivers);

    const int m_index;
    CRecordTarget m_record;
    CRtpParser m_parser;
    CNetSrcProxy m_source;  // last: its thread feeds the others
    uint32_t m_lastQueryMs = 0;
};

}  // namespace AVE
