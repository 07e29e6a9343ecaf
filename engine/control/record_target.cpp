/*
 * Runs one recorder together with the modules that feed it, and passes the muxer's events to the
 * receivers under a fixed channel number. The feed is stopped before a new record's settings are
 * completed and before the recorder finishes, and it starts only once the recorder has taken the
 * record.
 */
#include "engine/control/record_target.h"

#include <algorithm>

namespace AVE {

CRecordTarget::CRecordTarget(int channel, CEngineReceivers& receivers, IFeed& feed) : m_feed(feed) {
    m_recorder.SetIndex(channel);
    RecordSinks& sinks = m_recorder.Muxer().Sinks();
    sinks.begun = [&receivers, channel](const RecordSettings& record) {
        receivers.OnRecordBegin(channel, record);
    };
    sinks.ended = [&receivers, channel](const RecordSettings& record, RecordEnd reason) {
        receivers.OnRecordEnd(channel, record, reason);
    };
    sinks.data = [&receivers, channel](const RecordSettings& record, const uint8_t* data,
                                       int size) {
        return receivers.OnRecordData(channel, record, data, size);
    };
    sinks.seek = [&receivers, channel](const RecordSettings& record, int64_t offset, int whence) {
        return receivers.OnRecordSeek(channel, record, offset, whence);
    };
    sinks.path = [&receivers, channel](const RecordSettings& record, const std::string& path,
                                       int kind, uint32_t beginMs, uint32_t endMs) {
        receivers.OnRecordFile(channel, record, path, kind, beginMs, endMs);
    };
}

int CRecordTarget::Start(RecordSettings settings) {
    // Checked before the feed is touched, because settings refused here must not cut off the
    // frames of a running record.
    if (CMuxer::Accepts(settings)) {
        // A frame in the former record's audio format would be the new record's first.
        m_feed.StopFeed();
        m_feed.CompleteSettings(settings);
    }
    const int result = m_recorder.StartRecord(settings);
    if (result == 0) m_feed.StartFeed(settings);
    return result;
}

void CRecordTarget::Finish() {
    m_feed.StopFeed();
    m_recorder.FinishRecord();
    m_feed.OnRecordFinished();
}

// The feed is already off and its modules released when StopRecord() begins to wait.
int CRecordTarget::Stop() {
    Finish();
    return m_recorder.StopRecord();
}

MuxerStatus CRecordTarget::GetStatus() const {
    const auto progress = m_recorder.Muxer().GetStatus();
    // A larger file is reported as 4294967295 bytes. A plain cast would wrap, and 5 GiB would read
    // as 1 GiB.
    return {.path = progress.path,
            .timeMs = progress.timeMs,
            .fileBytes = uint32_t(std::min<uint64_t>(progress.bytes, UINT32_MAX))};
}

}  // namespace AVE
