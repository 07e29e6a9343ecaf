// The AV object's channel, play and publish operations, and its settings.

#include "av/live/av_api_impl.h"
#include "av/live/live_log.h"
#include "av/live/live_show.h"
#include "av/net/log_url.h"
#include "av/settings/task_runner.h"
#include "base/names.h"
#include "engine/framework/engine_config.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Impl";

// Looks for the space character alone: "a b" has a blank, while an empty text or one with a tab
// passes.
bool HasBlank(const std::string& text) {
    return text.find(' ') != text.npos;
}

}  // namespace

// --- Channel and play ---

bool VumoAVApiImpl::LoginChannel(const std::string& userID, const std::string& userName,
                                 const std::string& channelID) {
    // Checked in the caller's thread, before a task is made, so that the refusal can be returned.
    // The name and the channel ID are taken as they come.
    if (HasBlank(userID)) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::LoginChannel] contain empty character");
        return false;
    }
    // The texts are copied into the task, because the caller's references may be gone by the time
    // it runs. The object itself is not copied, so it has to outlive the task.
    RunOnMainTask([this, userID, userName, channelID] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::LoginChannel] enter");
        VerboseLog("loginChannel, channelID(%s), userID(%s)", channelID.c_str(), userID.c_str());
        m_setting.SetUserID(userID);
        m_setting.SetUserName(userName);
        m_liveShow->LoginChannel(userID, userName, channelID);
    });
    // Says that the login was passed on, not that it succeeded: what the show answers stays in the
    // task.
    return true;
}

bool VumoAVApiImpl::LogoutChannel() {
    RunOnMainTask([this] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::LogoutChannel] enter");
        VerboseLog("logoutChannel");
        m_liveShow->LogoutChannel();
    });
    return true;
}

bool VumoAVApiImpl::PlayStream(const std::string& streamID, unsigned channel,
                               VumoStreamExtraPlayInfo* extra) {
    VumoStreamExtraPlayInfo taken;
    // Takes the contents over instead of copying them: the caller's object is left with what a
    // fresh one holds. With null the stream plays with those defaults.
    if (extra) std::swap(taken, *extra);
    RunOnMainTask([this, streamID, channel, taken = std::move(taken)] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::PlayStream] enter");
        VerboseLog("playStream, streamID(%s), channelIndex(%d)", LogUrl(streamID).c_str(),
                   int(channel));
        // Comes first, in the same task, so that the start has been tried before the show plays
        // the stream.
        StartEngineIfNeeded();
        m_liveShow->PlayStream(streamID, channel, taken);
    });
    return true;
}

bool VumoAVApiImpl::StopPlayStream(const std::string& streamID) {
    RunOnMainTask([this, streamID] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::StopPlayStream] enter");
        VerboseLog("stopPlayStream, streamID(%s)", LogUrl(streamID).c_str());
        m_liveShow->StopPlayStream(streamID);
    });
    return true;
}

// Goes straight to the engine, past the show, and by channel, not by stream ID. It does not start
// an engine as PlayStream() does.
void VumoAVApiImpl::ActivateAudioPlayStream(int channel, bool active) {
    RunOnMainTask([this, channel, active] {
        m_engine.Use("ActivateAudioPlayStream",
                     [&](auto& engine) { return engine.ActivateAudioPlayStream(channel, active); });
    });
}

void VumoAVApiImpl::ActivateVideoPlayStream(int channel, bool active, int layer) {
    RunOnMainTask([this, channel, active, layer] {
        // The function refers to the task's own copies, so it has to be called before Use()
        // returns.
        m_engine.Use("ActivateVideoPlayStream", [&](auto& engine) {
            return engine.ActivateVideoPlayStream(channel, active, layer);
        });
    });
}

// --- Publish ---

