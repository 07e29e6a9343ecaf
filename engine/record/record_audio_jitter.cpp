/*
 * Puts audio packets in order and releases them against a clock that maps a frame's stream time to
 * the time at which it is due. Push stores a packet in the ring and runs Playout, which calls
 * PlayNext until nothing is due or its share is used up. Each frame that PlayNext takes out passes
 * through Release to the output, and Steer then shifts the clock a little. m_resync asks PlayNext
 * to take the next real frame as the clock's new base.
 */
#include "engine/record/record_audio_jitter.h"

#include <algorithm>

#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"

namespace AVE {
namespace {
constexpr int kTickMs = 100;
constexpr int kFramePaceMs = 20;
constexpr int kMaxWaitMs = 2000;  // for a missing packet
constexpr int kMaxStepMs = 1000;
constexpr int kIdleMs = 10000;
}  // namespace

void CRecordAudioJitter::Reset(bool freeBuffers) {
    m_lateness.Restart();
    Log("[Info] vdj-delay estimator reset.\n");
    m_ring.Reset(freeBuffers);
    m_resync = true;
    m_format.reset();
    m_lastFormat.reset();
}

void CRecordAudioJitter::Push(const MediaFrame& packet, int64_t nowMs) {
    if (packet.flags & kFrameFormat) AdoptFormat(packet.format);

    const auto result = m_ring.Push(packet);
    if (result == CAudioPacketRing::PushResult::Resync) {
        Log("[Info] jitter -- Reset.\n");
        // What is in the ring still belongs to the record.
        Flush();
        Reset(false);
        // Reset has forgotten the format, so the packet goes through Push from the start, which
        // adopts it again.
        Push(packet, nowMs);
        return;
    }
    if (result == CAudioPacketRing::PushResult::Stored ||
        result == CAudioPacketRing::PushResult::Concealed)
        m_lateness.Update(packet.dts / kMs, nowMs);
    Playout(nowMs);
    if (packetHook) packetHook(nowMs);
}

void CRecordAudioJitter::AdoptFormat(const MediaFormat& format) {
    if (m_format && m_format->sampleRate == format.sampleRate &&
        m_format->channels == format.channels &&
        m_format->samplesPerFrame == format.samplesPerFrame)
        return;
    // What waits in the ring has the old format's frame length, so it has to leave before
    // SetFormat.
    Flush();
    m_ring.Reset(false);
    m_ring.SetFormat(format.sampleRate, format.samplesPerFrame);
    m_format = format;
}

void CRecordAudioJitter::OnTick(int64_t nowMs) {
    if (m_lastPlayoutMs != 0 && nowMs - m_lastPlayoutMs > kTickMs) Playout(nowMs);
}

void CRecordAudioJitter::Flush() {
    while (MediaFrame* frame = m_ring.Pop(true)) Release(*frame);
}

void CRecordAudioJitter::Playout(int64_t nowMs) {
    // A few more when the last call was long ago, but never all at once.
    const int64_t most =
        m_resync ? 1 : std::max<int64_t>((nowMs - m_lastPlayoutMs) / kFramePaceMs, 2);
    // A call 200 ms after the last releases up to 10 frames, one soon after it up to 2, so a
    // backlog can shrink. During a resync it is one, which sets the clock for those behind it.
    for (int64_t released = 0; released < most && PlayNext(nowMs);) ++released;
    m_lastPlayoutMs = nowMs;
}

bool CRecordAudioJitter::PlayNext(int64_t nowMs) {
    if (m_ring.LevelMs() == 0) {
        if (nowMs - m_lastReleaseMs > kIdleMs) m_resync = true;
        return false;
    }
    const int64_t headMs = m_ring.ExpectedTime() / kMs;
    if (headMs < m_lastReleasedTimeMs || headMs > m_lastReleasedTimeMs + kMaxStepMs)
        m_resync = true;

    // Missing packets may still come until they are too late.
    const int64_t lateMs = nowMs - (m_baseArrivalMs + headMs - m_baseTimeMs);
    // With base time 1000 due at 5000, a frame of 1040 is due at 5040. At 5030 it is 10 ms early
    // and waits; at 7040 it is 2000 ms late, so Pop is forced and the clock starts anew.
    const bool rebase = m_resync || lateMs >= kMaxWaitMs;
    if (!rebase && lateMs < 0) return false;
    MediaFrame* frame = m_ring.Pop(rebase);
    if (!frame) return false;
    // A lost frame never arrived and can't tell the clock anything, so m_resync stays set until a
    // real one comes.
    if (rebase && !(frame->flags & kFrameLost)) {
        m_baseTimeMs = headMs;
        m_baseArrivalMs = nowMs;
        m_resync = false;
    }
    m_lastReleaseMs = nowMs;
    m_lastReleasedTimeMs = headMs;
    Release(*frame);
    Steer();
    return true;
}

// Keeps about as much in the ring as packets come late, by moving the clock a little each frame.
void CRecordAudioJitter::Steer() {
    const int level = m_ring.LevelMs();
    const int target = m_lateness.TargetMs();
    const int frameMs = m_ring.FrameMs();
    // With 20 ms frames and a target of 300 ms, a level of 150 delays the clock by 4 ms a frame. A
    // level of 400 advances it by 1 ms, and one of 900 by 4 ms.
    if (level + 100 < target)
        m_baseArrivalMs += frameMs / 5;
    else if (level > target + 50)
        m_baseArrivalMs -= level - target > 500 ? frameMs / 5 : frameMs / 15;
}

void CRecordAudioJitter::Release(MediaFrame& frame) {
    if (frame.flags & kFrameLost) {
        if (m_lastFormat) {
            frame.format = *m_lastFormat;
            frame.flags |= kFrameFormat;
        }
    } else if (frame.flags & kFrameFormat) {
        m_lastFormat = frame.format;
    }
    if (output) output(frame);
}

}  // namespace AVE
