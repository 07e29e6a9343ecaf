// Data and events that pass through: from the AV layer's channels to the application's streams.

#include <algorithm>
#include <iterator>

#include "av/settings/task_runner.h"
#include "facade/tivora_impl.h"
#include "tivora/tivora.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";

// Live events of a play.
constexpr int kPlayCameBack = 2;
constexpr int kPlayBrokeOff = 5;

// Negative, so that they can't be mistaken for the channel of a play. PictureSource() sorts them
// out before it asks m_plays.
constexpr int kMainPublishing = -1;
constexpr int kAuxPublishing = -2;

// Texts of a record that outlives the callback it came with.
struct UrlTexts {
    // The count is capped at the size of the array, and null entries are dropped. A list with
    // count 3 whose second entry is null gives two texts, so positions may shift.
    explicit UrlTexts(const AV::VumoUrlList& list) {
        for (uint32_t i = 0; i < std::min<uint32_t>(list.count, std::size(list.urls)); ++i)
            if (list.urls[i]) texts.push_back(list.urls[i]);
    }
    // The pointers in the result belong to texts: it is good only while this object lives, unmoved
    // and unchanged. The constructor's cap keeps the loop within the array, and counting up needs
    // a new list to start at 0.
    AV::VumoUrlList List() const {
        AV::VumoUrlList list;
        for (const std::string& text : texts) list.urls[list.count++] = text.c_str();
        return list;
    }
    std::vector<std::string> texts;
};

}  // namespace

// --- Media threads: no log lines, no waits ---

void VumoTivoraImpl::OnRecordData(const char* streamID, const void* data, unsigned length) {
    // Run() calls the application here and now, with the AV layer's own buffer; nothing is copied
    // or posted.
    m_callbacks.Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnRecordData(streamID, data, length); });
}

// Takes the same direct way as the data. If it were posted, data written after the seek could
// reach the application before it.
void VumoTivoraImpl::OnRecordSeek(const char* streamID, long long offset, int whence) {
    m_callbacks.Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnRecordSeek(streamID, offset, whence); });
}

// Names the source of a picture: -1 and -2 give the fixed names for publishing, another channel
// gives the ID of the stream played there. Nothing comes back for a channel without a play, and
// the callers then drop the picture.
std::optional<std::string> VumoTivoraImpl::PictureSource(int channel) const {
    if (channel == kMainPublishing) return kVumoVideoDataMainPublishingStream;
    if (channel == kAuxPublishing) return kVumoVideoDataAuxPublishingStream;
    std::string streamID = m_plays.StreamIDOf(channel);
    if (streamID.empty()) return std::nullopt;
    return streamID;
}

void VumoTivoraImpl::OnVideoDataCallback(const uint8_t* data, int length, int channel, int width,
                                         int height, int format) {
    // The ID is a string of our own that lasts until Run() returns, so the play may end on "mt"
    // meanwhile.
    const auto streamID = PictureSource(channel);
    if (!streamID) return;
    m_callbacks.Slot<TIVORA::IVumoVideoRenderCallback>().Run([&](auto& callback) {
        callback.OnVideoDataCallback(data, length, streamID->c_str(), width, height, format);
    });
}

// The form for pictures in separate planes. It goes to ICallback, while the one with a single
// buffer goes to IVumoVideoRenderCallback; each has its own registration.
void VumoTivoraImpl::OnVideoDataCallback2(uint8_t** planes, int* lengths, int channel, int width,
                                          int height, int* strides, int format) {
    const auto streamID = PictureSource(channel);
    if (!streamID) return;
    m_callbacks.Slot<ICallback>().Run([&](auto& callback) {
        callback.OnPlayVideoData(planes, lengths, streamID->c_str(), width, height, strides,
                                 format);
    });
}

void VumoTivoraImpl::OnChannelAudioData(int channel, const AVE::ChannelAudioFrame* frame) {
    // Asks m_plays directly, without PictureSource(), so sound is never given one of the
    // publishing names.
    const std::string streamID = m_plays.StreamIDOf(channel);
    if (streamID.empty() || !frame) return;
    m_callbacks.Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnPlayAudioData(streamID.c_str(), *frame); });
}

void VumoTivoraImpl::OnMediaSideInfo(int channel, const unsigned char* data, int length) {
    const std::string streamID = m_plays.StreamIDOf(channel);
    if (streamID.empty()) return;
    // Stands before Run() so that it covers the whole time the application's callback takes.
    const AV::MediaThreadScope onMediaThread;
    m_callbacks.Slot<IMediaSideCallback>().Run(
        [&](auto& callback) { callback.OnRecvMediaSideInfo(streamID.c_str(), data, length); });
}

