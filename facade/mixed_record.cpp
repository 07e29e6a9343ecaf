/*
 * Turns the application's wish for a mixed record into channels, mixer layers and one recording,
 * and reports which streams are in it. Start() and SetInputs() check and copy the configuration on
 * the caller's thread and post the rest to "mt", where m_running holds the current record.
 * PlaceInputs() gives each input a channel through Begin(), and Release() takes back the channels
 * of those no longer wanted. Events of plays and external streams lead to ReportStreams(), which
 * decides whether there is news to tell. A stopped record leaves m_running at once, but its path
 * waits in m_ending until OnEnd() comes.
 */
#include "facade/mixed_record.h"

#include <algorithm>
#include <cstring>
#include <set>

#include "av/live/av_api_impl.h"
#include "facade/log.h"
#include "facade/output_folder.h"
#include "tivora/av.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";
constexpr int kExternalBitrate = 600000;
// The distance between two layers of the application in the mixer's numbering, which leaves room
// to order the inputs within one layer. The highest layer gives 1000000 * 1000 = 1000000000, which
// still fits a 32-bit int.
constexpr int kPlacesOfLayer = 1000;
constexpr int kMaxLayer = 1000000;
// Many applications name an input that has failed again at once. It may fail as fast, and take up
// the few requests a minute that other streams need as well. So the same list isn't told sooner.
constexpr unsigned kSameListAfterMs = 10000;

std::string TextOrEmpty(const char* text) {
    return text ? text : "";
}
// Of a field that need not end with a zero.
template <size_t size>
std::string Field(const char (&text)[size]) {
    // Reads no further than the array, so a field filled to its last character gives all `size`
    // characters.
    return {text, strnlen(text, size)};
}

// Texts are copied, since the result is used on "mt" after the application's call has returned.
// Label values below their minimum are raised to it: a labelLeft of -5 becomes -1, a labelWidth of
// -5 becomes 0.
AV::MixInputStreamConfig ToInput(const VumoStreamConfig& from) {
    AV::MixInputStreamConfig input{.streamId = Field(from.streamID),
                                   .top = from.top,
                                   .left = from.left,
                                   .bottom = from.bottom,
                                   .right = from.right,
                                   .layer = from.layer,
                                   .layoutMode = from.layoutMode,
                                   .fillMode = from.fillMode,
                                   .fillColor = int(from.fillColor),
                                   .label = TextOrEmpty(from.label),
                                   .labelLeft = std::max(from.labelLeft, -1),
                                   .labelTop = std::max(from.labelTop, -1),
                                   .labelWidth = std::max(from.labelWidth, 0),
                                   .labelHeight = std::max(from.labelHeight, 0),
                                   .isExternal = from.isExternal,
                                   .backgroundPath = TextOrEmpty(from.backgroundImage)};
    // Whoever names no colours gets the AV layer's.
    if (from.labelColor != 0 || from.labelBackground != 0) {
        // One colour that isn't 0 is enough to take both. A label colour with a background of 0
        // therefore sets the background to 0 and doesn't leave it to the AV layer.
        input.labelColor = int(from.labelColor);
        input.labelBackground = int(from.labelBackground);
    }
    return input;
}

