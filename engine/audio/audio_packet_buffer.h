#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>

#include "engine/framework/media_frame.h"

namespace AVE {

// Puts received audio frames in the order of their decode times, and keeps a place for each one
// that is missing. Holds 200 places from the next frame on.
class CAudioPacketBuffer {
public:
    enum class PushResult {
        Stored,
        PlayedAsLost,  // too late: its place was already filled with something else
        TooFar,        // beyond the buffer, dropped
        Late,          // or here already; dropped
        Resync,        // frames keep missing the buffer: begin anew
    };

    CAudioPacketBuffer();

    // With `purge` the frames' memory goes as well.
    void Reset(bool purge);
    // Ignored unless both are above 0.
    void SetFormat(int sampleRate, int samplesPerFrame);
    PushResult Push(MediaFrame& frame);
    // The next frame. When it is missing: null, or, with `conceal`, a frame marked lost in its
    // place. Null when the buffer is empty. Good until the next call; the caller releases it.
    MediaFrame* Pop(bool conceal);
    // The next frame, which stays; null when it is missing.
    const MediaFrame* Peek() const;

    int FrameMs() const { return int(m_frameTicks / kMs); }
    // What the buffer spans, missing frames included. Any thread.
    int GetDurationMs() const { return m_durationMs; }

private:
    static constexpr int kSlots = 200;
    struct Slot {
        MediaFrame frame;
        bool present = false;
    };

    // Counted as the next one, and stamped so but for some carelessness.
    bool FollowsNewest(const MediaFrame& frame) const;
    PushResult PushLate(int64_t dts);
    PushResult PushFar();
    void Advance();
    void UpdateDuration();
    Slot& At(int64_t place) { return m_slots[(m_head + place) % kSlots]; }

    std::array<Slot, kSlots> m_slots;
    int m_head = 0;
    bool m_started = false;
    int m_span = 0;          // places from the head to the newest frame
    int64_t m_headTime = 0;  // expected at the head, units of 100 ns
    uint16_t m_newestSequence = 0;
    int64_t m_newestTime = 0;
    int64_t m_frameTicks = 200000;
    int m_lateInRow = 0;
    int m_farInRow = 0;
    std::deque<int64_t> m_playedAsLost;  // times, of the last seconds
    std::atomic<int> m_durationMs{0};
};

}  // namespace AVE
