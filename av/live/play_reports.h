// Tells of one play: the application, through the callback centre, and the statistics. On "mt".
//
// The application may do anything in a callback, also end the play. So it hears of events and
// quality with no operation of the channel under way, and not about a play that has ended
// meanwhile.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "av/dispatch/stream_info.h"
#include "kernel/module/datacollector/task_info.h"
#include "tivora/av_types.h"

namespace VUMO::AV {

class PlayReports {
public:
    // The record belongs to the same owner and lives as long.
    explicit PlayReports(const PlayStreamInfo& play) : m_play(play) {}

    void SetLogin(const std::string& channelID) { m_channelID = channelID; }
    std::string GetLogin() const { return m_channelID; }

    void NotifyPlayState(VumoAVAPIState state);
    void RepeatBegin();                     // for another request of the same stream
    void NotifyLiveEvent(LiveEvent event);  // none before the play has begun
    void NotifyQuality(const PlayQuality& quality);

    void AddEvent(std::string_view name, std::vector<TaskMsg> msgs = {});
    void FinishTask(int error, std::string_view message);
    void Upload();

private:
    void Post(std::function<void(const std::string& streamID)> report);

    const PlayStreamInfo& m_play;
    std::string m_channelID;
    const std::shared_ptr<char> m_alive = std::make_shared<char>();
};

}  // namespace VUMO::AV