// Each stream once.
std::vector<AV::MixInputStreamConfig> ToInputs(const VumoStreamConfig* inputs, int count) {
    // Keeps the order of the application. Of a repeated stream the first entry counts: A, B, A
    // gives A and B, with the position and label of the first A.
    std::vector<AV::MixInputStreamConfig> list;
    std::set<std::string> known;
    for (int i = 0; i < count; ++i) {
        AV::MixInputStreamConfig input = ToInput(inputs[i]);
        const std::string shown = ShownStream(input.streamId.c_str());
        if (input.streamId.empty()) {
            TV_LOG(ESYSLOG_WARNING,
                   "KEY_RECORD [VumoTivoraImpl::CovertMixStreamConfig] empty stream, skip");
            continue;
        }
        // Compares by AVStreamID(), as Contains() does, so both agree on when two names mean the
        // same stream.
        if (!known.insert(AVStreamID(input.streamId)).second) {
            TV_LOG(ESYSLOG_WARNING,
                   "KEY_RECORD [VumoTivoraImpl::CovertMixStreamConfig] repeated stream id: %s, "
                   "skip",
                   shown.c_str());
            continue;
        }
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_RECORD [VumoTivoraImpl::CovertMixStreamConfig] index: %d, stream id: %s, [%d, "
               "%d]-[%d, %d], watermark: %s",
               i, shown.c_str(), input.left, input.top, input.right, input.bottom,
               input.label.c_str());
        list.push_back(std::move(input));
    }
    return list;
}

// No configuration or an empty path gives an empty watermark. SetWatermark() passes that on to the
// mixer as well.
AV::ImageWatermarkConfig ToWatermark(const VumoImageWaterMarkConfig* from) {
    if (!from || !from->path || !*from->path) return {};
    return {from->path, from->left, from->top, from->width, from->height, from->mode};
}

// An empty list contains nothing, which is why Release({}) lets go of every input.
bool Contains(const std::vector<AV::MixInputStreamConfig>& inputs, const std::string& streamID) {
    return std::ranges::any_of(inputs, [&](const AV::MixInputStreamConfig& input) {
        return AVStreamID(input.streamId) == AVStreamID(streamID);
    });
}

AV::MixContents& Mixer() {
    return AV::GetAVApiImpl()->Mix();
}

}  // namespace

MixedRecord::MixedRecord(MainTask& main, CallbackCenter& callbacks, Plays& plays,
                         ExternalStreams& external)
    : m_main(main), m_callbacks(callbacks), m_plays(plays), m_external(external) {
    // Plays and the external streams can call back from here on, so this object has to stay in
    // place for as long as they may do so.
    plays.AddUser(this);
    external.SetListener([this] { ReportStreams(); });
}

// --- What the application asks for ---

bool MixedRecord::Start(const VumoMixStreamRecordConfig* config) {
    // No input list is fine as long as the count isn't above 0; streams can be added later by
    // SetInputs(). What is refused in this function gives only false, while a failure after it has
    // returned true is told by OnRecordEnd.
    if (!config || !config->outputPath[0] || (!config->inputs && config->inputCount > 0)) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::StartRecordMixStream] invalid config");
        return false;
    }
    if (!AV::MixContents::CanBeCanvas(config->width, config->height)) {
        TV_LOG(ESYSLOG_ERROR,
               "[VumoTivoraImpl::StartRecordMixStream] invalid config, canvas: %d x %d",
               config->width, config->height);
        return false;
    }
    if (m_plays.IsTooLate("StartRecordMixStream")) return false;
    TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoTivoraImpl::StartRecordMixStream] nInputStreamCount:%d",
           config->inputCount);
    // Without a timecode configuration the defaults of the type apply.
    const VumoTimecodeConfig timecode = config->timecode ? *config->timecode : VumoTimecodeConfig();
    AV::MixStreamRecordConfig record{
        .recordPath = Field(config->outputPath),
        .attachMp3 = config->attachMp3,
        .muxerStreamType = config->streamType,
        .fragmentSeconds = config->fragmentSeconds,
        .videoLayer = config->videoLayer,
        .record = {.separate = config->separate,
                   .externalVideoBitrate = kExternalBitrate,
                   .soundLevels = config->soundLevels},
        .output = {.fps = config->fps,
                   .videoBitrate = config->videoBitrate,
                   .width = config->width,
                   .height = config->height,
                   .audioBitrate = config->audioBitrate,
                   .backgroundColor = int(config->backgroundColor),
                   .backgroundPath = TextOrEmpty(config->backgroundImage),
                   .timecodeAlignment = timecode.alignment,
                   .timecodeWidth = timecode.width,
                   .timecodeHeight = timecode.height},
        .watermark = ToWatermark(config->waterMark),
        .inputs = ToInputs(config->inputs, config->inputCount)};
    // By now the job owns copies of all texts and inputs, so the caller may free its configuration
    // once this returns.
    m_main.Post([this, record = std::move(record)] { DoStart(record); });
    return true;
}

