#pragma once

#include <array>
#include <cstdint>
#include <deque>

namespace AVE {

// How many of the last packets of one numbered flow were lost. A packet counts only once later ones
// are so much newer that it can't come any more. Times are in milliseconds: "timeMs" of the
// sender's clock, "now" of ours.
class CLossWindow {
public:
    explicit CLossWindow(int maxJitterMs) : m_maxJitterMs(maxJitterMs) {}

    void Reset();
    void Record(uint16_t number, uint32_t timeMs, uint32_t now);
    // A packet of another flow of the same sender arrived: time goes on here too.
    void Age(uint32_t timeMs);

    uint8_t Loss() const { return m_loss; }  // in 1/256
    int Settled() const { return m_settled; }
    int SettledLost() const { return m_settledLost; }

private:
    struct Slot {
        uint32_t timeMs;
        bool lost;
    };
    void DropFirst();
    void Settle(uint32_t untilMs);

    int m_maxJitterMs;
    bool m_fresh = true;
    std::deque<Slot> m_slots;  // at most 256
    uint16_t m_first = 0;      // number of the first slot
    uint32_t m_newestMs = 0;
    uint32_t m_lastArrival = 0;
    float m_jitterMs = 0;
    int m_late = 0;     // packets in a row that are too old by their number and new by their time
    int m_settled = 0;  // slots from the first one that can't change any more
    int m_settledLost = 0;
    uint8_t m_loss = 0;
};

// The windows of audio, video and other packets, which are numbered apart.
class CLossWindowSet {
public:
    enum Kind { kAudio, kVideo, kOther };

    void Reset();
    void Record(Kind kind, uint16_t number, uint32_t timeMs, uint32_t now);
    uint8_t Loss() const { return m_loss; }  // of all together, in 1/256

private:
    std::array<CLossWindow, 3> m_windows{CLossWindow(2000), CLossWindow(2000), CLossWindow(500)};
    uint8_t m_loss = 0;
};

}  // namespace AVE
