#pragma once

#include "engine/control/engine.h"
#include "engine/control/engine_receivers.h"
#include "engine/record/recorder.h"

namespace AVE {

// What can be recorded under one channel number, be it a played stream, one that the application
// feeds, or the mix: the recorder, what feeds it, and who hears of it.
// Driven by the engine's caller; the receivers are called on the recorder's threads.
class CRecordTarget {
public:
    // The modules in front of the recorder.
    class IFeed {
    public:
        // Adds to a record what the feed decides, and what is written beside it. Comes before
        // StartFeed().
        virtual void CompleteSettings(RecordSettings& settings) = 0;
        // Frames reach the recorder only between these two.
        virtual void StartFeed(const RecordSettings& settings) = 0;
        virtual void StopFeed() = 0;
        // The recorder takes nothing more: the modules may serve somebody else.
        virtual void OnRecordFinished() {}

    protected:
        ~IFeed() = default;
    };

    // The references outlive the target.
    CRecordTarget(int channel, CEngineReceivers& receivers, IFeed& feed);

    // -1: refused, and the running record, if any, goes on.
    int Start(RecordSettings settings);
    // Ends the record without waiting for it.
    void Finish();
    // Returns when the files are closed and the end was notified.
    int Stop();

    MuxerStatus GetStatus() const;
    uint32_t GetLastSideInfoTime() const { return m_recorder.Muxer().GetLastSideInfoTime(); }

    CRecorder& Recorder() { return m_recorder; }

private:
    IFeed& m_feed;
    CRecorder m_recorder;
};

}  // namespace AVE
