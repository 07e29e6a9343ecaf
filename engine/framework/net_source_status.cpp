/*
 * Collects receive counters under one mutex and turns them into rates when a report is asked for.
 * CountFrame and CountBytes only add up; Report compares the sums with those of the previous
 * window, stores the rates and opens the next window.
 */
#include "engine/framework/net_source_status.h"

#include <algorithm>
#include <cstdlib>

#include "engine/framework/tick_ms.h"

namespace AVE {

void NetSourceReport::SetNetwork(int32_t ownRttMs, uint8_t ownLoss, int32_t extraRttMs,
                                 uint8_t extraLoss) {
    rttMs = ownRttMs;
    loss = ownLoss;
    const int64_t sum = int64_t{ownRttMs} + extraRttMs;
    // The 64-bit sum can't overflow. It is capped at 65535, yet the total is never below the own
    // round trip: 40 and 30 give 70.
    totalRttMs = std::max(ownRttMs, static_cast<int32_t>(std::min<int64_t>(sum, 0xFFFF)));
    // What arrives is what survives both ways.
    const int lost = (65536 - (256 - ownLoss) * (256 - extraLoss)) >> 8;
    // Half lost on each way, 128 and 128, gives (65536 - 128 * 128) >> 8 = 192, three quarters;
    // the largest result, 255, still fits.
    totalLoss = std::max(ownLoss, static_cast<uint8_t>(lost));
}

void NetSourceReport::SetPictureSize(const TransportVideoInfo& video,
                                     const DecodedVideoInfo& decoded) {
    videoWidth = videoHeight = 0;
    if (!video.active || (!video.cameraOn && bytes[kVideoBytes].kbps == 0)) return;
    // The metadata tells the size of the top layer, which this one is not.
    const bool baseLayer = video.codec == 1 && video.layer == 0;
    videoWidth = baseLayer ? decoded.width : std::max(video.width, decoded.width);
    videoHeight = baseLayer ? decoded.height : std::max(video.height, decoded.height);
}

void NetSourceStatus::Reset(uint32_t now) {
    std::lock_guard lock(m_mutex);
    m_report = {};
    m_lastCounts = {};
    m_lastBytes = {};
    m_windowStart = now;
}

void NetSourceStatus::CountFrame(NetSourceReport::CountKind kind) {
    std::lock_guard lock(m_mutex);
    ++m_report.counts[kind].count;
}

void NetSourceStatus::CountBytes(NetSourceReport::ByteKind kind, uint64_t bytes, uint32_t now) {
    std::lock_guard lock(m_mutex);
    auto& group = m_report.bytes[kind];
    const bool begins =
        kind == NetSourceReport::kMediaBytes && group.kbps == 0 && group.bytes == m_lastBytes[kind];
    if (begins) m_windowStart = now;
    group.bytes += bytes;
}

NetSourceReport NetSourceStatus::Report(uint32_t now) {
    std::lock_guard lock(m_mutex);
    // Media that begins at this moment may have moved the window's start behind "now".
    if (std::abs(ElapsedMs(m_windowStart, now)) < 1000) return m_report;
    // At least 1000 here, so the divisions below never meet zero; the unsigned difference also
    // holds when the tick counter wraps.
    const uint32_t elapsedMs = now - m_windowStart;
    for (size_t i = 0; i < m_lastCounts.size(); ++i) {
        auto& group = m_report.counts[i];
        group.perSecond = (group.count - m_lastCounts[i]) * 1000.0 / elapsedMs;
        m_lastCounts[i] = group.count;
    }
    for (size_t i = 0; i < m_lastBytes.size(); ++i) {
        auto& group = m_report.bytes[i];
        // Bits per millisecond equal kilobits per second: 125000 bytes in 1000 ms give 1000.
        group.kbps = (group.bytes - m_lastBytes[i]) * 8.0 / elapsedMs;
        m_lastBytes[i] = group.bytes;
    }
    m_windowStart = now;
    return m_report;
}

}  // namespace AVE
