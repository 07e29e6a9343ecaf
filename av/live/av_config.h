// The application's settings: texts of the form "key=value" and single values. Any thread; they
// take effect on "mt", in the order of the calls.
#pragma once

#include <memory>
#include <string>

#include "av/live/engine_owner.h"

namespace VUMO::AV {

class EngineSetting;
class Setting;

class AvConfig {
public:
    AvConfig(Setting& setting, EngineSetting& engineSetting, EngineOwner& engine);

    void SetConfig(const std::string& config);
    void SetBusinessType(int type);
    void SetVerbose(bool verbose);
    void SetPlayQualityMoniterCycleInMS(unsigned cycleMs);
    void SetPublishQualityMoniterCycleInMS(unsigned cycleMs);
    void SetMixStreamOutputAudioConfig(int config);
    void SetAudioDeviceMode(int mode);
    void SetLatencyMode(int mode);
    void SetAudioChannelCount(int count);
    void SetPlatformInfo(const std::string& info);
    void SetUseTestEnv(bool test);
    void SetUseAlphaEnv(bool alpha);
    // Of a mixed record that says nothing else.
    void SetVideoFPS(int fps);
    void SetVideoBitrate(int bitrate);
    // Every engine gets it, also one created later.
    void SetMediaSideCallback(void* user, AVE::CEngine::MediaSideFunction callback);

    // On "mt".
    void ConfigureNewEngine();

private:
    void ConnectMediaSide();

    Setting& m_setting;
    EngineSetting& m_engineSetting;
    EngineOwner& m_engine;
    // What the application set. The engine's threads read it, so that it is never changed.
    struct MediaSide {
        const AVE::CEngine::MediaSideFunction callback;
        void* const user;
    };
    std::unique_ptr<MediaSide> m_mediaSide;  // null: nothing
};

}  // namespace VUMO::AV
