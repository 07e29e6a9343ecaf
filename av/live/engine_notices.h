// Takes the engine's notifications, which come on its own threads, over to "mt". How many wait
// there doesn't depend on what a stream sends.
//
// Nothing here waits for "mt", since "mt" waits for the engine in its turn; and nothing calls the
// application from inside an engine call, except the record data, which the muxer's thread hands
// over itself.
#pragma once

#include <atomic>
#include <functional>
#include <string>

#include "av/live/engine_owner.h"
#include "av/live/live_show.h"
#include "av/live/notice_queue.h"
#include "av/settings/task_runner.h"

namespace VUMO::AV {

class EngineNotices final : public AVE::CEngine::IStreamNotify,
                            public AVE::CEngine::CRecordDataCallback,
                            public AVE::CEngine::CRecordPathCallback {
public:
    // What the owner knows about records.
    struct RecordEvents {
        std::function<void(uint64_t record, int reason)> ended;  // on "mt"
        // Any thread.
        std::function<std::string(uint64_t record, const std::string& playedNow)> streamOf;
        std::function<std::string(int channel)> externalStreamID;
    };

    EngineNotices(CVumoLiveShow& show, RecordEvents records, std::function<bool()> isEngineStarted)
        : m_show(show),
          m_records(std::move(records)),
          m_isEngineStarted(std::move(isEngineStarted)) {}

    void AVE_OnPlayBegin(int channel, const char* url, uint64_t veSeq) override;
    void AVE_OnPlayEnd(int channel, const char* url, int reason, uint64_t veSeq,
                       const uint8_t* detail, int detailLength) override;
    void AVE_OnRecordBegin(int channel, uint64_t record, const char* path) override;
    void AVE_OnRecordEnd(int channel, uint64_t record, const char* path,
                         AVE::RecordEnd reason) override;
    void AVE_OnVideoSizeChanged(int channel, int width, int height) override;
    void AVE_OnPlayTraceEvent(int category, int event, int channel) override;
    void AVE_OnRemoteMicOperation(int channel, int operation, int reason) override;

    int OnRecordData(int channel, uint64_t record, const void* data, int length) override;
    int OnSeek(int channel, uint64_t record, long long offset, int whence) override;
    void OnRecordFilePath(int channel, uint64_t record, const char* path, int kind, unsigned first,
                          unsigned second) override;

    // On "mt": what is queued about records, without waiting for its turn.
    void DeliverRecordNotices() { m_recordNotices.DeliverAll(); }

private:
    std::string StreamOf(int channel, uint64_t record) const;
    // Empty also for the mixed record and for external channels.
    std::string StreamOf(int channel) const;

    CVumoLiveShow& m_show;
    const RecordEvents m_records;
    const std::function<bool()> m_isEngineStarted;
    std::atomic<uint64_t> m_blocks{0};

    NoticeQueue m_playNotices;
    NoticeQueue m_recordNotices;
};

}  // namespace VUMO::AV
