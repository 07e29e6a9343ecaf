/*
 * Turns the arrival of packets into a bandwidth estimate in kbit/s and decides when to report it.
 * Each packet adds its bits to the rate window; those in sending order then drive the over-use
 * detector, whose state decides how the estimate may move. The estimate follows the measured rate
 * in small steps, except for one direct jump per period of over-use when the link suddenly
 * narrows. The order of the steps matters, as each reads the state that the ones before it have
 * just left.
 */
#include "engine/modules/net-src/avertp-src/bitrate_counter.h"

#include <algorithm>
#include <cmath>

#include "engine/framework/tick_ms.h"

namespace AVE {
namespace {

constexpr int kMinElapsedMs = 400;
constexpr int kShort = 50;  // slots
constexpr int kLong = 100;
constexpr int64_t kHalfHourMs = 1800000;

}  // namespace

std::optional<BandwidthEstimate> CBitrateCounter::Update(const Packet& packet, uint8_t loss) {
    // 1 at the start, so that a time of 0 means never.
    m_now += m_lastArrival ? std::max(0, ElapsedMs(*m_lastArrival, packet.now)) : 1;
    m_lastArrival = packet.now;
    // Late packets count for the rate too, so this comes before the check of the sender's clock.
    m_window.Add(packet.payload * 8, m_now);
    if (!FollowClock(packet)) return {};

    std::optional<BandwidthEstimate> report;
    if (m_beforeLast) {
        // Kept before the detector moves on, because UpdateEstimate finds the start of over-use by
        // comparing the two states. The detector gets the two packets before this one, so the
        // third in order is the first to have an effect.
        m_lastUsage = m_detector.State();
        m_detector.Update(ElapsedMs(m_beforeLast->sentMs, m_last->sentMs),
                          ElapsedMs(m_beforeLast->now, m_last->now),
                          m_last->length - m_beforeLast->length, m_now, loss);
        UpdateEstimate(m_now);
        report = Report(m_now, packet.sentMs);
    }
    m_beforeLast = m_last;
    m_last = packet;
    return report;
}

// False: the packet is too old to tell a delay, or the first one.
bool CBitrateCounter::FollowClock(const Packet& packet) {
    constexpr int kMaxBackwardsMs = 500;
    constexpr int kMaxBackwards = 10;
    if (!m_last) {
        m_last = packet;
        return false;
    }
    const int step = ElapsedMs(m_last->sentMs, packet.sentMs);
    // A step back of up to 500 ms is plain reordering and ends the count. Only the 11th packet in
    // a row from further back voids both remembered packets; the one after it starts anew.
    if (step < -kMaxBackwardsMs) {
        if (++m_backwards > kMaxBackwards) {  // another clock
            m_last.reset();
            m_beforeLast.reset();
            m_backwards = 0;
        }
        return false;
    }
    m_backwards = 0;
    return step >= 0;
}

void CBitrateCounter::UpdateEstimate(int64_t now) {
    if (m_window.ElapsedMs() < kMinElapsedMs) {
        // Too short a time for a rate. -1 means unknown: it keeps Report silent, and the next
        // valid rate becomes the estimate as it is.
        m_incoming = m_estimate = -1;
        return;
    }
    m_incoming = m_window.Rate();
    if (m_estimate < 0) m_estimate = m_incoming;
    FollowEstimate(now);
    if (!Overused()) {
        // Without over-use the estimate only rises, by 5% of the gap: from 1000 with 1200 coming
        // in it goes to 1010.
        if (m_incoming > m_estimate) m_estimate += 0.05 * (m_incoming - m_estimate);
        return;
    }
    if (m_lastUsage != COveruseDetector::kOver) {
        m_overuseBegin = now;
        m_dropTaken = false;
    }
    if (TakeSuddenDrop(now)) return;
    const double target = std::max(m_incoming, 0.85 * m_window.Rate(kShort));
    m_estimate += 0.05 * (target - m_estimate);
}

void CBitrateCounter::FollowEstimate(int64_t now) {
    constexpr int kIntervalMs = 100;
    constexpr int kSettleMs = 3000;
    constexpr double kMaxVariance = 40000;
    if (m_average < 0) {
        m_average = m_estimate;
        m_averageBegin = m_averageTime = now;
        // Half an hour back, so that unused entries can't pass for recent changes in
        // TakeSuddenDrop.
        m_changes.fill(now - kHalfHourMs);
        return;
    }
    if (now - m_averageTime < kIntervalMs) return;
    m_averageTime = now;
    const bool settled = now - m_averageBegin >= kSettleMs;
    const double memory = settled ? 0.96 : 0.8;
    const double off = m_estimate - m_average;
    m_variance = std::min(memory * m_variance + (1 - memory) * off * off, kMaxVariance);
    m_deviation = memory * m_deviation + (1 - memory) * std::sqrt(m_variance);
    // Outside over-use the average is set to the estimate, which makes the difference below 0; so
    // changes are recorded during over-use only.
    m_average = Overused() ? memory * m_average + (1 - memory) * m_estimate : m_estimate;
    const double bound = m_deviation > 15 ? 3 * m_deviation : 45;
    if (settled && std::abs(m_estimate - m_average) > bound)
        m_changes = {now, m_changes[0], m_changes[1]};
}

// The link became much narrower at once: the estimate follows in one step.
bool CBitrateCounter::TakeSuddenDrop(int64_t now) {
    const auto within = [](int64_t value, int64_t from, int64_t to) {
        return value >= from && value <= to;
    };
    const double rate = m_window.Rate(kLong);
    // The last entry is the third newest change, so three of them must lie within 799 ms.
    if (m_dropTaken || m_deviation >= 0.03 * m_average || !within(now - m_changes[2], 1, 799) ||
        !within(now - m_overuseBegin, 401, 799) || rate >= 0.64 * m_incoming || m_incoming <= 400)
        return false;
    m_estimate = std::max(m_window.Rate(kShort), 300.0);
    // With 800 coming in, a long rate of 400 gives 44; 650 and 380 give 55; 500 and 310 give 66.
    if (rate < 0.56 * m_incoming && m_incoming > 700)
        m_dropLevel = 44;
    else if ((rate < 0.56 * m_incoming && m_incoming > 500) ||
             (rate < 0.6 * m_incoming && m_incoming > 600) || m_incoming > 750)
        m_dropLevel = 55;
    else
        m_dropLevel = 66;
    m_dropTaken = true;
    return true;
}

std::optional<BandwidthEstimate> CBitrateCounter::Report(int64_t now, uint32_t sentMs) {
    constexpr int kOverusedIntervalMs = 99;
    constexpr int kIntervalMs = 1999;
    // Nothing is reported before the first over-use.
    if (m_estimate <= 0 || (!m_everOverused && !Overused())) return {};
    const int64_t elapsedMs = now - m_reportTime;
    // A strong fall doesn't wait for the interval: after a report of 1000, an estimate of 790 is
    // due at once, since 210 is more than 200.
    const bool due = Overused() ? m_reportedUsage != COveruseDetector::kOver ||
                                      elapsedMs > kOverusedIntervalMs || m_dropLevel != 0 ||
                                      m_reported - m_estimate > std::max(10.0, 0.2 * m_reported)
                                : elapsedMs > kIntervalMs;
    if (!due) return {};
    const BandwidthEstimate report{.usage = m_detector.State(),
                                   .kbps = static_cast<int32_t>(m_estimate),
                                   .packetMs = sentMs,
                                   .dropLevel = m_dropLevel};
    if (Overused()) {
        m_everOverused = true;
        m_dropLevel = 0;
    }
    m_reported = m_estimate;
    m_reportedUsage = m_detector.State();
    m_reportTime = now;
    return report;
}

}  // namespace AVE
