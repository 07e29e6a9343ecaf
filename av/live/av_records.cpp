/*
 * Starts and stops records in the engine and tells the application how they ended. A start is
 * entered in m_records first and gets a number there, which goes to the engine with the settings.
 * The end comes back with that number to HandleRecordEnd(), which takes the entry out and lets
 * ReportEnd() choose the reason and the callback. A record refused here goes the same way without
 * the engine, so the application hears of it too. Stopping reports nothing itself; it asks the
 * engine to finish.
 */
#include "av/live/av_records.h"

#include "av/live/engine_notices.h"
#include "av/live/live_log.h"
#include "av/live/live_show.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/task_runner.h"
#include "base/names.h"
#include "engine/framework/retired_threads.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Impl";
constexpr int kMuxerOutToCallback = 2;

// External records come after the ordinary channels: if GetMaxChannels() is 10, external 2 becomes
// 12. The others, also -1 for the mix, stay as they are.
int EngineChannel(int channel, bool isExternal) {
    return isExternal ? channel + AVE::GetMaxChannels() : channel;
}

}  // namespace

AvRecords::AvRecords(EngineOwner& engine, EngineNotices& notices, CVumoLiveShow& show,
                     CallbackCenter& callbacks, Setting& setting, StartEngine startEngineIfNeeded)
    : m_engine(engine),
      m_notices(notices),
      m_show(show),
      m_callbacks(callbacks),
      m_setting(setting),
      m_startEngineIfNeeded(std::move(startEngineIfNeeded)) {}

// Programs that only record single streams need not know the engine's modes.
AVE::EngineMode AvRecords::ModeFor(int engineChannel) const {
    // Undoes EngineChannel(): a number from GetMaxChannels() on is an external record. An external
    // one gets MixAndSingle whatever the setting says; the setting decides for the mixed record
    // alone.
    const bool isExternal = engineChannel >= AVE::GetMaxChannels();
    if (engineChannel != AVE::kMixedChannel && !isExternal) return AVE::EngineMode::RecordOnly;
    const bool alsoSingle = isExternal || m_setting.singleAndMixRecordMode.Get();
    return alsoSingle ? AVE::EngineMode::MixAndSingle : AVE::EngineMode::MixAndRecord;
}

void AvRecords::StartRecord(const std::string& path, int channel, int muxerStreamType,
                            int fragmentSeconds, bool isExternal, int mixAttachMp3,
                            const RecordConfig& config) {
    // From here on `channel` is the engine's number, also inside the task.
    channel = EngineChannel(channel, isExternal);
    RunOnMainTask([=, this] {
        // The start comes before the other calls, since the external bitrate and the record itself
        // need an engine to go to.
        m_startEngineIfNeeded(ModeFor(channel));
        if (isExternal) {
            TV_LOG(ESYSLOG_NOTICE,
                   "KEY_RECORD [VumoAVApiImpl::StartRecord] set external video bitrate %d",
                   config.externalVideoBitrate);
            m_engine.Use("VumoAVApiImpl::StartRecord", [&](auto& engine) {
                return engine.SetExternalVideoBitrate(config.externalVideoBitrate, channel);
            });
        }
        DoStartRecord(channel, {.path = path,
                                .streams = uint8_t(muxerStreamType),
                                .seconds = fragmentSeconds,
                                .separateAudio = AVE::SeparateAudio(config.separate),
                                .toSink = m_muxerOutType == kMuxerOutToCallback,
                                .attachMp3 = mixAttachMp3 != 0,
                                .soundLevels = config.soundLevels != 0});
    });
}

