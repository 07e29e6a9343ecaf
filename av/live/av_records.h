// The records that the application has asked for, of single channels and of the mix: one at a time
// on each channel, and one end reported for each. Channel -1 is the mixed record; for external ones
// `channel` is their index.
//
// Its state belongs to "mt". StartRecord() and StopRecord() may be called from any thread.
#pragma once

#include <functional>
#include <string>

#include "av/live/engine_owner.h"
#include "av/live/record_table.h"
#include "tivora/av_control_types.h"

namespace VUMO::AV {

class CallbackCenter;
class CVumoLiveShow;
class EngineNotices;
class Setting;

class AvRecords {
public:
    using StartEngine = std::function<void(AVE::EngineMode)>;  // when it doesn't run yet

    AvRecords(EngineOwner& engine, EngineNotices& notices, CVumoLiveShow& show,
              CallbackCenter& callbacks, Setting& setting, StartEngine startEngineIfNeeded);

    void StartRecord(const std::string& path, int channel, int muxerStreamType, int fragmentSeconds,
                     bool isExternal, int mixAttachMp3, const RecordConfig& config);
    void StopRecord(int channel, bool isExternal, int reason);
    // Also while a stopped one still closes its files. On "mt".
    bool HasRecord(int engineChannel) const { return m_records.Has(engineChannel); }
    // The engine says so. The channel may record something else from now on.
    void HandleRecordEnd(uint64_t record, int reason);
    // Any thread; see RecordTable.
    std::string StreamOf(uint64_t record, const std::string& playedNow) {
        return m_records.StreamOf(record, playedNow);
    }

    // 2: records go to OnRecordData instead of a file. For records started afterwards.
    void SetMuxerOutType(int type) { m_muxerOutType = type; }
    void EnableSingleAndMixRecordMode(bool enable);  // any thread

    // Returns when the files of all stopped records are closed. "mt" waits so only to end the SDK.
    static void WaitForFiles();
    // On "mt": what is queued about them.
    void ReportStoppedRecords();
    void HandleEngineStop() { m_records.StopAll(); }  // which ends every record itself
    void Clear() { m_records.Clear(); }

    // Any thread; false while there is no engine to ask.
    bool GetMuxerStatus(int channel, AVE::MuxerStatus& status);
    unsigned GetMuxerLastSideInfoTime(int channel);

private:
    AVE::EngineMode ModeFor(int engineChannel) const;
    void DoStartRecord(int channel, AVE::RecordSettings record);
    void ReportEnd(const RecordTable::Entry& ended, int reason);

    EngineOwner& m_engine;
    EngineNotices& m_notices;
    CVumoLiveShow& m_show;
    CallbackCenter& m_callbacks;
    Setting& m_setting;
    const StartEngine m_startEngineIfNeeded;

    RecordTable m_records;
    int m_muxerOutType = 1;
};

}  // namespace VUMO::AV
