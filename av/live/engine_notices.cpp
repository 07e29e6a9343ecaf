/*
 * Turns the engine's notifications into log lines and queued notices. Play notices go into
 * m_playNotices and look up their play channel only when they run. Record notices go into
 * m_recordNotices; those that name a stream look up its ID at once, on the engine's thread, and
 * carry it along to the application's callback. OnRecordData() and OnSeek() use no queue and call
 * the application directly, since the engine needs their answer.
 */
#include "av/live/engine_notices.h"

#include <cstring>

#include "av/live/live_log.h"
#include "av/net/log_url.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/task_runner.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "LiveShow";
constexpr uint64_t kLogEvery = 1000;

// Building a string from a null pointer is undefined, so null becomes an empty text. The copy also
// outlasts the engine's call, which a queued notice needs.
std::string Text(const char* text) {
    return text ? text : "";
}

// Channels from GetMaxChannels() up are the external ones; negative ones are neither.
bool IsPlayChannel(int channel) {
    return channel >= 0 && channel < AVE::GetMaxChannels();
}

// For the application. Null: the mixed record, which belongs to no stream.
const char* NameOf(int channel, const std::string& streamID) {
    return channel == AVE::kMixedChannel ? nullptr : streamID.c_str();
}

}  // namespace

// With 10 play channels, 3 is looked up in the show, 12 among the external sources, and -1 gives
// an empty text.
std::string EngineNotices::StreamOf(int channel) const {
    if (IsPlayChannel(channel)) return m_show.GetPlayStreamID(channel);
    return channel >= 0 ? m_records.externalStreamID(channel) : "";
}

void EngineNotices::AVE_OnPlayBegin(int channel, const char* url, uint64_t veSeq) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [CVumoLiveShow::AVE_OnPlayBegin] chnIdx: %d, streamUrl: %s, veSeq: %u",
           channel, LogUrl(Text(url)).c_str(), unsigned(veSeq));
    // The start number is part of the kind, so begins of two different starts on a channel are not
    // taken for the same notice.
    const NoticeQueue::Kind begin{"play begin", channel, std::to_string(veSeq)};
    m_playNotices.PostNewest(begin, [this, channel, url = Text(url), veSeq] {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::AVE_OnPlayBegin] enter");
        // Looked up only now, as the channel may have been given up while the notice waited. The
        // URL and the number go along so that a notice of an earlier start can be told apart.
        if (const auto play = m_show.GetPlayChannel(channel))
            play->HandlePlaySuccess(url, uint32_t(veSeq));
    });
}

void EngineNotices::AVE_OnPlayEnd(int channel, const char* url, int reason, uint64_t veSeq,
                                  const uint8_t* detail, int detailLength) {
    std::string text;
    // The detail need not end in a zero, so strnlen stops at the first zero or at the given
    // length: the four bytes 'a', 'b', 0, 'c' give "ab". It is copied because the notice runs
    // after this call.
    if (detail && detailLength > 0)
        text.assign(reinterpret_cast<const char*>(detail),
                    strnlen(reinterpret_cast<const char*>(detail), size_t(detailLength)));
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [CVumoLiveShow::AVE_OnPlayEnd] chnIdx: %d, streamUrl: %s, veSeq: %u, "
           "detail:%d",
           channel, LogUrl(Text(url)).c_str(), unsigned(veSeq), reason);
    if (reason == 0) return;  // we stopped it
    m_playNotices.Post(channel, [this, channel, url = Text(url), reason, veSeq, text] {
        TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveShow::AVE_OnPlayEnd] enter");
        if (const auto play = m_show.GetPlayChannel(channel))
            play->HandlePlayError(url, uint32_t(veSeq), reason, text);
    });
}

void EngineNotices::AVE_OnPlayTraceEvent(int category, int event, int channel) {
    // The kind holds the category but not the event, so a newer event stands in for a waiting one
    // of its own category only.
    const NoticeQueue::Kind trace{"trace", channel, std::to_string(category)};
    m_playNotices.PostNewest(trace, [this, category, event, channel] {
        // Asked when the notice runs, since the engine may have been stopped while it waited.
        if (!m_isEngineStarted()) {
            TV_LOG(ESYSLOG_ERROR, "[CVumoLiveShow::AVE_OnPlayTraceEvent] engine already stoped");
            return;
        }
        if (const auto play = m_show.GetPlayChannel(channel)) play->OnTraceEvent(category, event);
    });
}

// --- Records ---

// A record is closed when its channel may play something else, or nothing.
std::string EngineNotices::StreamOf(int channel, uint64_t record) const {
    // The owner gets both the record's number and what the channel plays now, and settles which
    // stream the record belongs to.
    return m_records.streamOf(record, StreamOf(channel));
}

void EngineNotices::AVE_OnRecordBegin(int channel, uint64_t record, const char* path) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [CVumoLiveShow::AVE_OnRecordBegin] chnIdx: %d, path_and_name: %s", channel,
           Text(path).c_str());
    // Looked up here and copied into the notice: by the time that runs, the channel may already
    // play another stream.
    const std::string streamID = StreamOf(channel, record);
    m_recordNotices.Post(channel, [channel, streamID, path = Text(path)] {
        GetCallbackCenter().OnRecordBegin(NameOf(channel, streamID), path.c_str());
    });
}