void AvRecords::DoStartRecord(int channel, AVE::RecordSettings record) {
    const std::string& path = record.path;
    const bool isFile = !record.toSink || !AVE::CanGoToSink(channel, record);
    // Asked before Start(), because afterwards the new entry could be found under its own path.
    // The answer is used further down, when there is an entry whose end can be reported.
    const bool isFileTaken = isFile && m_records.IsRecording(path);
    // Before the engine hears of it: it may refuse while it is being asked.
    const auto number = m_records.Start({.channel = channel,
                                         .path = path,
                                         .isFile = isFile,
                                         .streamID = m_show.GetPlayStreamID(channel)});
    if (!number) {
        // Nothing was entered, so no end is reported for this start; the record that holds the
        // channel goes on.
        TV_LOG(ESYSLOG_WARNING, "KEY_RECORD [VumoAVApiImpl::StartRecord] chn:%d still records",
               channel);
        return;
    }
    record.number = *number;
    TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoAVApiImpl::StartRecord] path:%s, chn:%d", path.c_str(),
           channel);
    // No engine means that nobody would send the end of this record, so it is taken out and
    // reported at once.
    if (!m_engine.Exists()) {
        EngineOwner::LogMissing("VumoAVApiImpl::StartRecord");
        return ReportEnd(*m_records.TakeEnd(*number), AVE::kRecordRefused);
    }
    if (isFileTaken) {
        TV_LOG(ESYSLOG_ERROR,
               "KEY_RECORD [VumoAVApiImpl::StartRecord] refused: another channel records into "
               "path:%s",
               path.c_str());
        return ReportEnd(*m_records.TakeEnd(*number), AVE::kRecordRefused);
    }
    m_engine.Use("VumoAVApiImpl::StartRecord",
                 [&](auto& engine) { return engine.StartRecord(channel, record); });
}

void AvRecords::StopRecord(int channel, bool isExternal, int reason) {
    channel = EngineChannel(channel, isExternal);
    RunOnMainTask([this, channel, reason] {
        // False means there is nothing to stop, and the engine is left alone. Otherwise the reason
        // waits in the table until the end is reported.
        if (!m_records.Stop(channel, reason)) return;
        TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoAVApiImpl::StopRecord] chn:%d", channel);
        m_engine.Use("VumoAVApiImpl::StopRecord",
                     [&](auto& engine) { return engine.FinishRecord(channel); });
    });
}

void AvRecords::WaitForFiles() {
    AVE::JoinRetiredThreads();
}

void AvRecords::ReportStoppedRecords() {
    m_notices.DeliverRecordNotices();
}

void AvRecords::HandleRecordEnd(uint64_t record, int reason) {
    AVE::JoinIdleThreads();  // its own has nothing more to do
    // Taken out before FinishRecord() is called, so that a further end with the same number finds
    // nothing and is not reported twice.
    const auto ended = m_records.TakeEnd(record);
    if (!ended) return;
    // What fed it would go on.
    if (ended->isRecording)
        m_engine.Use("VumoAVApiImpl::StopRecord",
                     [&](auto& engine) { return engine.FinishRecord(ended->channel); });
    ReportEnd(*ended, reason);
}

// Example: a record stopped with reason 3 reports 3, both when it ended well and when it failed.
// If it failed with no reason kept, kRecordFailed stays, and a refusal is passed on unchanged.
void AvRecords::ReportEnd(const RecordTable::Entry& ended, int reason) {
    // Why it was stopped says more than that it was stopped too early.
    if (reason == AVE::kRecordEndedWell || (reason == AVE::kRecordFailed && ended.reason != 0))
        reason = ended.reason;
    if (ended.channel >= AVE::GetMaxChannels())
        return m_callbacks.OnExternalRecordEnd(ended.channel, ended.path.c_str(), reason);
    const bool isMixed = ended.channel == AVE::kMixedChannel;
    // The mix belongs to no single stream, so its stream ID is null and not an empty text.
    m_callbacks.OnRecordEnd(isMixed ? nullptr : ended.streamID.c_str(), ended.path.c_str(), reason);
}

void AvRecords::EnableSingleAndMixRecordMode(bool enable) {
    RunOnMainTask([this, enable] {
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_RECORD [VumoAVApiImpl::EnableSingleAndMixRecordMode] enable: %s",
               BoolToString(enable));
        // ModeFor() reads this at the start of a record; an engine that already runs is not told
        // here.
        m_setting.singleAndMixRecordMode.Set(enable);
    });
}

bool AvRecords::GetMuxerStatus(int channel, AVE::MuxerStatus& status) {
    // The second argument is the answer when there is no engine; `status` is then left as the
    // caller had it.
    return m_engine.Ask("GetMuxerStatus", false,
                        [&](auto& engine) { return engine.GetMuxerStatus(&status, channel) == 0; });
}

unsigned AvRecords::GetMuxerLastSideInfoTime(int channel) {
    return m_engine.Ask("GetMuxerLastSideInfoTime", 0u,
                        [&](auto& engine) { return engine.GetMuxerLastSideInfoTime(channel); });
}

}  // namespace VUMO::AV
