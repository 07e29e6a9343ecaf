#pragma once

#include "engine/control/engine.h"
#include "engine/control/engine_receivers.h"
#include "engine/control/module_graph.h"
#include "engine/control/net_src_proxy.h"
#include "engine/record/recorder.h"
#include "engine/record/rtp_parser.h"

namespace AVE {

// One play channel: pulls a stream and can record it as it arrives.
// Driven by the engine's caller; its modules call the receivers on their own threads.
class CPlayChannel {
public:
    CPlayChannel(int index, CEngineReceivers& receivers);

    // Source, parser and recorder, in this order, and the joins between them.
    void AddTo(CModuleGraph& graph);

    CNetSrcProxy& Source() { return m_source; }

    // After the graph's start, so that nothing is copied until a record begins.
    void PauseParser() { m_parser.Stop(); }

    int StartRecord(const char* path, MuxType container, const RecordOptions& options,
                    bool metadataFile);
    void FinishRecord();  // without waiting for it
    int StopRecord();
    MuxerStatus GetMuxerStatus();
    uint32_t GetLastSideInfoTime() { return m_recorder.Muxer().GetLastSideInfoTime(); }

    void GetPlayOutStatus(PlayOutStatus& status);

private:
    void ConnectSource(CEngineReceivers& receivers);
    void ConnectRecorder(CEngineReceivers& receivers);

    const int m_index;
    CRecorder m_recorder;
    CRtpParser m_parser;
    CNetSrcProxy m_source;  // last: its thread feeds the others
    uint32_t m_lastQueryMs = 0;
};

}  // namespace AVE
