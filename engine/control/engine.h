#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "engine/modules/vmix/layout.h"
#include "engine/record/record_settings.h"
#include "tivora/external_media.h"

namespace AVE {

// What the engine builds when it starts. Values are those of the record modes that upper layers
// keep in their settings.
enum class EngineMode : int {
    RecordOnly = 0,    // every played stream can be recorded as it arrives
    MixAndRecord = 1,  // played streams are mixed, and only the mix can be recorded
    MixAndSingle = 2,  // both
    MixAndRecordAttachMp3 = 3,
};

inline bool IsMixing(EngineMode mode) {
    return mode != EngineMode::RecordOnly;
}
inline constexpr int kMixedChannel = -1;  // of the mixed record

struct MuxerStatus {
    std::string path;
    uint32_t timeMs = 0;
    uint32_t fileBytes = 0;
};

// Counters of one play channel. They grow from the begin of the play.
struct PlayOutStatus {
    int sourceType = 0;             // 1 RTMP or HTTP-FLV, 2 own transport, 4 external
    uint32_t audioJitter[20] = {};  // how late audio packets came, as a histogram
    int breakCount = 0;
    int totalCount = 0;
    double audioFrames = 0;
    double audioBytes = 0;
    double videoFrames = 0;
    double videoBytes = 0;
    int videoJitterFrames = 0;
    int videoStalls = 0;   // gaps of more than 600 ms between two pictures
    int videoFreezes = 0;  // times that a picture was missing when it was due
    int audioJitterFrames = 0;
    int videoDecodedFrames = 0;
    int audioDecodedFrames = 0;
    int heartbeatsSent = 0;
    int heartbeatsReceived = 0;
    int sinceLastQueryMs = 0;
    double audioKbps = 0;
    // 0 while the stream has shown no picture size; over the own transport also while no picture
    // is received.
    int width = 0;
    int height = 0;
};

// The media engine: pulls streams on numbered channels, mixes and records them.
//
// One thread at a time calls its operations. Notifications come on the engine's own threads; the
// receiver copies what it needs and returns, and never waits there for the thread that calls the
// engine: StopRecord() and Uninit() block until files are closed and their notifications delivered.
//
// Operations answer 0, or -1 after logging what was wrong.
class CEngine {
public:
    class IStreamNotify {
    public:
        virtual void AVE_OnPlayBegin(int channel, const char* url, uint64_t userValue) = 0;
        // Reason 0: StopPlay() was called. `detail` may be null.
        virtual void AVE_OnPlayEnd(int channel, const char* url, int reason, uint64_t userValue,
                                   const uint8_t* detail, int detailLength) = 0;
        // `record` and `path` are the number and the path given to StartRecord(). Each begun or
        // refused record ends once, after its files are closed.
        virtual void AVE_OnRecordBegin(int channel, uint64_t record, const char* path) = 0;
        virtual void AVE_OnRecordEnd(int channel, uint64_t record, const char* path,
                                     RecordEnd reason) = 0;
        virtual void AVE_OnVideoSizeChanged(int channel, int width, int height) = 0;
        virtual void AVE_OnPlayTraceEvent(int category, int event, int channel) = 0;
        virtual void AVE_OnRemoteMicOperation(int channel, int operation, int reason) = 0;

    protected:
        ~IStreamNotify() = default;
    };

    // Takes the bytes of records that don't go to a file; the record waits for each answer.
    class CRecordDataCallback {
    public:
        // The number of bytes taken. Fewer than `length` ends the record as a write error.
        virtual int OnRecordData(int channel, uint64_t record, const void* data, int length) = 0;
        // 0 when the write position was moved.
        virtual int OnSeek(int channel, uint64_t record, long long offset, int whence) = 0;

    protected:
        ~CRecordDataCallback() = default;
    };

    // Learns every file that a record opens: the record itself, segments, playlists, side files.
    class CRecordPathCallback {
    public:
        virtual void OnRecordFilePath(int channel, uint64_t record, const char* path, int kind,
                                      unsigned first, unsigned second) = 0;

    protected:
        ~CRecordPathCallback() = default;
    };

    // (user pointer, channel, data, length)
    using MediaSideFunction = void (*)(void*, int, const uint8_t*, int);

    // (user pointer, channel, sound). Only during the call.
    using ChannelAudioFunction = void (*)(void*, int, const ChannelAudioFrame&);
    // (user pointer, channel, I420 picture with its format). Only during the call.
    using VideoFrameFunction = void (*)(void*, int, const MediaFrame&);

    virtual int Init() = 0;
    virtual int Uninit() = 0;

    // Receivers must outlive the engine or be taken back with null behind Uninit().
    virtual int SetStreamNotify(IStreamNotify* notify) = 0;
    virtual int SetRecordDataCallback(CRecordDataCallback* callback) = 0;
    virtual int SetRecordPathCallback(CRecordPathCallback* callback) = 0;
    virtual int SetMediaSideCallback(MediaSideFunction function, void* user) = 0;

