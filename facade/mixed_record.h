// The mixed record: one file of several streams of the room, and of streams that the application
// feeds. There is one at a time, and it ends with one OnRecordEnd without a stream.
// On "mt", but for the operations of the application.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "av/live/mix_config.h"
#include "base/timer.h"
#include "facade/external_streams.h"
#include "facade/plays.h"
#include "facade/tivora_callback_center.h"
#include "tivora/tivora_types.h"

namespace VUMO::TIVORA {

class MixedRecord final : public IPlayUser, private CVUMOTimer {
public:
    MixedRecord(MainTask& main, CallbackCenter& callbacks, Plays& plays, ExternalStreams& external);

    // What the application asks for, from any thread. False: something in it makes no sense.
    bool Start(const VumoMixStreamRecordConfig* config);
    bool SetInputs(const VumoStreamConfig* inputs, int count);
    bool SetWatermark(const VumoImageWaterMarkConfig* config);
    // These wait. False: no mixed record runs.
    bool SetPaused(bool paused);

    void Forget() { m_ending.clear(); }  // the SDK has ended
    bool IsRunning() const { return m_running.has_value(); }

    // Readies the engine for a record of a single stream. Otherwise why it can't be: a
    // VumoRecordEndReason.
    int PrepareSingle();

    void OnPlayStarted(const PlayState& play) override;
    void OnPlayEnding(PlayState& play, int error) override;
    void OnStoppingAll() override;
    // A stream breaks off, or is back. Both for the report of what is in the record.
    void OnPlayEvent(int event, const std::string& streamID);
    // The AV layer reports it.
    void OnEnd(const char* path, int reason);

private:
    void DoStart(const AV::MixStreamRecordConfig& config);
    void DoSetInputs(const std::vector<AV::MixInputStreamConfig>& inputs);
    // `function` is for the log.
    void PlaceInputs(const char* function, std::vector<AV::MixInputStreamConfig> inputs);
    // Gives the input a channel. False: none is free, or its play was refused.
    bool Begin(AV::MixInputStreamConfig& input);
    // Those that are not in the list are inputs no longer. False: there were none.
    bool Release(const std::vector<AV::MixInputStreamConfig>& keep);
    // Tells the application which streams are in the record, once all that were asked for are.
    void ReportStreams();
    void OnTimer(unsigned id) override;  // the last report is a while ago

    MainTask& m_main;
    CallbackCenter& m_callbacks;
    Plays& m_plays;
    ExternalStreams& m_external;

    std::optional<AV::MixStreamRecordConfig> m_running;  // its inputs are those with a channel
    bool m_allowsSingle = false;                         // single streams can be recorded beside it
    std::vector<std::string> m_ending;  // paths of stopped ones, their ends not reported yet
    std::vector<std::string> m_reported;
    bool m_hasInputFailed = false;  // and the application doesn't know yet
    bool m_isToldLately = false;
};

}  // namespace VUMO::TIVORA
