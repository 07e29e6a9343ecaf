/*
 * Turns the events of play channels into notices that video or audio stalls, recovers or is
 * switched off. Process() lets the video or audio class update the channel's state under the lock
 * and then reports the code it returns. That state is a set of condition bits and whether a break
 * is open; a break can begin only while all three bits are set.
 */
#include "engine/framework/break_trace_processor.h"

#include <algorithm>

#include "engine/framework/engine_config.h"

namespace AVE {
namespace {

enum VideoCode : int { kVideoBegins = 2, kVideoEnds = 4, kVideoCancelled = 16 };
enum AudioCode : int { kAudioFirst = 0, kAudioBegins = 1, kAudioEnds = 2, kAudioCancelled = 3 };

}  // namespace

// The number of channels is fixed here. A setting of 0 or less gives an empty table, and then
// every event is ignored.
CBreakTraceProcessor::CBreakTraceProcessor()
    : m_cancelBreaks(GetEngineConfig().Get(config::kJitterBreakVersion) != 0),
      m_firstFrameNeedsAll(GetEngineConfig().Get(config::kNetFirstFrameVersion) != 0),
      m_channels(std::clamp(GetEngineConfig().Get(config::kMaxChannels), 0, 4096)) {}

int CBreakTraceProcessor::Process(const TraceEvent& event) {
    int code = kNothing;
    {
        std::lock_guard lock(m_mutex);
        if (event.channel < 0 || event.channel >= static_cast<int>(m_channels.size())) return 0;
        code = Update(event.type, m_channels[event.channel]);
    }
    // The lock is released by now; a receiver that reports an event of its own from here would
    // otherwise deadlock.
    if (code != kNothing && m_notify) m_notify(Kind(), code, event.channel);
    return 0;
}

int CBreakTraceProcessor::EndBreak(Channel& channel, int code) {
    // The end of a break that was not reported, or has ended already, stays silent.
    if (!channel.inBreak) return kNothing;
    channel.inBreak = false;
    return code;
}

int CBreakTraceProcessor::Lower(Channel& channel, Condition condition, int cancelCode) {
    channel.conditions &= ~condition;
    // With the setting off, the bit still goes down, but an open break lasts until its own end
    // event or the stream's.
    return m_cancelBreaks ? EndBreak(channel, cancelCode) : kNothing;
}

int CVideoBreakTraceProcessor::Update(TraceEvent::Type type, Channel& channel) {
    switch (type) {
        case TraceEvent::kStreamBegin:
            // All conditions count as on until an event says otherwise. A break left open by the
            // former stream is dropped without a notice.
            channel = {};
            return kNothing;
        case TraceEvent::kStreamEnd:
        case TraceEvent::kVideoBreakEnd:
            return EndBreak(channel, kVideoEnds);
        case TraceEvent::kTransportOn:
            channel.conditions |= kTransport;
            return kNothing;
        case TraceEvent::kCameraOn:
            channel.conditions |= kDevice;
            return kNothing;
        case TraceEvent::kVideoActivated:
            channel.conditions |= kReception;
            return kNothing;
        case TraceEvent::kTransportOff:
            return Lower(channel, kTransport, kVideoCancelled);
        case TraceEvent::kCameraOff:
            return Lower(channel, kDevice, kVideoCancelled);
        case TraceEvent::kVideoDeactivated:
            return Lower(channel, kReception, kVideoCancelled);
        case TraceEvent::kVideoBreakBegin:
            // With the camera off the bits are 7 - 2 = 5, so the stall isn't reported, and neither
            // is its end.
            if (channel.conditions != kAll) return kNothing;
            channel.inBreak = true;
            return kVideoBegins;
        default:
            return kNothing;
    }
}

int CAudioBreakTraceProcessor::Update(TraceEvent::Type type, Channel& channel) {
    switch (type) {
        case TraceEvent::kStreamBegin:
            channel = {};
            return kNothing;
        case TraceEvent::kStreamEnd:
        case TraceEvent::kAudioBreakEnd:
            return EndBreak(channel, kAudioEnds);
        case TraceEvent::kTransportOn:
            channel.conditions |= kTransport;
            return kNothing;
        case TraceEvent::kMicrophoneOn:
            channel.conditions |= kDevice;
            // The first audio may have come while the microphone was off; its notice can then be
            // due now.
            return CheckFirstFrame(channel, false);
        case TraceEvent::kAudioActivated:
            channel.conditions |= kReception;
            if (m_firstFrameNeedsAll) channel.firstFrameSeen = false;
            return kNothing;
        case TraceEvent::kTransportOff:
            return Lower(channel, kTransport, kAudioCancelled);
        case TraceEvent::kMicrophoneOff:
            return Lower(channel, kDevice, kAudioCancelled);
        case TraceEvent::kAudioDeactivated:
            return Lower(channel, kReception, kAudioCancelled);
        case TraceEvent::kAudioBreakBegin:
            if (channel.conditions != kAll) return kNothing;
            channel.inBreak = true;
            return kAudioBegins;
        case TraceEvent::kFirstAudio:
            // Later data is ignored until a new stream, or with m_firstFrameNeedsAll a new
            // activation, clears the flag.
            if (channel.firstFrameSeen) return kNothing;
            channel.firstFrameSeen = true;
            return CheckFirstFrame(channel, true);
        default:
            return kNothing;
    }
}

int CAudioBreakTraceProcessor::CheckFirstFrame(const Channel& channel, bool newData) const {
    // Either the data itself is enough, or it must have been seen and all three bits be set,
    // whichever comes last.
    const bool report =
        m_firstFrameNeedsAll ? channel.firstFrameSeen && channel.conditions == kAll : newData;
    return report ? kAudioFirst : kNothing;
}

}  // namespace AVE