bool VumoAVApiImpl::StartPublish(const std::string&, const std::string& streamID,
                                 const std::string& mixStreamID, int, int, int, int,
                                 PublishChannelIndex) {
    // A blank in either ID is enough to fail. This comes before Refuse(), so a malformed ID gets
    // its own log line; an empty one passes.
    if (HasBlank(streamID) || HasBlank(mixStreamID)) {
        TV_LOG(ESYSLOG_ERROR,
               "[VumoAVApiImpl::StartPublish] streamID %s, mixStreamID %s contain empty character",
               streamID.c_str(), mixStreamID.c_str());
        return false;
    }
    return Refuse("StartPublish", "publishing");
}

bool VumoAVApiImpl::StopPublish(int, const std::string&, PublishChannelIndex) {
    return Refuse("StopPublish", "publishing");
}

void VumoAVApiImpl::SetCustomPublishTarget(PublishChannelIndex, const std::string&) {
    Refuse("SetCustomPublishTarget", "publishing");
}

// The service mixes nothing and a server has no preview: accepted, without effect.
bool VumoAVApiImpl::UpdateStreamMixConfig(const std::vector<MixInputStreamConfig>&) {
    TV_LOG(ESYSLOG_NOTICE, "KEY_MIX [VumoAVApiImpl::UpdateStreamMixConfig] enter");
    return true;
}
bool VumoAVApiImpl::StartPreview(PublishChannelIndex) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::StartPreview] enter");
    return true;
}
bool VumoAVApiImpl::StopPreview(PublishChannelIndex) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::StopPreview] enter");
    return true;
}

// --- Settings ---

void VumoAVApiImpl::SetConfig(const std::string& config) {
    RunOnMainTask([this, config] {
        // Splits at the first '=', so a value may hold further ones: "a=b=c" gives the key "a" and
        // the value "b=c".
        const size_t mark = config.find('=');
        // Both sides need at least one character. For "key=" the mark is 3 and the size 4, so 3 +
        // 1 < 4 fails; "=x" fails at mark > 0.
        const bool isPair = mark != config.npos && mark > 0 && mark + 1 < config.size();
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetConfig] config: %s", config.c_str());
        if (!isPair) return;
        const std::string key = config.substr(0, mark), value = config.substr(mark + 1);
        // The return keeps this key out of the engine's configuration. Whatever is not exactly
        // "true", such as "1", switches the retry off.
        if (key == "play_loop_retry") return m_setting.playLoopRetry.Set(value == "true");
        // No return here: the domain goes to the settings and then, as the whole text, to the
        // engine's configuration too.
        if (key == "init_domain_name") m_setting.SetFlexibleDomain(value);
        AVE::GetEngineConfig().SetConfig(config.c_str());
    });
}

bool VumoAVApiImpl::SetBusinessType(int type) {
    RunOnMainTask([type] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetBusinessType] %d", type);
        Setting::SetBizType(uint32_t(type));
    });
    return true;
}

void VumoAVApiImpl::SetVerbose(bool verbose) {
    PostToMainTask([this, verbose] { m_setting.verbose.Set(verbose); });
}

void VumoAVApiImpl::SetPlayQualityMoniterCycleInMS(unsigned cycleMs) {
    PostToMainTask([this, cycleMs] { m_setting.playQualityMonitorCycleMs.Set(cycleMs); });
}

void VumoAVApiImpl::SetPublishQualityMoniterCycleInMS(unsigned cycleMs) {
    PostToMainTask([this, cycleMs] { m_setting.publishQualityMonitorCycleMs.Set(cycleMs); });
}

void VumoAVApiImpl::SetMixStreamOutputAudioConfig(int config) {
    // The cast wraps negative numbers: -1 is stored as 4294967295.
    PostToMainTask([this, config] { m_setting.mixStreamOutputAudioConfig.Set(uint32_t(config)); });
}

