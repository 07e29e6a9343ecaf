/*
 * Passes the news of one play on to the callback centre and to the data collector. The play state
 * is told at once, inside the caller's own call; live events, quality and a repeated begin go
 * through Post, which runs them later as main tasks and drops those whose play has changed.
 * Statistics are filed under the eventSeq that the shared record holds at that moment.
 */
#include "av/live/play_reports.h"

#include "av/live/live_log.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/task_runner.h"
#include "base/names.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PlayChannel";

}  // namespace

void PlayReports::NotifyPlayState(VumoAVAPIState state) {
    GetCallbackCenter().OnPlayStateUpdate(GetSetting().GetUserID().c_str(), m_channelID.c_str(),
                                          state, m_play.streamId.c_str());
}

void PlayReports::Post(std::function<void(const std::string& streamID)> report) {
    PostToMainTask([this, alive = std::weak_ptr(m_alive), eventSeq = m_play.eventSeq,
                    streamID = m_play.streamId, report = std::move(report)] {
        // The order matters: once this object is gone, m_play must not be read, so `alive` is
        // tested first. eventSeq tells apart two plays of the same stream. The report gets the
        // copied streamID, which stays valid even if the callback changes the record.
        if (!alive.expired() && m_play.eventSeq == eventSeq && m_play.streamId == streamID)
            report(streamID);
    });
}

void PlayReports::RepeatBegin() {
    Post([this](const std::string&) { NotifyPlayState(kStateBegin); });
}

void PlayReports::NotifyLiveEvent(LiveEvent event) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::NotifyLiveEvent], chnIdx: %d, streamID: %s, type: %s",
           m_play.channelIndex, m_play.streamId.c_str(), LiveEventName(event));
    // Tested when the event occurs, not when the posted task runs.
    if (!m_play.bHasNotifyStarted) {
        TV_LOG(ESYSLOG_WARNING,
               "[PlayChannel::NotifyLiveEvent] Has Not Notify Started, Will Not Notify Play Live "
               "Event");
        return;
    }
    Post([event](const std::string& streamID) {
        EventInfo info{.count = 1, .keys = {"StreamID"}, .values = {streamID.c_str()}};
        GetCallbackCenter().OnOrbexEvent(event, &info);
    });
}

void PlayReports::NotifyQuality(const PlayQuality& quality) {
    Post([quality](const std::string& streamID) {
        GetCallbackCenter().OnPlayQulityUpdate(streamID.c_str(), quality);
    });
}

void PlayReports::AddEvent(std::string_view name, std::vector<TaskMsg> msgs) {
    GetDataCollector().SetTaskEvent(m_play.eventSeq, name, std::move(msgs));
}

void PlayReports::FinishTask(int error, std::string_view message) {
    // Reads eventSeq from the record, so it has to be called before the record is reset for
    // another play.
    GetDataCollector().SetTaskFinished(m_play.eventSeq, error, message);
}

void PlayReports::Upload() {
    GetDataCollector().Upload(GetSetting().GetUserID(), m_channelID);
    GetDataCollector().GetSpeedLogger().Upload(true);
}

}  // namespace VUMO::AV
