// Login, plays and publishes as the application asks for them: checks what it gives and takes it to
// the live show on "mt". Any thread; false: refused at once.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "av/live/engine_owner.h"
#include "av/live/extra_play_info.h"
#include "av/live/mix_config.h"
#include "tivora/av_types.h"

namespace VUMO::AV {

class CVumoLiveShow;
class Setting;

class StreamOperations {
public:
    StreamOperations(CVumoLiveShow& show, EngineOwner& engine, Setting& setting,
                     std::function<void()> startEngineIfNeeded);

    bool LoginChannel(const std::string& userID, const std::string& userName,
                      const std::string& channelID);
    bool LogoutChannel();
    // Takes the contents out of `extra`, which may be null.
    bool PlayStream(const std::string& streamID, unsigned channel, VumoStreamExtraPlayInfo* extra);
    bool StopPlayStream(const std::string& streamID);
    // Hold for the channel, whatever it plays, until they are changed.
    void ActivateAudioPlayStream(int channel, bool active);
    void ActivateVideoPlayStream(int channel, bool active, int layer);

    bool StartPublish(const std::string& title, const std::string& streamID,
                      const std::string& mixStreamID, int flag, int seq, PublishChannelIndex index);
    bool StopPublish(int flag, const std::string& msg, PublishChannelIndex index);
    void SetCustomPublishTarget(PublishChannelIndex index, const std::string& url);
    // Accepted, without effect: the service mixes nothing and a server has no preview.
    bool UpdateStreamMixConfig(const std::vector<MixInputStreamConfig>& inputs);
    bool StartPreview(PublishChannelIndex index);
    bool StopPreview(PublishChannelIndex index);

    // On "mt": plays that the engine's last stop had ended in it go on.
    void HandleEngineStart();

private:
    struct Activation {
        bool audio = true;
        bool video = true;
        int videoLayer = -1;
    };

    CVumoLiveShow& m_show;
    EngineOwner& m_engine;
    Setting& m_setting;
    const std::function<void()> m_startEngineIfNeeded;
    std::map<int, Activation> m_activations;  // by channel, on "mt"
};

}  // namespace VUMO::AV
