#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "engine/modules/net-src/avertp-src/feedback.h"
#include "engine/modules/net-src/avertp-src/overuse_detector.h"
#include "engine/modules/net-src/avertp-src/rate_window.h"

namespace AVE {

// Estimates the bandwidth at which the stream can be received, and says when the server shall be
// told. Used by the thread that receives.
class CBitrateCounter {
public:
    struct Packet {
        uint32_t sentMs = 0;  // the sender's clock
        uint32_t now = 0;     // ours
        int length = 0;
        int payload = 0;  // of these bytes
    };

    void Reset() { *this = {}; }
    // "loss" is in 1/256. Returns what is to be reported now.
    std::optional<BandwidthEstimate> Update(const Packet& packet, uint8_t loss);
    bool Overused() const { return m_detector.State() == COveruseDetector::kOver; }

private:
    using Usage = COveruseDetector::Usage;

    bool FollowClock(const Packet& packet);
    void UpdateEstimate(int64_t now);
    void FollowEstimate(int64_t now);
    bool TakeSuddenDrop(int64_t now);
    std::optional<BandwidthEstimate> Report(int64_t now, uint32_t sentMs);

    CRateWindow m_window;
    COveruseDetector m_detector;

    std::optional<Packet> m_last;
    std::optional<Packet> m_beforeLast;
    int m_backwards = 0;
    int64_t m_now = 0;  // our clock without its wrap
    std::optional<uint32_t> m_lastArrival;

    Usage m_lastUsage = COveruseDetector::kNormal;
    double m_incoming = -1;  // kbit/s, as all below
    double m_estimate = -1;
    double m_average = -1;
    double m_variance = 0;
    double m_deviation = 0;
    int64_t m_averageBegin = 0;
    int64_t m_averageTime = 0;
    std::array<int64_t, 3> m_changes{};  // when the estimate left its average; the newest first
    int64_t m_overuseBegin = 0;
    bool m_dropTaken = false;  // in this period of over-use
    int m_dropLevel = 0;

    bool m_everOverused = false;  // and reported it
    double m_reported = -1;
    Usage m_reportedUsage = COveruseDetector::kNormal;
    int64_t m_reportTime = 0;
};

}  // namespace AVE
