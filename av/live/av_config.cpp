/*
 * Turns the application's calls into tasks that write the settings and, where a running engine has
 * to know as well, call it through m_engine. A "key=value" text is taken apart, a few keys are
 * handled here, and the rest goes to the engine's configuration as it came. Frame rate, bitrate
 * and the media side callback are kept besides being passed on, so that ConfigureNewEngine() can
 * give them to an engine created later. It has to run once that engine exists. The engine calls
 * the application's callback through a small function made in ConnectMediaSide().
 */
#include "av/live/av_config.h"

#include <utility>

#include "av/live/live_log.h"
#include "av/settings/engine_setting.h"
#include "av/settings/task_runner.h"
#include "base/names.h"
#include "engine/framework/engine_config.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Impl";

}  // namespace

// Keeps references: the two settings and the engine's owner have to outlive this object, and it
// has to outlive the tasks that capture it.
AvConfig::AvConfig(Setting& setting, EngineSetting& engineSetting, EngineOwner& engine)
    : m_setting(setting), m_engineSetting(engineSetting), m_engine(engine) {}

void AvConfig::SetConfig(const std::string& config) {
    RunOnMainTask([this, config] {
        const size_t mark = config.find('=');
        // False for a text without '=', with nothing before the first one or with nothing after
        // it; key and value are then empty and are logged that way.
        const bool isPair = mark != config.npos && mark > 0 && mark + 1 < config.size();
        const std::string key = isPair ? config.substr(0, mark) : "";
        const std::string value = isPair ? config.substr(mark + 1) : "";
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetConfig] config: %s, key: %s, value: %s",
               config.c_str(), key.c_str(), value.c_str());
        if (!isPair) return;
        // All that count channels must count the same.
        if (key == AVE::config::kMaxChannels.name && m_engine.Exists()) {
            // The whole text is dropped, so it does not reach the engine's configuration. The same
            // key passes as long as no engine exists.
            TV_LOG(ESYSLOG_WARNING, "[VumoAVApiImpl::SetConfig] the engine keeps its channels");
            return;
        }
        if (key == AVE::config::kPlayLoopRetry.name) {
            const bool isOn = value == "true";
            TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetConfig] play loop retry: %s",
                   BoolToString(isOn));
            // Returns, so that this key stays out of the engine's configuration; the domain and
            // the write limit below go on to it.
            return m_setting.playLoopRetry.Set(isOn);
        }
        if (key == AVE::config::kInitDomainName.name) {
            TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetConfig] init domain: %s", config.c_str());
            m_setting.SetFlexibleDomain(value);
        }
        if (key == AVE::config::kMuxerWriteLimit.name)
            TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetConfig] cache size: %s", value.c_str());
        AVE::GetEngineConfig().SetConfig(config.c_str());
    });
}

void AvConfig::SetBusinessType(int type) {
    RunOnMainTask([type] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetBusinessType] %d", type);
        Setting::SetBizType(uint32_t(type));
    });
}

void AvConfig::SetVerbose(bool verbose) {
    PostToMainTask([this, verbose] { m_setting.verbose.Set(verbose); });
}

void AvConfig::SetPlayQualityMoniterCycleInMS(unsigned cycleMs) {
    PostToMainTask([this, cycleMs] { m_setting.playQualityMonitorCycleMs.Set(cycleMs); });
}

void AvConfig::SetPublishQualityMoniterCycleInMS(unsigned cycleMs) {
    PostToMainTask([this, cycleMs] { m_setting.publishQualityMonitorCycleMs.Set(cycleMs); });
}

void AvConfig::SetMixStreamOutputAudioConfig(int config) {
    PostToMainTask([this, config] { m_setting.mixStreamOutputAudioConfig.Set(uint32_t(config)); });
}

void AvConfig::SetAudioDeviceMode(int mode) {
    RunOnMainTask([this, mode] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetAudioDeviceMode] %d", mode);
        m_engineSetting.audioDeviceMode.Set(uint32_t(mode));
    });
}