void EngineNotices::AVE_OnRecordEnd(int channel, uint64_t record, const char* path,
                                    AVE::RecordEnd reason) {
    const std::string streamID = StreamOf(channel, record);
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [CVumoLiveShow::AVE_OnRecordEnd] chnIdx: %d, streamId: %s, path_and_name: "
           "%s, reason: %d",
           channel, streamID.c_str(), Text(path).c_str(), reason);
    // The application isn't called from here; the owner's ended() takes the record over. It goes
    // through the same queue as the record's begin and file path.
    m_recordNotices.Post(channel, [this, record, reason] { m_records.ended(record, reason); });
}

void EngineNotices::AVE_OnVideoSizeChanged(int channel, int width, int height) {
    const std::string streamID = StreamOf(channel);
    // A play channel without a stream has nothing that the application could match the size to.
    // The mixed record has an empty ID as well but is no play channel, so it goes on, and NameOf()
    // makes its name null.
    if (streamID.empty() && IsPlayChannel(channel)) {
        TV_LOG(ESYSLOG_WARNING,
               "KEY_RECORD [CVumoLiveShow::AVE_OnVideoSizeChanged] chnIdx: %d, width: %d, height: "
               "%d, unmatch state, skip",
               channel, width, height);
        return;
    }
    TV_LOG(
        ESYSLOG_NOTICE,
        "KEY_RECORD [CVumoLiveShow::AVE_OnVideoSizeChanged] chnIdx: %d, streamId: %s, width: %d, "
        "height: %d",
        channel, streamID.c_str(), width, height);
    // The stream ID is in the kind, so a size of the channel's next stream doesn't pass for a
    // newer one of this stream. Width and height are left out, as only the latest size matters.
    m_recordNotices.PostNewest({"video size", channel, streamID}, [=] {
        GetCallbackCenter().OnRecordVideoSizeChanged(NameOf(channel, streamID), width, height);
    });
}

void EngineNotices::AVE_OnRemoteMicOperation(int channel, int operation, int reason) {
    const std::string streamID = StreamOf(channel);
    if (streamID.empty() && IsPlayChannel(channel)) {
        TV_LOG(ESYSLOG_WARNING,
               "KEY_RECORD [CVumoLiveShow::AVE_OnRemoteMicOperation] chnIdx: %d, operation: %d, "
               "reason: %d, unmatch state, skip",
               channel, operation, reason);
        return;
    }
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [CVumoLiveShow::AVE_OnRemoteMicOperation] chnIdx: %d, streamId: %s, "
           "operation: %d, reason: %d",
           channel, streamID.c_str(), operation, reason);
    // Operation and reason are not in the kind, so a later operation on the same stream replaces
    // one that still waits.
    m_recordNotices.PostNewest({"microphone", channel, streamID}, [=] {
        GetCallbackCenter().OnRecordRemoteMicOperation(NameOf(channel, streamID), operation,
                                                       reason);
    });
}

void EngineNotices::OnRecordFilePath(int channel, uint64_t record, const char* path, int kind,
                                     unsigned first, unsigned second) {
    // Tested before anything else, because the log line and the copy below need a real pointer.
    if (!path) {
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveShow::OnRecordFilePath] file path is empty");
        return;
    }
    const std::string streamID = StreamOf(channel, record);
    // Stricter than the test with IsPlayChannel(): an external channel without a stream is skipped
    // too, and only a negative channel passes with an empty ID.
    if (streamID.empty() && channel >= 0) {
        TV_LOG(
            ESYSLOG_WARNING,
            "KEY_RECORD [CVumoLiveShow::OnRecordFilePath] chnIdx: %d, path_and_name: %s, unmatch "
            "state, skip",
            channel, path);
        return;
    }
    // The default capture would copy just the pointer, so the path's text is captured explicitly.
    m_recordNotices.Post(channel, [=, path = std::string(path)] {
        GetCallbackCenter().OnRecordFilePath(NameOf(channel, streamID), path.c_str(), kind, first,
                                             second);
    });
}

int EngineNotices::OnRecordData(int channel, uint64_t record, const void* data, int length) {
    const std::string streamID = StreamOf(channel, record);
    // One count for the blocks of all records together. The old value is tested, so the 1st,
    // 1001st and 2001st blocks are logged.
    if (m_blocks++ % kLogEvery == 0)
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoLiveShow::OnRecordData], nChannelIdx: %d, pszStreamID: %s, data: %p, len : "
               "%d",
               channel, streamID.c_str(), data, length);
    // The data isn't copied, so the application must be done with it when it returns. Unlike in
    // NameOf(), an empty ID becomes null here whatever the channel.
    GetCallbackCenter().OnRecordData(streamID.empty() ? nullptr : streamID.c_str(), data,
                                     unsigned(length));
    // The whole length is reported as taken, whatever the application did with the data.
    return length;
}

int EngineNotices::OnSeek(int channel, uint64_t record, long long offset, int whence) {
    const std::string streamID = StreamOf(channel, record);
    TV_LOG(ESYSLOG_NOTICE,
           "[CVumoLiveShow::OnSeek], nChannelIdx: %d, pszStreamID: %s, offset: %lld, whence : %d",
           channel, streamID.c_str(), offset, whence);
    GetCallbackCenter().OnRecordSeek(streamID.empty() ? nullptr : streamID.c_str(), offset, whence);
    return 0;
}

}  // namespace VUMO::AV
