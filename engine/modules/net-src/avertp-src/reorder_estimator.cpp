/*
 * Keeps a histogram of how far packets lag behind the newest sender time, and reads from it how
 * long to wait before a gap counts as a loss. Each packet adds weight in proportion to the total,
 * so older weights fade without being touched.
 */
#include "engine/modules/net-src/avertp-src/reorder_estimator.h"

#include <algorithm>
#include <numeric>

#include "engine/framework/log.h"
#include "engine/framework/tick_ms.h"

namespace AVE {
namespace {

constexpr uint32_t kOne = 16384;
constexpr uint32_t kMaxGrowth = 2 * kOne;
constexpr uint32_t kPercentile = 14746;  // 0.9
constexpr uint32_t kFirstTotal = 0x10000000;
constexpr uint32_t kMaxTotal = 0x20000000;
constexpr int kMemoryMs = 5000;

// The longer ago the last packet, the more a new one weighs.
uint32_t TargetGrowth(int elapsedMs) {
    if (elapsedMs < 0) return kOne;
    if (elapsedMs >= kMemoryMs) return kMaxGrowth;
    // After 1000 ms this gives 20480, a growth of 1.25; from 2500 ms on the cap holds.
    return std::min(kOne * kMemoryMs / (kMemoryMs - elapsedMs), kMaxGrowth);
}

}  // namespace

void CReorderEstimator::Reset() {
    *this = {};
    Log("[Info] CReorderEstimator -- reset.\n");
}

void CReorderEstimator::Update(uint32_t timeMs, uint32_t now) {
    if (!m_newestMs) {
        m_buckets = {kFirstTotal};
        m_total = kFirstTotal;
        m_growth = kMaxGrowth;
        m_newestMs = timeMs;
        m_lastUpdate = now;
        return;
    }
    const int lateMs = std::max(0, ElapsedMs(timeMs, *m_newestMs));
    if (lateMs == 0) m_newestMs = timeMs;
    const size_t bucket = std::min<size_t>(lateMs / kBucketMs, m_buckets.size() - 1);

    const uint32_t target = TargetGrowth(ElapsedMs(m_lastUpdate, now));
    const auto total = static_cast<uint32_t>(uint64_t{m_total} * m_growth / kOne);
    // The bucket gets just what the total grows by, so the buckets still add up to m_total.
    m_buckets[bucket] += total - m_total;
    m_total = total;
    m_growth -= (static_cast<int>(m_growth) - static_cast<int>(target)) >> 4;
    if (m_total >= kMaxTotal) Halve();
    m_lastUpdate = now;

    // Packets in time count too, in the first bucket. With 85% there and 10% in the second, the
    // sum passes 90% in the second and the wait is 20 ms.
    const uint64_t enough = uint64_t{m_total} * kPercentile / kOne;
    uint64_t sum = 0;
    m_waitMs = 0;
    for (const uint32_t weight : m_buckets) {
        sum += weight;
        if (sum >= enough) break;
        m_waitMs += kBucketMs;
    }
}

void CReorderEstimator::Halve() {
    m_total /= 2;
    for (uint32_t& weight : m_buckets) weight /= 2;
    // Halving rounds each bucket down; the first takes what was lost, to keep the sum equal to
    // m_total.
    m_buckets[0] += m_total - std::accumulate(m_buckets.begin(), m_buckets.end(), 0U);
}

}  // namespace AVE