bool MixedRecord::SetInputs(const VumoStreamConfig* inputs, int count) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::UpdateMixStreamConfig] nInputStreamCount:%d", count);
    if (count < 0 || (!inputs && count > 0)) {
        TV_LOG(ESYSLOG_ERROR,
               "KEY_RECORD [VumoTivoraImpl::CovertMixStreamConfig] pInputStreamList:%p, "
               "nInputStreamCount:%d",
               static_cast<const void*>(inputs), count);
        return false;
    }
    // The list replaces the former one and isn't added to it. A count of 0 is valid and takes all
    // streams out of the record, which goes on.
    m_main.Post([this, list = ToInputs(inputs, count)] { DoSetInputs(list); });
    return true;
}

bool MixedRecord::SetWatermark(const VumoImageWaterMarkConfig* config) {
    TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoTivoraImpl::UpdateImageWaterMarkConfig]");
    // Whether a record runs is tested inside the job, because m_running belongs to "mt".
    m_main.Post([this, watermark = ToWatermark(config)] {
        if (m_running) Mixer().SetWatermark(watermark);
    });
    return true;
}

bool MixedRecord::SetPaused(bool paused) {
    // Stays false if the thread may not wait, no record runs or the mixer says no. The job may
    // refer to these locals because the call returns only after it has run.
    bool isDone = false;
    m_main.RunAndWait([&] {
        if (m_running) isDone = paused ? Mixer().PauseRecord() : Mixer().ResumeRecord();
    });
    return isDone;
}

// --- Begin and end ---

void MixedRecord::DoStart(const AV::MixStreamRecordConfig& config) {
    const char* const path = config.recordPath.c_str();
    const bool isOpen = m_plays.IsOpen();
    if (m_running || !isOpen) {
        if (isOpen)
            TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::StartRecordMixStream] already start MixStream");
        else
            TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::StartRecordMixStream] call InitSDK first");
        // The end is reported for the path that was asked for. A record that runs already isn't
        // touched.
        return m_callbacks.OnRecordEnd(nullptr, path,
                                       isOpen ? int{kRecordMixRuns} : int{kErrorNotStarted});
    }
    // Before anything is stopped for it.
    if (!CreateFolderOf(config.recordPath))
        return m_callbacks.OnRecordEnd(nullptr, path, kRecordNoFolder);
    // m_running is still empty here, so OnStoppingAll() has nothing to stop for the new record.
    m_plays.StopAll();

    AV::VumoAVApiImpl& av = *AV::GetAVApiImpl();
    // Kept for the whole record: PrepareSingle() answers by the mode the engine was started in,
    // even if the setting changes meanwhile.
    m_allowsSingle = av.Settings().singleAndMixRecordMode.Get();
    av.Mix().SetOutput(config.output, config.watermark);
    av.StartEngine(m_allowsSingle ? AVE::EngineMode::MixAndSingle : AVE::EngineMode::MixAndRecord);
    // Must be set before PlaceInputs(), which stores the placed inputs in it, and before Begin(),
    // which reads the stream type and the video layer from it.
    m_running = config;
    m_reported.clear();
    m_hasInputFailed = m_isToldLately = false;
    // A timer left over from the record before would end the waiting time of this one's reports
    // too early.
    KillTimer(0);
    PlaceInputs("StartRecordMixStream", config.inputs);
    AV::StartRecord(path, AVE::kMixedChannel, config.muxerStreamType, config.fragmentSeconds, false,
                    config.attachMp3, config.record);
}

