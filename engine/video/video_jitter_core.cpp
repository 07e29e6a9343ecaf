/*
 * Assembles packets into frames and releases them along a line that ties time stamps to the
 * caller's clock. OnPacket and OnTick lead to Playout, which calls PlayNext until nothing leaves
 * or its steps are used up; after each released frame, Steer shifts the line towards the lateness
 * measured. m_resync gives the line up, and the next frame is then due at once.
 */
#include "engine/video/video_jitter_core.h"

#include <algorithm>

#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

constexpr int64_t kSecond = 1000 * kMs;
constexpr int64_t kFrame = 666666;
constexpr int64_t kWaitForPieces = 500 * kMs;
constexpr int64_t kTooLate = 2 * kSecond;
constexpr int64_t kJump = kSecond;
constexpr int64_t kBehind = 100 * kMs;
constexpr int64_t kStall = 200 * kMs;
constexpr int64_t kMostHeld = 8 * kSecond;  // later frames would be dropped
constexpr int64_t kPause = 10 * kSecond;
constexpr int kTickMs = 200;
constexpr int kStepMs = 20;

}  // namespace

int CVideoJitterCore::OnPacket(const MediaFrame& packet, int64_t nowMs) {
    auto piece = ReadVideoPacket(packet.Payload());
    if (!piece) return -1;
    piece->arrivalMs = nowMs;
    if (piece->poster) {
        if (m_posters++ % 60 == 0) Log("[WARNING] vdj -- skip poster packet: %d.\n", m_posters);
        return 0;
    }
    using Insertion = CEncodedFragRing::Insertion;
    const auto result = m_frames.PushPacket(*piece, packet.dts);
    if (result == Insertion::Restarted) {
        m_lateness.Restart();
        Log("[Info] vdj-delay estimator reset.\n");
    } else if (result != Insertion::Known) {
        m_lateness.Update(packet.dts / kMs, nowMs, piece->first);
    }
    // What a stalled network held back comes all at once. Its lost pieces get their time, too.
    const int64_t stall = (nowMs - m_lastPacketMs) * kMs - m_period;
    // With a period of 40 ms, a gap of 1000 ms is a stall of 960 ms, and all due times move back
    // by that much. Gaps beyond the upper bound leave the line alone; PlayNext begins a new one
    // when a frame is over 2 s late.
    if (stall > kStall && stall <= 2 * kTooLate) m_baseArrival += stall;
    if (packet.dts > m_lastPacketTime) m_period = packet.dts - m_lastPacketTime;
    m_lastPacketMs = nowMs;
    m_lastPacketTime = packet.dts;
    Playout(nowMs);
    return 0;
}

void CVideoJitterCore::OnTick(int64_t nowMs) {
    // Steps in only when packets stay away: each of them runs Playout itself and so renews
    // m_lastStepMs.
    if (m_lastStepMs != 0 && nowMs - m_lastStepMs > kTickMs) Playout(nowMs);
}

void CVideoJitterCore::Flush() {
    m_frames.Flush(output);
}

void CVideoJitterCore::Reset() {
    m_frames.Clear();
    m_posters = 0;
    Resume();
}

void CVideoJitterCore::Resume() {
    m_frames.Resume();
    m_lateness.Restart();
    m_resync = true;
    m_level = 0;
}

void CVideoJitterCore::Playout(int64_t nowMs) {
    // One step for every 20 ms that passed, but at least two, so that a backlog can shrink: after
    // 100 ms up to five frames leave. A new line starts with a single one.
    const int64_t steps = m_resync ? 1 : std::max<int64_t>(2, (nowMs - m_lastStepMs) / kStepMs);
    for (int64_t i = 0; i < steps && PlayNext(nowMs * kMs); ++i) {
    }
    m_lastStepMs = nowMs;
}

// False: nothing was released.
bool CVideoJitterCore::PlayNext(int64_t now) {
    const auto waiting = m_frames.GetWaiting();
    if (!waiting.any) {
        if (now - m_lastRelease > kPause) m_resync = true;
        return false;
    }
    const int64_t time = waiting.next;
    // A sender may catch up with a minute in a second: what can't wait goes on at once.
    if (time < m_lastReleasedTime || time - m_lastReleasedTime > kJump ||
        waiting.queueSpan > kMostHeld)
        m_resync = true;

    int64_t due = time - m_baseTime + m_baseArrival;
    auto released = CEncodedFrameAssembler::Release::NothingReady;
    double weight = 0.995;
    if (m_resync || now - due > kTooLate) {
        // Lateness 0 gives missing pieces their full wait. The line is anchored even if nothing
        // was released, so that the wait counts from now.
        released = m_frames.Pump(output, 0, kWaitForPieces);
        m_baseArrival = due = now;
        m_baseTime = time;
        m_resync = false;
        weight = 0;
    } else if (now >= due) {
        released = m_frames.Pump(output, now - due, kWaitForPieces);
    }
    if (weight == 0 || now >= due) {
        m_lastReleasedTime = time;
        m_lastRelease = now;
    }

    const auto left = m_frames.GetWaiting();
    const int64_t held = left.any ? left.span + kFrame : 0;
    m_level = weight * m_level + 0.005 * double(due + kFrame / 2 - now + held);
    if (released != CEncodedFrameAssembler::Release::Done) return false;
    Steer(now - due);
    return true;
}

// Towards the delay that the stream needs.
void CVideoJitterCore::Steer(int64_t lateBy) {
    // For a target of 300 ms, the line moves 13.3 ms later while the level is below 200 ms, 6.7 ms
    // earlier above 350 ms and 33.3 ms earlier above 800 ms. In between it rests.
    const double target = double(m_lateness.TargetMs() * kMs);
    if (target > m_level + 100 * kMs)
        m_baseArrival += 133333;
    else if (lateBy > kBehind)
        return;  // frames go as they come: an earlier clock would only give up lost pieces sooner
    else if (m_level - target > 500 * kMs)
        m_baseArrival -= 333333;
    else if (m_level - target > 50 * kMs)
        m_baseArrival -= 66667;
}

}  // namespace AVE
