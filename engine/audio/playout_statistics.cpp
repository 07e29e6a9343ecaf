/*
 * Counts play-out events under one mutex and turns them into rates on demand. m_now holds the
 * running totals; Get compares them with m_snapshot, the totals at the last renewal, and then
 * makes the current ones the new snapshot. Losses, breaks and levels go on to m_quality, guarded
 * here by the same lock.
 */
#include "engine/audio/playout_statistics.h"

#include <algorithm>

namespace AVE {

void CPlayoutCounters::Restart(int64_t nowMs) {
    std::lock_guard lock(m_mutex);
    m_now = m_snapshot = {};
    m_snapshotMs = nowMs;
}

void CPlayoutCounters::ClearQuality() {
    std::lock_guard lock(m_mutex);
    m_quality.Clear();
}

void CPlayoutCounters::CountTargetLevel(int ms) {
    std::lock_guard lock(m_mutex);
    m_now.targetLevelMs = ms;
    // Up to 999 ms a bin spans 100 ms, from there on 500 ms: 250 goes to bin 2, 1000 to bin 10,
    // 5500 and more to bin 19. `ms` must not be negative.
    ++m_now.targetHistogram[ms < 1000 ? ms / 100 : std::min(ms / 500 + 8, 19)];
}

void CPlayoutCounters::CountTick(int bufferedMs, PlayoutDecision decision) {
    std::lock_guard lock(m_mutex);
    ++m_now.playingTicks;
    m_quality.SetLevel(bufferedMs, decision);
}

void CPlayoutCounters::CountBlock(int64_t nowMs) {
    std::lock_guard lock(m_mutex);
    // The rate counts from the first block on.
    if (m_now.outputRate <= 0 && m_now.outputBlocks == m_snapshot.outputBlocks)
        m_snapshotMs = nowMs;
    ++m_now.outputBlocks;
}

bool CPlayoutCounters::CountDecodedFrame() {
    std::lock_guard lock(m_mutex);
    return m_now.decodedFrames++ == 0;
}

void CPlayoutCounters::RecordLoss(int64_t nowMs) {
    std::lock_guard lock(m_mutex);
    m_quality.RecordLoss(nowMs);
}

void CPlayoutCounters::BeginBreak(int64_t startMs, int64_t nowMs) {
    std::lock_guard lock(m_mutex);
    ++m_now.breakCount;
    m_quality.BeginBreak(startMs, nowMs);
}

void CPlayoutCounters::EndBreak(int64_t startMs, int64_t nowMs) {
    std::lock_guard lock(m_mutex);
    m_quality.EndBreak(startMs, nowMs);
}

PlayoutStatistics CPlayoutCounters::Get(int64_t nowMs, bool running) {
    std::lock_guard lock(m_mutex);
    m_now.qualityScore = running ? m_quality.ComputeScore(nowMs) : -1;
    const int64_t elapsedMs = nowMs - m_snapshotMs;
    // Within a second the rates and the jitter score stay as last renewed, while counters and
    // quality are current. This also keeps a zero or negative time out of the division.
    if (elapsedMs < 1000) return m_now;
    const auto rate = [&](int now, int before) {
        return std::max(0.0, (now - before) * 1000.0 / double(elapsedMs));
    };
    m_now.outputRate = rate(m_now.outputBlocks, m_snapshot.outputBlocks);
    m_now.decodedRate = rate(m_now.decodedFrames, m_snapshot.decodedFrames);
    // Compares with the old snapshot, so it has to come before the copy.
    m_now.jitterScore = JitterScore();
    m_snapshot = m_now;
    m_snapshotMs = nowMs;
    return m_now;
}

int CPlayoutCounters::JitterScore() const {
    struct {
        int end;
        double weight;
    } constexpr kGroups[] = {{5, 10}, {10, 5}, {12, -5}, {20, -10}};
    std::array<int, 4> counts{};
    int total = 0;
    for (int bin = 0, group = 0; bin < 20; ++bin) {
        if (bin == kGroups[group].end) ++group;
        const int packets = m_now.targetHistogram[bin] - m_snapshot.targetHistogram[bin];
        counts[group] += packets;
        total += packets;
    }
    if (total == 0) return 10;
    int score = 0;
    for (size_t group = 0; group < counts.size(); ++group)
        score = int(score + double(counts[group]) / total * kGroups[group].weight);
    return score;
}

}  // namespace AVE