// Emptying m_running before the streams are let go also silences ReportStreams(), so the
// application hears no shrinking lists while the record ends.
void MixedRecord::OnStoppingAll() {
    if (!m_running) return;
    m_ending.push_back(m_running->recordPath);
    m_running.reset();
    // First, so that it doesn't show how one stream after the other ends.
    AV::StopRecord(AVE::kMixedChannel, false, 0);
    Release({});
}

// Tells a stopped record from one that ended by itself. If "a.mp4" is stopped and started again
// under the same path, the first end finds the path in m_ending, and the new record stays in
// m_running.
void MixedRecord::OnEnd(const char* path, int reason) {
    const std::string ended = TextOrEmpty(path);
    if (const auto stopped = std::ranges::find(m_ending, ended); stopped != m_ending.end()) {
        // Removes one entry only, so a path that was stopped twice waits for two ends.
        m_ending.erase(stopped);
    } else if (m_running && m_running->recordPath == ended) {
        // It ended by itself. The records of single streams go on.
        m_running.reset();
        Release({});
    }
    // Passed on in every case, also for a path that is neither stopped nor running. The null
    // stream marks the mixed record.
    m_callbacks.OnRecordEnd(nullptr, path, reason);
}

int MixedRecord::PrepareSingle() {
    // Beside a mixed record the mode chosen at its start decides. The engine is left as it is.
    if (m_running) return m_allowsSingle ? kRecordEndedWell : kRecordMixRuns;
    AV::VumoAVApiImpl& av = *AV::GetAVApiImpl();
    // With this setting on, the engine isn't started here; it is only asked whether it can record
    // single streams now.
    if (av.Settings().singleAndMixRecordMode.Get())
        return av.CanRecordSingleStreams() ? kRecordEndedWell : kRecordEngineNotRunning;
    // It may still run as for a mix. Another mode would end the records that go on.
    const auto isRecorded = [](const auto& stream) { return stream.IsRecorded(); };
    // The engine changes to RecordOnly only when neither a play nor an external stream is being
    // recorded.
    if (std::ranges::none_of(m_plays.All(), isRecorded) &&
        std::ranges::none_of(m_external.All(), isRecorded))
        av.StartEngine(AVE::EngineMode::RecordOnly);
    return kRecordEndedWell;
}

// --- Inputs ---

void MixedRecord::DoSetInputs(const std::vector<AV::MixInputStreamConfig>& inputs) {
    if (!m_running) {
        TV_LOG(ESYSLOG_WARNING, "[UpdateInputStreamConfig] no effect: no mixed record runs");
        return;
    }
    // Comes before the new inputs are placed, so that they can use the channels that become free.
    // Streams in both lists keep their play.
    if (Release(inputs))
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_RECORD [VumoTivoraImpl::UpdateMixStreamConfig] notify record update");
    PlaceInputs("UpdateMixStreamConfig", inputs);
    // Needed here because a change that only removes streams, or adds ones that already play, may
    // bring no start event to report it.
    ReportStreams();
}

void MixedRecord::PlaceInputs(const char* function, std::vector<AV::MixInputStreamConfig> inputs) {
    // Counted before Begin() starts what is missing. With five inputs, two of them found, the log
    // says three need a start.
    const auto playing =
        std::ranges::count_if(inputs, [this](const AV::MixInputStreamConfig& input) {
            return input.isExternal ? m_external.Find(input.streamId) != nullptr
                                    : m_plays.Find(input.streamId) != nullptr;
        });
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::UpdateMixStreamConfig] total stream count: %d, need start "
           "play count: %d, already playing count: %d",
           int(inputs.size()), int(inputs.size()) - int(playing), int(playing));
    // An input that gets no channel is logged and left out; the record goes on with the others.
    std::erase_if(inputs, [&](AV::MixInputStreamConfig& input) {
        if (Begin(input)) return false;
        TV_LOG(ESYSLOG_ERROR, "KEY_RECORD [VumoTivoraImpl::%s] stream: %s, NO FREE CHANNEL",
               function, ShownStream(input.streamId.c_str()).c_str());
        return true;
    });
    // Requires a running record. The list kept has the channels that Begin() filled in, by which
    // OnPlayEnding() finds an input again.
    m_running->inputs = std::move(inputs);
    Mixer().SetInputs(m_running->inputs);
}