    // The sound of every input of the audio mixer, a block a tick. A rate or channel count of 0 is
    // the input's own. Null switches it off.
    virtual int SetChannelAudioCallback(ChannelAudioFunction /*function*/, void* /*user*/,
                                        int /*sampleRate*/, int /*channels*/) {
        return -1;
    }
    // Every picture that is decoded for the mixer or after EnableVideoDecodeInFeatureRecord(). Any
    // time; returns when the former function runs no more. Null switches it off.
    virtual int SetVideoFrameCallback(VideoFrameFunction /*function*/, void* /*user*/) {
        return -1;
    }

    // On: records started from now on write a metadata side file. Stop() turns it off.
    virtual void SetCloudRecorderMode(int mode) = 0;

    virtual int Start(EngineMode mode) = 0;
    virtual int Stop() = 0;

    // `address` replaces the URL's host for connecting; null or empty: the host itself. The user
    // value comes back in the play's notifications.
    virtual int StartPlay(const char* url, int channel, const char* address, uint64_t userValue,
                          const char* streamId) = 0;
    virtual int StopPlay(int channel) = 0;
    virtual int ActivateAudioPlayStream(int channel, bool active) = 0;
    // Layer 0 or 1; any other value leaves the choice to the source.
    virtual int ActivateVideoPlayStream(int channel, bool active, int layer) = 0;
    virtual int GetPlayOutStatus(int channel, PlayOutStatus* status) = 0;

    // Decodes the pictures of a play channel for the function above in the mode that only records.
    virtual int EnableVideoDecodeInFeatureRecord(int /*channel*/, bool /*enable*/) { return -1; }

    // The container follows the path's extension, the rest what the caller wants. A refusal is both
    // answered and notified.
    virtual int StartRecord(int channel, const RecordSettings& settings) = 0;
    // Ends a record in its own time. StopRecord() then waits for it; to end many, finish all first.
    virtual int FinishRecord(int channel) = 0;
    virtual int StopRecord(int channel) = 0;
    // These two also on any other thread, as long as no Start() or Stop() runs.
    virtual int GetMuxerStatus(MuxerStatus* status, int channel) = 0;
    virtual uint32_t GetMuxerLastSideInfoTime(int channel) = 0;

    // Where the application pushes its media, between StartPlay() of a "vext://" URL on an external
    // channel and its StopPlay(). Pushes that come later are refused. Null when none is open.
    virtual std::shared_ptr<CExternalDataSource> GetExternalDataSource(int /*channel*/) {
        return nullptr;
    }
    virtual int SetExternalVideoBitrate(int /*bitrate*/, int /*channel*/) { return -1; }

    // The mixed record, channel -1. Pausing stops its clock: what comes meanwhile is left out. -1
    // while no mix runs.
    virtual int PauseRecord() { return -1; }
    virtual int ResumeRecord() { return -1; }
    // What its picture looks like. Kept over Stop(), as are the settings below.
    virtual CLayout& Layout() = 0;
    virtual int SetVideoBitrate(int /*bitrate*/) { return -1; }
    virtual int SetVideoFps(int /*fps*/) { return -1; }                   // while stopped
    virtual int SetVideoKeyFrameInterval(int /*seconds*/) { return -1; }  // 1 or 2; Stop() sets 2
    // 1 AAC-LC, 2 MP3, any other HE-AAC. Sets a bitrate that goes with it. A record whose container
    // can't hold the codec changes it.
    virtual int SetAudioEncoderID(int /*id*/, int /*channels*/) { return -1; }
    virtual int SetAudioBitrate(int /*bitrate*/) { return -1; }  // 0 changes nothing
    // Of an input in the mix, in percent up to 200; channel -1 sets all. Stop() sets 100.
    virtual int SetPlayVolume(int /*volume*/, int /*channel*/) { return -1; }

protected:
    virtual ~CEngine() = default;
    friend void DestroyEngine(CEngine*);
};

CEngine* CreateEngine();
void DestroyEngine(CEngine* engine);

// Play channels are 0 to GetMaxChannels() - 1 ("max_channels" of the configuration, 56 when
// unset, which mustn't change while there is an engine); the external channels follow them.
int GetMaxChannels();
int GetExternalChannelCount();

// Whether StartPlay() has a source for the URL's scheme.
bool CanPlay(const char* url);

// Whether a record's bytes can go to CRecordDataCallback. HLS, separate sound and what the
// application feeds go into files in any case.
bool CanGoToSink(int channel, const RecordSettings& settings);

const char* GetEngineVersion();
const char* GetEngineBuildTime();

}  // namespace AVE