void VumoAVApiImpl::SetAudioDeviceMode(int mode) {
    RunOnMainTask([this, mode] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetAudioDeviceMode] %d", mode);
        // Lands in the engine's settings, reached through m_compCenter, and not in m_setting like
        // the latency mode below.
        m_compCenter.GetEngineSetting().audioDeviceMode.Set(uint32_t(mode));
    });
}

void VumoAVApiImpl::SetLatencyMode(int mode) {
    RunOnMainTask([this, mode] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetLatencyMode] %d", mode);
        m_setting.latencyMode.Set(uint32_t(mode));
    });
}

void VumoAVApiImpl::SetAudioChannelCount(int count) {
    RunOnMainTask([this, count] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetAudioChannelCount] %d", count);
        m_setting.audioChannelCount.Set(uint32_t(count));
    });
}

void VumoAVApiImpl::SetPlatformInfo(const std::string& info) {
    RunOnMainTask([this, info] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetPlatformInfo], %s", info.c_str());
        m_setting.SetPlatformInfo(info);
    });
}

void VumoAVApiImpl::SetUseTestEnv(bool test) {
    RunOnMainTask([this, test] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetUseTestEnv] %s", BoolToString(test));
        VerboseLog("use Test Environment %d", test);
        m_setting.SetUseTestEnv(test);
    });
}

void VumoAVApiImpl::SetUseAlphaEnv(bool alpha) {
    RunOnMainTask([this, alpha] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetUseAlphaEnv], %s", BoolToString(alpha));
        m_setting.SetUseAlphaEnv(alpha);
    });
}

// Kept for the mixer, which this build lacks.
bool VumoAVApiImpl::SetVideoFPS(int fps) {
    // Stores the rate and no more: the engine is not told from here, and the result does not
    // depend on `fps`.
    RunOnMainTask([this, fps] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetVideoFPS] %d", fps);
        m_setting.videoFps.Set(uint32_t(fps));
    });
    return true;
}
bool VumoAVApiImpl::SetVideoBitrate(int bitrate) {
    RunOnMainTask([this, bitrate] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetVideoBitrate] %d", bitrate);
        m_setting.videoBitrate.Set(uint32_t(bitrate));
    });
    return true;
}

bool VumoAVApiImpl::SetAudioBitrate(int) {
    return Refuse("SetAudioBitrate", "mixer");
}
void VumoAVApiImpl::SetFontFile(const std::string&) {
    Refuse("SetFontFile", "mixer");
}

void VumoAVApiImpl::SetMediaSideCallback(void* user, AVE::CEngine::MediaSideFunction callback) {
    // Logged before the task is made, so the line shows when the application called, not when the
    // engine got the callback. The cast is there because %p takes a void pointer.
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetMediaSideCallback] callback: %p",
           reinterpret_cast<void*>(callback));
    RunOnMainTask([this, user, callback] {
        // The two arguments change places: this method takes `user` first, the engine takes the
        // callback first. `user` is passed on as it is, so the application has to keep it valid
        // while the engine may call back.
        m_engine.Use("VumoAVApiImpl::SetMediaSideCallback",
                     [&](auto& engine) { return engine.SetMediaSideCallback(callback, user); });
    });
}

bool VumoAVApiImpl::UploadLog() {
    return Refuse("UploadLog", "log upload");
}

// --- Decoded media ---

void VumoAVApiImpl::SetPlayVolume(int, int) {
    // These four do no more than call Refuse(): they make no task and read no argument, hence the
    // parameters without names.
    Refuse("SetPlayVolume", "mixer");
}
void VumoAVApiImpl::SetExternalRender(bool, int, bool) {
    Refuse("SetExternalRender", "video decoder");
}
bool VumoAVApiImpl::EnableStreamVideoDecode(int, bool) {
    return Refuse("EnableStreamVideoDecode", "video decoder");
}
void VumoAVApiImpl::EnableExternalAudioData(bool, int, int) {
    Refuse("EnableExternalAudioData", "mixer");
}

}  // namespace VUMO::AV