bool MixedRecord::Begin(AV::MixInputStreamConfig& input) {
    // Channels take turns. So the mixer's layers tell which of one layer's inputs is above.
    input.layer = std::min(input.layer < 0 ? 1 : input.layer, kMaxLayer) * kPlacesOfLayer;
    if (input.isExternal) {
        ExternalStream* const stream = m_external.Begin(input.streamId);
        if (!stream) return false;
        stream->isMixed = true;
        input.channel = stream->index;
        // Starts after the number of plays, to keep clear of their places. With 20 plays, layer 2
        // and index 1 this gives 2000 + 20 + 1 = 2021.
        input.layer += int(m_plays.All().size()) + stream->index;
        return true;
    }
    // A stream that plays already is shared, not started a second time.
    PlayState* play = m_plays.Find(input.streamId);
    const bool isPlayed = play != nullptr;
    if (!isPlayed) play = m_plays.Begin(input.streamId, {});
    if (!play) return false;
    input.channel = play->channel;
    input.layer += play->place;
    // The play is in the mix from before, so only the new channel and layer values in `input`
    // matter.
    if (play->IsMixed()) return true;
    const std::string shown = ShownStream(input.streamId.c_str());
    if (isPlayed)
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_RECORD [VumoTivoraImpl::UpdateMixStreamConfig] set mix record flag for chn: "
               "%d, stream: %s",
               play->channel, shown.c_str());
    else
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_RECORD [VumoTivoraImpl::UpdateMixStreamConfig] need start play stream: %s, "
               "channel: %d",
               shown.c_str(), play->channel);
    // Marks the play as mixed, until Release() or OnPlayEnding() sets it back to 0.
    play->mixType = m_running->muxerStreamType;
    play->isForSnapshot = false;
    // A play that is also recorded singly keeps the switches and video layer of that record;
    // otherwise those of the mix apply.
    if (!play->IsRecorded()) {
        play->switches = {};
        play->videoLayer = m_running->videoLayer;
    }
    // Last, once the play has all its settings.
    m_plays.Activate(*play);
    return true;
}

// Takes streams out of the mix without regard to who else uses them; the log speaks of stopping
// only for those without a record of their own.
bool MixedRecord::Release(const std::vector<AV::MixInputStreamConfig>& keep) {
    bool isAny = false;
    for (PlayState& play : m_plays.All()) {
        if (!play.IsMixed() || Contains(keep, play.streamID)) continue;
        // Cleared before Plays is told. If the play ends through that, OnPlayEnding() no longer
        // sees it as mixed and returns.
        play.mixType = 0;
        isAny = true;
        if (!play.IsRecorded())
            TV_LOG(ESYSLOG_NOTICE,
                   "KEY_RECORD [VumoTivoraImpl::UpdateMixStreamConfig] need stop play stream: %s, "
                   "channel: %d",
                   ShownStream(play.streamID.c_str()).c_str(), play.channel);
        m_plays.Release(play);
    }
    for (ExternalStream& stream : m_external.All()) {
        if (!stream.isMixed || Contains(keep, stream.streamID)) continue;
        stream.isMixed = false;
        isAny = true;
        if (!stream.IsRecorded())
            TV_LOG(ESYSLOG_NOTICE,
                   "KEY_RECORD [VumoTivoraImpl::UpdateMixStreamConfig] need stop play extra "
                   "stream: %s, channel: %d",
                   ShownStream(stream.streamID.c_str()).c_str(), stream.index);
        m_external.Release(stream);
    }
    return isAny;
}

