// Records of single streams. Each that was asked for ends with one OnRecordEnd.
// On "mt", but for the operations of the application.
#pragma once

#include <string>
#include <vector>

#include "facade/external_streams.h"
#include "facade/mixed_record.h"
#include "facade/plays.h"
#include "facade/tivora_callback_center.h"
#include "tivora/tivora_types.h"

namespace VUMO::TIVORA {

class Records final : public IPlayUser {
public:
    Records(MainTask& main, CallbackCenter& callbacks, Plays& plays, ExternalStreams& external,
            MixedRecord& mix);

    // What the application asks for, from any thread.
    // False: a text is missing.
    bool Start(const char* streamID, const char* path, int type, int fragmentSeconds,
               const VumoRecordSingleStreamConfig* config);
    bool Stop(const char* streamID);
    // These wait. A null stream ID asks for the mixed record.
    bool GetStatus(const char* streamID, VumoRecordStatus& status);
    unsigned GetLastMediaSideTime(const char* streamID);

    void Forget() { m_ending.clear(); }  // the SDK has ended

    void OnPlayEnding(PlayState& play, int error) override;
    void OnStoppingAll() override;

    // What the AV layer reports, under its own names of streams.
    void OnEnd(const char* avStreamID, const char* path, int reason);
    void OnExternalEnd(int index, const char* path, int reason);
    void OnPlayEvent(int event, const std::string& streamID);

private:
    struct Request {
        std::string streamID;
        std::string path;
        int type = 0;
        int fragmentSeconds = 0;
        VumoRecordSingleStreamConfig config;
    };
    struct RecordID {
        std::string streamID;
        std::string path;
        int externalIndex = -1;  // of a stream that the application feeds
    };

    void DoStart(const Request& request);
    void RecordPlay(PlayState& play, const Request& request);
    void RecordExternal(const Request& request);
    void StopRecord(PlayState& play, int reason);
    void StopRecord(ExternalStream& stream);
    void Refuse(const Request& request, int reason);
    bool DoGetStatus(const char* streamID, VumoRecordStatus& status);

    MainTask& m_main;
    CallbackCenter& m_callbacks;
    Plays& m_plays;
    ExternalStreams& m_external;
    MixedRecord& m_mix;
    std::vector<RecordID> m_ending;  // stopped, their ends not reported yet
};

}  // namespace VUMO::TIVORA