void AvConfig::SetLatencyMode(int mode) {
    RunOnMainTask([this, mode] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetLatencyMode] %d", mode);
        m_setting.latencyMode.Set(uint32_t(mode));
    });
}

void AvConfig::SetAudioChannelCount(int count) {
    RunOnMainTask([this, count] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetAudioChannelCount] %d", count);
        m_setting.audioChannelCount.Set(uint32_t(count));
    });
}

void AvConfig::SetPlatformInfo(const std::string& info) {
    RunOnMainTask([this, info] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetPlatformInfo], %s", info.c_str());
        m_setting.SetPlatformInfo(info);
    });
}

void AvConfig::SetUseTestEnv(bool test) {
    RunOnMainTask([this, test] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetUseTestEnv] %s", BoolToString(test));
        VerboseLog("use Test Environment %d", test);
        m_setting.SetUseTestEnv(test);
    });
}

void AvConfig::SetUseAlphaEnv(bool alpha) {
    RunOnMainTask([this, alpha] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetUseAlphaEnv], %s", BoolToString(alpha));
        m_setting.SetUseAlphaEnv(alpha);
    });
}

void AvConfig::SetVideoFPS(int fps) {
    RunOnMainTask([this, fps] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetVideoFPS] %d", fps);
        // Stored even without an engine, since ConfigureNewEngine() reads it for the next one. The
        // stored number is unsigned and is cast back to int there, so -1 comes out as -1 again.
        m_setting.videoFps.Set(uint32_t(fps));
        m_engine.Use("VumoAVApiImpl::SetVideoFPS",
                     [&](auto& engine) { return engine.SetVideoFps(fps); });
    });
}

void AvConfig::SetVideoBitrate(int bitrate) {
    RunOnMainTask([this, bitrate] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetVideoBitrate] %d", bitrate);
        m_setting.videoBitrate.Set(uint32_t(bitrate));
        m_engine.Use("VumoAVApiImpl::SetVideoBitrate",
                     [&](auto& engine) { return engine.SetVideoBitrate(bitrate); });
    });
}

void AvConfig::SetMediaSideCallback(void* user, AVE::CEngine::MediaSideFunction callback) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetMediaSideCallback] callback: %p",
           reinterpret_cast<void*>(callback));
    RunOnMainTask([this, user, callback] {
        // The engine calls the former one until it has the new one.
        const auto former = std::move(m_mediaSide);
        // The members of MediaSide are const, so a change means a new object. The move above has
        // left m_mediaSide null, so a null callback needs no branch of its own.
        if (callback) m_mediaSide.reset(new MediaSide{callback, user});
        if (m_engine.Exists()) ConnectMediaSide();
    });
}

void AvConfig::ConfigureNewEngine() {
    ConnectMediaSide();
    m_engine.Use("VumoAVApiImpl::InitVE", [&](auto& engine) {
        engine.SetVideoFps(int(m_setting.videoFps.Get()));
        return engine.SetVideoBitrate(int(m_setting.videoBitrate.Get()));
    });
}

void AvConfig::ConnectMediaSide() {
    // Captures nothing, because only such a lambda turns into a plain function pointer, which the
    // + below asks for. The MediaSide arrives as `target` instead.
    const auto call = [](void* target, int channel, const uint8_t* data, int length) {
        const auto& side = *static_cast<const MediaSide*>(target);
        // Declared before the call, so that it lasts until the application's callback has
        // returned.
        const MediaThreadScope onMediaThread;
        side.callback(side.user, channel, data, length);
    };
    m_engine.Use("VumoAVApiImpl::SetMediaSideCallback", [&](auto& engine) {
        // Without a callback both arguments are null, so that the engine keeps no pointer to a
        // former MediaSide.
        return engine.SetMediaSideCallback(m_mediaSide ? +call : nullptr, m_mediaSide.get());
    });
}

}  // namespace VUMO::AV
