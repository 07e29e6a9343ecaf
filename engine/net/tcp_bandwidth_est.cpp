/*
 * Derives a congestion verdict from the bytes sent and the kernel's TCP_INFO. OnSend counts bytes
 * on each call and, when SampleDue says a second has passed, hands the kernel's record to Sample,
 * which updates the averages and calls the delegate on the caller's thread. There is no timer, so
 * nothing is reported while nothing is sent.
 */
#include "engine/net/tcp_bandwidth_est.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <numeric>

#include "engine/framework/tick_ms.h"

namespace AVE {
namespace {

constexpr uint32_t kSampleMs = 1000;
constexpr uint32_t kWindowMs = 10000;
constexpr size_t kMaxRtts = 10;
constexpr int kSmallWindow = 9;  // segments

}  // namespace

void CTCPBandwidthEstPosix::Window::Add(uint32_t now, int value) {
    entries.push_back({.time = now, .value = value});
    sum += value;
}

void CTCPBandwidthEstPosix::Window::Expire(uint32_t now) {
    // The unsigned difference stays right when the millisecond clock wraps.
    while (!entries.empty() && now - entries.front().time > kWindowMs) {
        sum -= entries.front().value;
        entries.pop_front();
    }
}

void CTCPBandwidthEstPosix::Reset() {
    m_started = false;
    m_bytes = {};
    m_unacked = {};
    m_rttUs.clear();
}

void CTCPBandwidthEstPosix::OnSend(int socket, int bytes) {
    const uint32_t now = GetTickMs();
    AddBytes(bytes, now);
    if (!SampleDue(now)) return;
    tcp_info info{};
    socklen_t size = sizeof info;
    // When the query fails, m_lastSample stays as it was, so the next send tries again.
    if (getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) == 0) Sample(info, now);
}

void CTCPBandwidthEstPosix::AddBytes(int bytes, uint32_t now) {
    m_bytes.Expire(now);
    m_bytes.Add(now, bytes);
    if (m_started) return;
    m_started = true;
    // The first send only starts the interval; the first sample is due a second later.
    m_lastSample = now;
}

bool CTCPBandwidthEstPosix::SampleDue(uint32_t now) const {
    return m_started && now - m_lastSample >= kSampleMs;
}

// The RTT and the unacknowledged count are stored before averaging, so neither division meets an
// empty list.
void CTCPBandwidthEstPosix::Sample(const tcp_info& info, uint32_t now) {
    m_lastSample = now;
    m_rttUs.push_back(info.tcpi_rtt);
    if (m_rttUs.size() > kMaxRtts) m_rttUs.pop_front();
    m_unacked.Expire(now);
    m_unacked.Add(now, info.tcpi_unacked);
    m_bytes.Expire(now);

    Estimate estimate;
    const uint32_t covered = m_bytes.entries.empty() ? 0 : now - m_bytes.entries.front().time;
    // 8 bits times 1000 ms: 500000 bytes over 4000 ms are 1000000 bits per second. Bytes all sent
    // in this very millisecond cover no time, and the rate stays 0.
    if (covered > 0) estimate.bitsPerSecond = m_bytes.sum * 8000.0f / covered;
    const int64_t rttSum = std::accumulate(m_rttUs.begin(), m_rttUs.end(), int64_t{0});
    estimate.rttMs = static_cast<int>(rttSum / static_cast<int64_t>(m_rttUs.size()) / 1000);
    estimate.unackedSegments =
        static_cast<int>(m_unacked.sum / static_cast<int64_t>(m_unacked.entries.size()));

    const auto unacked = static_cast<int>(info.tcpi_unacked);
    const auto window = static_cast<int>(info.tcpi_snd_cwnd);
    if (window <= kSmallWindow)
        estimate.state = kWindowSmall;
    else if (window <= unacked)
        estimate.state = kWindowFull;
    const float segmentsPerSecond =
        estimate.bitsPerSecond / 8 / std::max<uint32_t>(info.tcpi_snd_mss, 1);
    // The second condition means that more than a second's worth of data is unacknowledged:
    // 1000000 bits per second in segments of 1250 bytes are 100 a second, so 120 unacknowledged
    // ones count as congestion.
    estimate.congested =
        (estimate.state == kWindowFull && estimate.unackedSegments > kSmallWindow) ||
        static_cast<int>(segmentsPerSecond) < unacked;
    if (m_delegate) m_delegate(estimate);
}

}  // namespace AVE
