#pragma once

#include <cstdint>
#include <deque>
#include <functional>

struct tcp_info;

namespace AVE {

// Estimates from the kernel's view of a TCP connection whether sending is limited by the network.
// One thread.
class CTCPBandwidthEstPosix {
public:
    enum State : int { kOpen = 0, kWindowFull = 1, kWindowSmall = 2 };
    struct Estimate {
        State state = kOpen;
        int rttMs = 0;            // average of the last 10 samples
        int unackedSegments = 0;  // average of the last 10 seconds
        float bitsPerSecond = 0;  // sent in the last 10 seconds
        bool congested = false;
    };
    using Delegate = std::function<void(const Estimate&)>;

    // Called once a second while bytes are sent.
    void SetDelegate(Delegate delegate) { m_delegate = std::move(delegate); }

    void Reset();
    void OnSend(int socket, int bytes);

    // OnSend with the clock and the kernel's record passed in.
    void AddBytes(int bytes, uint32_t now);
    bool SampleDue(uint32_t now) const;
    void Sample(const tcp_info& info, uint32_t now);

private:
    struct Entry {
        uint32_t time;
        int value;
    };
    // Values of the last 10 seconds and their sum.
    struct Window {
        std::deque<Entry> entries;
        int64_t sum = 0;
        void Add(uint32_t now, int value);
        void Expire(uint32_t now);
    };

    Delegate m_delegate;
    bool m_started = false;
    uint32_t m_lastSample = 0;
    Window m_bytes;
    Window m_unacked;
    std::deque<int> m_rttUs;
};

}  // namespace AVE