// Its channel may play something else soon, which must not take its place.
void MixedRecord::OnPlayEnding(PlayState& play, int error) {
    if (!play.IsMixed()) return;
    TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoTivoraImpl::OnPlayStateUpdate] stream: %s, state: %d",
           ShownStream(play.streamID.c_str()).c_str(), error ? error : AV::kStateEnd);
    play.mixType = 0;
    if (!m_running) return;
    // External inputs are spared because their channel is an index of their own: external stream 2
    // must not go when the play on channel 2 ends.
    std::erase_if(m_running->inputs, [&](const AV::MixInputStreamConfig& input) {
        return !input.isExternal && input.channel == play.channel;
    });
    Mixer().SetInputs(m_running->inputs);
    // Adds up until the next report, so a later ordinary end, with error 0, doesn't hide an
    // earlier failure.
    m_hasInputFailed |= error != 0;
    ReportStreams();
}

// --- What is in the record ---

void MixedRecord::OnPlayStarted(const PlayState& play) {
    if (!play.IsMixed()) return;
    TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoTivoraImpl::OnPlayStateUpdate] stream: %s, state: %d",
           ShownStream(play.streamID.c_str()).c_str(), AV::kStateBegin);
    ReportStreams();
}

void MixedRecord::OnPlayEvent(int event, const std::string& streamID) {
    PlayState* const play = m_plays.Find(streamID);
    if (!play || (event != AV::kPlayCameBack && event != AV::kPlayBrokeOff)) return;
    // Noted for plays outside the mix too, so the state is right if one becomes an input later.
    play->isBrokenOff = event == AV::kPlayBrokeOff;
    if (play->IsMixed()) ReportStreams();
}

// The waiting time is over. A failure that was held back is told now; without one, an unchanged
// list is still not repeated.
void MixedRecord::OnTimer(unsigned) {
    m_isToldLately = false;
    ReportStreams();
}

// Looks at all streams anew on each call, so callers needn't say what has changed.
void MixedRecord::ReportStreams() {
    if (!m_running) return;
    int mixed = 0;
    std::vector<std::string> present;
    for (const PlayState& play : m_plays.All()) {
        if (!play.IsMixed()) continue;
        // One play that hasn't started holds back the whole report. The application so gets one
        // list after the last start instead of one for each stream.
        if (play.phase != PlayState::Phase::Started) return;
        ++mixed;
        // A stream that broke off still counts as mixed but isn't listed: of three inputs with one
        // broken off, the log shows 3 and 2.
        if (!play.isBrokenOff) present.push_back(play.streamID);
    }
    for (const ExternalStream& stream : m_external.All()) {
        if (!stream.isMixed) continue;
        if (!stream.hasSource) return;
        ++mixed;
        present.push_back(stream.streamID);
    }
    // Makes the comparison independent of the order in the tables. An empty list equals the
    // cleared m_reported, so a new record without streams reports nothing unless an input fails.
    std::ranges::sort(present);
    // That an input has failed is news, also when it never began.
    if (present == m_reported && (!m_hasInputFailed || m_isToldLately)) return;
    m_reported = present;
    // Stays set when the return above holds a report back. Say A fails and the list without it is
    // told at 0 s, then A is named again and fails at 3 s: the list is the same, so the news waits
    // for OnTimer() at 10 s.
    m_hasInputFailed = false;
    m_isToldLately = true;
    SetTimer(kSameListAfterMs, 0, true);
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::OnMixStreamRecordUpdate] total mix stream count:%d, mix "
           "stream count:%d, recording stream count:%d",
           int(m_running->inputs.size()), mixed, int(present.size()));
    m_callbacks.OnMixStreamRecordUpdate(present);
}

}  // namespace VUMO::TIVORA
