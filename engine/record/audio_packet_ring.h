#pragma once

#include <array>
#include <cstdint>
#include <deque>

#include "engine/framework/media_frame.h"

namespace AVE {

// Puts audio packets back in the order of their 16-bit sequence numbers. Holds 200 places from the
// next expected packet on.
class CAudioPacketRing {
public:
    enum class PushResult {
        Stored,
        Concealed,  // too late: its place was already given away as lost
        TooFar,     // beyond the ring, dropped
        Dropped,    // late or here already
        Resync,     // packets keep missing the ring: reset it
    };

    CAudioPacketRing();

    // With `freeBuffers` the packets' memory goes as well.
    void Reset(bool freeBuffers);
    // Ignored unless both rate and samples are above 0.
    void SetFormat(int sampleRate, int samplesPerFrame);
    PushResult Push(const MediaFrame& packet);
    // The next packet, good until the next Push. When it is missing: null, or, with `conceal`, a
    // frame marked lost in its place. Null when the ring is empty.
    MediaFrame* Pop(bool conceal);

    // The time that the ring spans, missing packets included. 0 when empty.
    int LevelMs() const { return m_levelMs; }
    int64_t ExpectedTime() const { return m_expectedTime; }
    int FrameMs() const { return m_frameMs; }

private:
    static constexpr int kSlots = 200;
    struct Slot {
        MediaFrame frame;
        bool present = false;
    };
    struct Loss {
        uint16_t sequence;
        int64_t time;
    };

    PushResult PushLate(const MediaFrame& packet);
    PushResult Store(const MediaFrame& packet, int distance);
    int64_t NextArrivalMs() const;
    void Advance();
    void RememberLoss();
    void UpdateLevel();

    std::array<Slot, kSlots> m_slots;
    int m_head = 0;
    bool m_started = false;
    int m_span = 0;  // places from the head to the newest packet
    uint16_t m_expectedSequence = 0;
    int64_t m_expectedTime = 0;
    int m_lateInRow = 0;
    uint16_t m_lastLate = 0;
    int m_aheadInRow = 0;
    int m_frameMs = 20;
    int64_t m_frameTicks = 200000;
    int m_levelMs = 0;
    std::deque<Loss> m_losses;
};

}  // namespace AVE
