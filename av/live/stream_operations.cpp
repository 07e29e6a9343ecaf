#include "av/live/stream_operations.h"

#include <utility>

#include "av/live/live_log.h"
#include "av/live/live_show.h"
#include "av/net/log_url.h"
#include "av/settings/task_runner.h"
#include "base/url.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Impl";

bool HasBlank(const std::string& text) {
    return text.find(' ') != text.npos;
}

}  // namespace

StreamOperations::StreamOperations(CVumoLiveShow& show, EngineOwner& engine, Setting& setting,
                                   std::function<void()> startEngineIfNeeded)
    : m_show(show),
      m_engine(engine),
      m_setting(setting),
      m_startEngineIfNeeded(std::move(startEngineIfNeeded)) {}

// --- Channel and play ---

bool StreamOperations::LoginChannel(const std::string& userID, const std::string& userName,
                                    const std::string& channelID) {
    if (HasBlank(userID)) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::LoginChannel] contain empty character");
        return false;
    }
    RunOnMainTask([this, userID, userName, channelID] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::LoginChannel] enter");
        VerboseLog("loginChannel, channelID(%s), userID(%s)", channelID.c_str(), userID.c_str());
        m_setting.SetUserID(userID);
        m_setting.SetUserName(userName);
        m_show.LoginChannel(userID, userName, channelID);
    });
    return true;
}

bool StreamOperations::LogoutChannel() {
    RunOnMainTask([this] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::LogoutChannel] enter");
        VerboseLog("logoutChannel");
        m_show.LogoutChannel();
    });
    return true;
}

bool StreamOperations::PlayStream(const std::string& streamID, unsigned channel,
                                  VumoStreamExtraPlayInfo* extra) {
    VumoStreamExtraPlayInfo taken;
    if (extra) std::swap(taken, *extra);
    RunOnMainTask([this, streamID, channel, taken = std::move(taken)] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::PlayStream] enter");
        VerboseLog("playStream, streamID(%s), channelIndex(%d)", LogUrl(streamID).c_str(),
                   int(channel));
        m_startEngineIfNeeded();
        m_show.PlayStream(streamID, channel, taken);
    });
    return true;
}

bool StreamOperations::StopPlayStream(const std::string& streamID) {
    RunOnMainTask([this, streamID] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::StopPlayStream] enter");
        VerboseLog("stopPlayStream, streamID(%s)", LogUrl(streamID).c_str());
        m_show.StopPlayStream(streamID);
    });
    return true;
}

void StreamOperations::ActivateAudioPlayStream(int channel, bool active) {
    RunOnMainTask([this, channel, active] {
        m_activations[channel].audio = active;
        m_engine.Use("ActivateAudioPlayStream",
                     [&](auto& engine) { return engine.ActivateAudioPlayStream(channel, active); });
    });
}

void StreamOperations::ActivateVideoPlayStream(int channel, bool active, int layer) {
    RunOnMainTask([this, channel, active, layer] {
        m_activations[channel].video = active;
        m_activations[channel].videoLayer = layer;
        m_engine.Use("ActivateVideoPlayStream", [&](auto& engine) {
            return engine.ActivateVideoPlayStream(channel, active, layer);
        });
    });
}

void StreamOperations::HandleEngineStart() {
    m_engine.Use("HandleEngineStart", [&](auto& engine) {
        for (const auto& [channel, activation] : m_activations) {
            engine.ActivateAudioPlayStream(channel, activation.audio);
            engine.ActivateVideoPlayStream(channel, activation.video, activation.videoLayer);
        }
        return 0;
    });
    m_show.HandleEngineStart();
}

// --- Publish ---

bool StreamOperations::StartPublish(const std::string& title, const std::string& streamID,
                                    const std::string& mixStreamID, int flag, int seq,
                                    PublishChannelIndex index) {
    if (HasBlank(streamID) || HasBlank(mixStreamID)) {
        TV_LOG(ESYSLOG_ERROR,
               "[VumoAVApiImpl::StartPublish] streamID %s, mixStreamID %s contain empty character",
               LogUrl(streamID).c_str(), LogUrl(mixStreamID).c_str());
        return false;
    }
    RunOnMainTask([=, this] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::StartPublish] enter");
        VerboseLog("startPublish, title(%s), streamID(%s)", title.c_str(),
                   LogUrl(streamID).c_str());
        m_show.StartPublishing({streamID, title, flag, seq}, index);
    });
    return true;
}

bool StreamOperations::StopPublish(int flag, const std::string& msg, PublishChannelIndex index) {
    RunOnMainTask([=, this] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::StopPublish] flag: %d, msg: %s, chnIdx: %d", flag,
               msg.c_str(), index);
        VerboseLog("stopPublish");
        m_show.Publishes().StopPublishing(flag, msg, index);
    });
    return true;
}

void StreamOperations::SetCustomPublishTarget(PublishChannelIndex index, const std::string& url) {
    RunOnMainTask([=, this] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetCustomPublishTarget] idx: %d, url: %s", index,
               GetBaseUrl(url).c_str());
        m_show.Publishes().SetCustomPublishTarget(index, url);
    });
}

bool StreamOperations::UpdateStreamMixConfig(const std::vector<MixInputStreamConfig>&) {
    RunOnMainTask([] {
        TV_LOG(ESYSLOG_NOTICE, "KEY_MIX [VumoAVApiImpl::UpdateStreamMixConfig] enter");
        VerboseLog("updateStreamMixConfig");
    });
    return true;
}

bool StreamOperations::StartPreview(PublishChannelIndex) {
    RunOnMainTask([] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::StartPreview] enter");
        VerboseLog("startPreview");
    });
    return true;
}

bool StreamOperations::StopPreview(PublishChannelIndex) {
    RunOnMainTask([] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::StopPreview] enter");
        VerboseLog("stopPreview");
    });
    return true;
}

}  // namespace VUMO::AV
