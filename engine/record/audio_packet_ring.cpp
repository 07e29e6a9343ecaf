#include "engine/record/audio_packet_ring.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "engine/framework/log.h"

namespace AVE {
namespace {
constexpr int64_t kMaxLateness = 2000 * kMs;
constexpr int kLateInRowToResync = 10;
constexpr int kNewInRowToResync = 3;
constexpr int kMaxDisorder = 10;  // between neighbours in that row
constexpr int kAheadInRowToResync = 3;
constexpr size_t kMaxLosses = 100;
constexpr int64_t kLossMemory = 4000 * kMs;
constexpr int32_t kMinBuffer = 1024;
}  // namespace

CAudioPacketRing::CAudioPacketRing() {
    Reset(false);
}

void CAudioPacketRing::Reset(bool freeBuffers) {
    for (Slot& slot : m_slots) {
        slot.present = false;
        if (freeBuffers) slot.frame.Free();
    }
    m_head = 0;
    m_started = false;
    m_span = 0;
    m_expectedTime = 0;
    m_lateInRow = m_aheadInRow = 0;
    m_levelMs = 0;
    m_losses.clear();
}

void CAudioPacketRing::SetFormat(int sampleRate, int samplesPerFrame) {
    if (sampleRate <= 0 || samplesPerFrame <= 0) return;
    m_frameMs = std::max(int(int64_t{samplesPerFrame} * 1000 / sampleRate), 1);
    m_frameTicks = int64_t{samplesPerFrame} * 10000000 / sampleRate;
}

CAudioPacketRing::PushResult CAudioPacketRing::Push(const MediaFrame& packet) {
    if (!m_started) {
        m_started = true;
        m_expectedSequence = packet.sequence;
    }
    const int distance = int16_t(packet.sequence - m_expectedSequence);
    if (distance < 0) return PushLate(packet);

    m_lateInRow = 0;
    if (distance == 0) m_expectedTime = packet.dts;
    if (distance < kSlots - 1) {
        // After a pause the missing ones belong to its end.
        if (m_span == 0)
            m_expectedTime = std::max(m_expectedTime, packet.dts - distance * m_frameTicks);
        return Store(packet, distance);
    }

    // What follows the newest packet belongs to the stream, though the ring is full.
    if (distance > m_span && ++m_aheadInRow < kAheadInRowToResync) return PushResult::TooFar;
    m_aheadInRow = 0;
    Log("[Info] jitter -- continuous full.\n");
    return PushResult::Resync;
}

CAudioPacketRing::PushResult CAudioPacketRing::PushLate(const MediaFrame& packet) {
    const auto loss = std::find_if(m_losses.begin(), m_losses.end(), [&packet](const Loss& l) {
        return l.sequence == packet.sequence;
    });
    if (loss != m_losses.end()) {
        m_losses.erase(loss);
        return PushResult::Concealed;
    }
    m_aheadInRow = 0;
    // Late by its number and new by its time: the sender counts anew while its stream goes on.
    const int64_t lateness = m_expectedTime - packet.dts;
    const bool isNew = lateness <= 0;
    if (!isNew && lateness <= kMaxLateness) return PushResult::Dropped;
    // A sender that began anew goes on from packet to packet. What a burst left behind doesn't.
    const int step = int16_t(packet.sequence - std::exchange(m_lastLate, packet.sequence));
    if (std::abs(step) > kMaxDisorder) m_lateInRow = 0;
    if (++m_lateInRow < (isNew ? kNewInRowToResync : kLateInRowToResync))
        return PushResult::Dropped;
    m_lateInRow = 0;
    Log("[Info] jitter -- continuous late.\n");
    return PushResult::Resync;
}

CAudioPacketRing::PushResult CAudioPacketRing::Store(const MediaFrame& packet, int distance) {
    m_aheadInRow = 0;
    Slot& slot = m_slots[(m_head + distance) % kSlots];
    if (slot.present) return PushResult::Dropped;

    slot.present = true;
    static_cast<MediaFrameHeader&>(slot.frame) = packet;
    slot.frame.format = packet.format;
    const auto payload = packet.Payload();
    uint8_t* data = slot.frame.AllocOwnBuffer(std::max(kMinBuffer, int32_t(payload.size())));
    std::copy(payload.begin(), payload.end(), data);
    slot.frame.planes[0].length = int32_t(payload.size());
    m_span = std::max(m_span, distance + 1);
    UpdateLevel();
    return PushResult::Stored;
}

MediaFrame* CAudioPacketRing::Pop(bool conceal) {
    if (m_span < 1) return nullptr;
    Slot& slot = m_slots[m_head];
    if (slot.present) {
        slot.present = false;
    } else if (conceal) {
        slot.frame.dts = slot.frame.pts = m_expectedTime;
        slot.frame.sequence = m_expectedSequence;
        slot.frame.flags = kFrameTimed | kFrameLost;
        slot.frame.arrivalMs = NextArrivalMs();
        RememberLoss();
    } else {
        return nullptr;
    }
    Advance();
    return &slot.frame;
}

// Only the next packet that came tells that one is missing.
int64_t CAudioPacketRing::NextArrivalMs() const {
    int next = m_head;
    while (!m_slots[next].present) next = (next + 1) % kSlots;
    return m_slots[next].frame.arrivalMs;
}

void CAudioPacketRing::Advance() {
    --m_span;
    m_head = (m_head + 1) % kSlots;
    ++m_expectedSequence;
    m_expectedTime += m_frameTicks;
    if (m_slots[m_head].present) m_expectedTime = m_slots[m_head].frame.dts;
    UpdateLevel();
}

void CAudioPacketRing::RememberLoss() {
    while (!m_losses.empty() &&
           (m_losses.size() >= kMaxLosses || m_expectedTime - m_losses.front().time > kLossMemory))
        m_losses.pop_front();
    m_losses.push_back({m_expectedSequence, m_expectedTime});
}

void CAudioPacketRing::UpdateLevel() {
    m_levelMs = 0;
    if (m_span == 0) return;
    const int64_t newest = m_slots[(m_head + m_span - 1) % kSlots].frame.dts;
    const int64_t level = m_frameMs + (newest - m_expectedTime) / kMs;
    // Time stamps that jump tell nothing: count the frames.
    const bool plausible = level >= 0 && level <= int64_t{kSlots} * m_frameMs;
    m_levelMs = plausible && level > 0 ? int(level) : m_span * m_frameMs;
}

}  // namespace AVE