// --- Live events ---

void VumoTivoraImpl::OnOrbexEvent(int event, AV::EventInfo* info) {
    // Two events matter here; others end before their texts are looked at.
    if ((event != kPlayCameBack && event != kPlayBrokeOff) || !info) return;
    std::string streamID;
    // Keys and values are parallel arrays, read no further than their size even if count is
    // larger. Should "StreamID" occur twice, the last value wins.
    for (uint32_t i = 0; i < std::min<uint32_t>(info->count, std::size(info->keys)); ++i)
        if (info->keys[i] && info->values[i] && std::string_view(info->keys[i]) == "StreamID")
            streamID = info->values[i];
    if (streamID.empty()) return;
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::OnOrbexEvent], pszStreamID = %s, event = %d",
           streamID.c_str(), event);
    // The play is looked up when the job runs, so a stream that was stopped meanwhile counts as
    // not found. The ID is a copy because info belongs to the caller.
    RunOnMain([this, streamID, event] {
        const PlayState* const play = m_plays.Find(streamID);
        if (!play) {
            TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::OnOrbexEvent] stream: %s, CHANNEL NOT FOUND",
                   streamID.c_str());
        } else if (play->IsRecorded()) {
            // The comparison turns the event into 1 or 0: event 2 is reported as 1, event 5 as 0.
            // Plays without a record aren't reported.
            m_callbacks.OnRecordEvent(streamID.c_str(), event == kPlayCameBack);
        }
    });
}

// --- Publishing ---

void VumoTivoraImpl::OnPublishQualityUpdate(const char* streamID, AV::PublishQuality quality, int,
                                            AV::PublishChannelIndex) {
    if (!streamID) return;
    // Text and figures are copied into the job, as streamID need not outlive this call.
    Post([this, streamID = std::string(streamID), quality] {
        m_callbacks.OnPublishQualityUpdate(streamID.c_str(), quality);
    });
}

void VumoTivoraImpl::OnCaptureVideoSizeChanged(int width, int height,
                                               AV::PublishChannelIndex index) {
    Post([=, this] { m_callbacks.OnCaptureVideoSizeChanged(index, width, height); });
}

void VumoTivoraImpl::OnMixStream(const AV::VumoMixStreamResult& result, const char* mixStreamID,
                                 int seq) {
    TV_LOG(ESYSLOG_NOTICE, "KEY_MIX [VumoTivoraImpl::OnMixStream] err: %u, stream: %s",
           result.errorCode, Shown(mixStreamID));
    if (!mixStreamID) return;
    // The application hears of a result twice: here at once, with the AV layer's own structure,
    // and below from "mt" through OnMixStreamResult(), with copies.
    m_callbacks.Slot<ILivePublisherCallback>().Run(
        [&](auto& callback) { callback.OnMixStream(result, mixStreamID, seq); });
    Post([this, error = int(result.errorCode), mixStreamID = std::string(mixStreamID),
          rtmp = UrlTexts(result.rtmp), flv = UrlTexts(result.flv), hls = UrlTexts(result.hls)] {
        // The lists point into the strings held by the job itself, so info may be used during the
        // callback but not kept after it.
        const VumoPublishStreamInfo info{rtmp.List(), flv.List(), hls.List()};
        m_callbacks.Slot<ILivePublisherCallback>().Run(
            [&](auto& callback) { callback.OnMixStreamResult(error, mixStreamID.c_str(), info); });
    });
}

void VumoTivoraImpl::OnChannelNotify(void* value, AV::PublishChannelIndex index) {
    // Both overloads are called in turn, first the one without the index, so a callback that
    // implements either is reached.
    auto& slot = m_callbacks.Slot<ILivePublisherCallback>();
    slot.Run([&](auto& callback) { callback.OnChannelNotify(value); });
    slot.Run([&](auto& callback) { callback.OnChannelNotify(index, value); });
}

void VumoTivoraImpl::OnPassThroughNotify(void* a, void* b, void* c, void* d) {
    // The pointers are untyped, so what they point to can't be copied for a later job; the call
    // has to happen now.
    m_callbacks.Slot<ILivePublisherCallback>().Run(
        [&](auto& callback) { callback.OnPassThroughNotify(a, b, c, d); });
}

}  // namespace VUMO::TIVORA
