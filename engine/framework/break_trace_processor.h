#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

#include "engine/framework/member_delegate.h"

namespace AVE {

// Something that happened to the stream of a play channel.
struct TraceEvent {
    enum Type : int32_t {
        kStreamBegin = 0,
        kStreamEnd = 1,
        kTransportOn = 2,  // own transport only, with the pins' resumed and interrupted commands
        kTransportOff = 3,
        kCameraOn = 4,
        kCameraOff = 5,
        kMicrophoneOn = 6,
        kMicrophoneOff = 7,
        kVideoBreakBegin = 8,
        kVideoBreakEnd = 9,
        kAudioBreakBegin = 10,
        kAudioBreakEnd = 11,
        kVideoActivated = 12,  // reception switched on and off by the application
        kVideoDeactivated = 13,
        kAudioActivated = 14,
        kAudioDeactivated = 15,
        kFirstAudio = 16,  // first audio data after the buffer started
        kTypeCount
    };
    Type type;
    int32_t channel;
};

class ITraceProcessor {
public:
    virtual ~ITraceProcessor() = default;
    virtual int Process(const TraceEvent& event) = 0;
};

// Told when a channel's video or audio stalls. Called on the thread that reports the event, with
// no lock of the processor held.
//   kind 3, video: 2 break begins, 4 ends, 16 cancelled because the stream was switched off
//   kind 4, audio: 0 first audio, 1 break begins, 2 ends, 3 cancelled
using BreakNotify = MemberDelegate<void(int kind, int code, int channel)>;

// Keeps for each channel whether it is in a break. A break counts only while the channel's
// stream, its camera or microphone and its reception are all on.
// Channels beyond the setting "max_channels" are ignored.
class CBreakTraceProcessor : public ITraceProcessor {
public:
    CBreakTraceProcessor();
    void SetNotify(BreakNotify notify) { m_notify = std::move(notify); }

    int Process(const TraceEvent& event) final;

protected:
    enum Condition : int { kTransport = 1, kDevice = 2, kReception = 4, kAll = 7 };
    struct Channel {
        bool inBreak = false;
        int conditions = kAll;
        bool firstFrameSeen = false;
    };
    static constexpr int kNothing = -1;

    // Updates the channel and returns the code to report, or kNothing.
    virtual int Update(TraceEvent::Type type, Channel& channel) = 0;
    virtual int Kind() const = 0;

    int EndBreak(Channel& channel, int code);
    // A condition goes down.
    int Lower(Channel& channel, Condition condition, int cancelCode);

    const bool m_cancelBreaks;        // setting "jitter_break_version"
    const bool m_firstFrameNeedsAll;  // setting "net_first_frame_version"

private:
    BreakNotify m_notify;
    std::mutex m_mutex;
    std::vector<Channel> m_channels;
};

class CVideoBreakTraceProcessor : public CBreakTraceProcessor {
    int Update(TraceEvent::Type type, Channel& channel) override;
    int Kind() const override { return 3; }
};

class CAudioBreakTraceProcessor : public CBreakTraceProcessor {
    int Update(TraceEvent::Type type, Channel& channel) override;
    int Kind() const override { return 4; }
    int CheckFirstFrame(const Channel& channel, bool newData) const;
};

}  // namespace AVE
