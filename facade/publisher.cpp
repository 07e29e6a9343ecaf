#include "facade/publisher.h"

#include <algorithm>
#include <iterator>

#include "facade/log.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";

// Texts of a record that outlives the callback it came with.
struct UrlTexts {
    explicit UrlTexts(const AV::VumoUrlList& list) {
        for (uint32_t i = 0; i < std::min<uint32_t>(list.count, std::size(list.urls)); ++i)
            if (list.urls[i]) texts.push_back(list.urls[i]);
    }
    AV::VumoUrlList List() const {
        AV::VumoUrlList list;
        for (const std::string& text : texts) list.urls[list.count++] = text.c_str();
        return list;
    }
    std::vector<std::string> texts;
};

}  // namespace

void Publisher::OnQuality(const char* streamID, const AV::PublishQuality& quality) {
    if (streamID)
        m_main.PostCall(m_callbacks, &CallbackCenter::OnPublishQualityUpdate, streamID, quality);
}

void Publisher::OnCaptureSize(AV::PublishChannelIndex index, int width, int height) {
    m_main.PostCall(m_callbacks, &CallbackCenter::OnCaptureVideoSizeChanged, index, width, height);
}

void Publisher::OnMixStream(const AV::VumoMixStreamResult& result, const char* mixStreamID,
                            int seq) {
    TV_LOG(ESYSLOG_NOTICE, "KEY_MIX [VumoTivoraImpl::OnMixStream] err: %u, stream: %s",
           result.errorCode, Shown(mixStreamID));
    if (!mixStreamID) return;
    m_callbacks.Slot<ILivePublisherCallback>().Run(
        [&](auto& callback) { callback.OnMixStream(result, mixStreamID, seq); });
    m_main.Post([this, error = int(result.errorCode), mixStreamID = std::string(mixStreamID),
                 rtmp = UrlTexts(result.rtmp), flv = UrlTexts(result.flv),
                 hls = UrlTexts(result.hls)] {
        const VumoPublishStreamInfo info{rtmp.List(), flv.List(), hls.List()};
        m_callbacks.Slot<ILivePublisherCallback>().Run(
            [&](auto& callback) { callback.OnMixStreamResult(error, mixStreamID.c_str(), info); });
    });
}

void Publisher::OnChannelNotify(void* value, AV::PublishChannelIndex index) {
    auto& slot = m_callbacks.Slot<ILivePublisherCallback>();
    slot.Run([&](auto& callback) { callback.OnChannelNotify(value); });
    slot.Run([&](auto& callback) { callback.OnChannelNotify(index, value); });
}

void Publisher::OnPassThroughNotify(void* a, void* b, void* c, void* d) {
    m_callbacks.Slot<ILivePublisherCallback>().Run(
        [&](auto& callback) { callback.OnPassThroughNotify(a, b, c, d); });
}

}  // namespace VUMO::TIVORA
