/*
 * Keeps a ring of slots counted from the play-out head. Push finds a frame's place from its decode
 * time, or puts it right behind the newest when it follows that in sequence; Pop takes from the
 * head. A missing frame leaves its slot empty, and the time of each one concealed is remembered,
 * so that PushLate can recognise it when it comes after all. On Resync nothing is cleared here:
 * the caller has to call Reset.
 */
#include "engine/audio/audio_packet_buffer.h"

#include <cstdlib>

#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr int64_t kVeryLate = 2000 * kMs;
constexpr int kMaxLateInRow = 9;
constexpr int kMaxFarInRow = 2;
constexpr int64_t kMostEarly = 100 * kMs;
constexpr int64_t kSamePlace = 5 * kMs;
constexpr size_t kMaxLosses = 100;
constexpr int64_t kLossMemory = 4000 * kMs;

}  // namespace

CAudioPacketBuffer::CAudioPacketBuffer() {
    Reset(true);
}

void CAudioPacketBuffer::Reset(bool purge) {
    const auto pool = purge ? CDataBlockPool::Create() : nullptr;
    for (Slot& slot : m_slots) {
        slot.present = false;
        slot.frame.Reset();
        if (purge) slot.frame.blockPool = pool;
    }
    // The frame length survives a reset; the next Push sets the head time anew.
    m_head = 0;
    m_started = false;
    m_span = 0;
    m_lateInRow = m_farInRow = 0;
    m_playedAsLost.clear();
    m_durationMs = 0;
}

void CAudioPacketBuffer::SetFormat(int sampleRate, int samplesPerFrame) {
    if (sampleRate <= 0 || samplesPerFrame <= 0) return;
    // In units of 100 ns: 1024 samples at 48000 give 213333. The lower limit below keeps Push from
    // dividing by zero.
    m_frameTicks = int64_t{samplesPerFrame} * 10000000 / sampleRate;
    if (m_frameTicks < kMs) m_frameTicks = kMs;
}

CAudioPacketBuffer::PushResult CAudioPacketBuffer::Push(MediaFrame& frame) {
    if (!m_started) {
        m_started = true;
        m_newestSequence = frame.sequence;
        m_headTime = frame.dts;
    }
    const int64_t ahead = frame.dts - m_headTime;
    // Rounded, a half away from zero.
    int64_t place = (2 * ahead + (ahead < 0 ? -m_frameTicks : m_frameTicks)) / (2 * m_frameTicks);
    if (FollowsNewest(frame)) place = m_span;
    if (place < 0) return PushLate(frame.dts);
    m_lateInRow = 0;
    // Place 199 is the slot that Pop gave out last, now that the head has moved on; refusing it
    // keeps that frame intact.
    if (place >= kSlots - 1) return PushFar();
    m_farInRow = 0;
    if (place == 0) m_headTime = frame.dts;

    Slot& slot = At(place);
    if (slot.present) return PushResult::Late;
    if (slot.frame.CopyFrom(&frame) != 0) return PushResult::Late;
    slot.present = true;
    // A frame that fills a gap leaves the span and the newest frame as they are.
    if (place >= m_span) {
        m_span = int(place) + 1;
        m_newestSequence = frame.sequence;
        m_newestTime = frame.dts;
    }
    UpdateDuration();
    return PushResult::Stored;
}

// Encoders may stamp sound with the time at which they happened to look: clocks go in steps of up
// to 16 ms. What is a whole frame late leaves room for one that a server has dropped.
bool CAudioPacketBuffer::FollowsNewest(const MediaFrame& frame) const {
    // The cast lets the count wrap: 0 follows 65535.
    if (frame.sequence != uint16_t(m_newestSequence + 1)) return false;
    // With frames of 20 ms, stamps from 80 ms before the newest to 35 ms after it pass, both ends
    // excluded.
    const int64_t late = frame.dts - m_newestTime - m_frameTicks;
    return late > -kMostEarly && late < m_frameTicks * 3 / 4;
}

CAudioPacketBuffer::PushResult CAudioPacketBuffer::PushLate(int64_t dts) {
    for (auto lost = m_playedAsLost.begin(); lost != m_playedAsLost.end(); ++lost) {
        if (std::abs(*lost - dts) > kSamePlace) continue;
        m_playedAsLost.erase(lost);
        return PushResult::PlayedAsLost;
    }
    m_farInRow = 0;
    // Only frames more than 2 s behind count, and the tenth answers Resync. Less late ones neither
    // count nor end the run; one that is not late does.
    if (m_headTime - dts <= kVeryLate || ++m_lateInRow <= kMaxLateInRow) return PushResult::Late;
    m_lateInRow = 0;
    Log("[Info] jitter -- continuous late.\n");
    return PushResult::Resync;
}

CAudioPacketBuffer::PushResult CAudioPacketBuffer::PushFar() {
    if (++m_farInRow <= kMaxFarInRow) return PushResult::TooFar;
    m_farInRow = 0;
    Log("[Info] jitter -- continuous full.\n");
    return PushResult::Resync;
}

MediaFrame* CAudioPacketBuffer::Pop(bool conceal) {
    if (m_span <= 0) return nullptr;
    Slot& slot = At(0);
    if (!slot.present) {
        // The head stays, so the missing frame can still take its place.
        if (!conceal) return nullptr;
        slot.frame.Reset();
        slot.frame.flags = kFrameTimed | kFrameLost;
        slot.frame.dts = slot.frame.pts = m_headTime;
        while (m_playedAsLost.size() >= kMaxLosses ||
               (!m_playedAsLost.empty() && m_headTime - m_playedAsLost.front() > kLossMemory))
            m_playedAsLost.pop_front();
        m_playedAsLost.push_back(m_headTime);
    }
    slot.present = false;
    Advance();
    return &slot.frame;
}

void CAudioPacketBuffer::Advance() {
    --m_span;
    m_head = (m_head + 1) % kSlots;
    m_headTime += m_frameTicks;
    // The frame's own stamp replaces the computed time, so rounding and drift do not add up.
    if (const MediaFrame* next = Peek()) m_headTime = next->dts;
    UpdateDuration();
}

const MediaFrame* CAudioPacketBuffer::Peek() const {
    const Slot& slot = m_slots[m_head];
    return m_span > 0 && slot.present ? &slot.frame : nullptr;
}

void CAudioPacketBuffer::UpdateDuration() {
    if (m_span <= 0) {
        m_durationMs = 0;
        return;
    }
    const int64_t ms = FrameMs() + (At(m_span - 1).frame.dts - m_headTime) / kMs;
    // Stamps that make no sense, negative or beyond 200 frames, give way to the number of places.
    m_durationMs = int(ms < 0 || ms > int64_t{kSlots} * FrameMs() ? m_span * FrameMs() : ms);
}

}  // namespace AVE
