/*
 * Rates the last 3 seconds of play-out, from 500 at best to 100 when they were one long break.
 * Losses, breaks and the current level are recorded as they come, and ComputeScore() first drops
 * what is too old. Breaks decide the score if there are any, else losses, and only without both
 * the buffered amount.
 */
#include "engine/audio/playout_quality.h"

namespace AVE {
namespace {

constexpr int64_t kWindowMs = 3000;
constexpr size_t kMaxLosses = 150;
constexpr size_t kMaxBreaks = 20;

int ScoreOfLosses(float losses) {
    // One loss gives 446 and 14 give 403. From 15 on the next formula begins at 375, and from 30
    // on the score falls from 350 towards 300.
    if (losses < 15) return int(450 - losses / 15 * 50);
    if (losses < 30) return int(400 - losses / 30 * 50);
    return int(30 / losses * 50 + 300);
}

// From a score that holds at 1050 ms down to the lowest.
int Fall(int from, int lowest, float ms) {
    // Callers pass more than 1050 ms. At 2100 ms half of the distance is left: from 280 to 200
    // that gives 240.
    return int(1050 / ms * float(from - lowest) + float(lowest));
}

int ScoreOfBreaks(int breaks, int64_t totalMs, int losses) {
    const float count = float(breaks);
    const float ms = float(totalMs);
    // The cases are tested in order, and later ones rely on earlier ones having returned. One
    // break of 150 ms with 4 losses gives 425; two breaks of 300 ms together give 330.
    if (breaks == 1 && totalMs <= 199 && losses <= 7) return int(450 - float(losses) * 0.125f * 50);
    if (breaks == 1 && totalMs <= 199 && losses <= 14) return int(8 / float(losses) * 30 + 370);
    if (breaks <= 2 && totalMs < 450) return int(350 - double(totalMs) / 450 * 30);
    if (breaks <= 3 && totalMs < 900) return int(320 - double(totalMs) / 900 * 20);
    // Reached when a single open break covers the whole window, as Forget() moves its start to the
    // window's edge.
    if (totalMs == kWindowMs) return 100;
    if (breaks <= 10 && totalMs > 2100) return Fall(int(200 - count / 10 * 50), 115, ms);
    if (breaks <= 5) {
        if (totalMs <= 1050) return int(310 - double(totalMs) / 1050 * 30);
        return Fall(int(280 - count / 5 * 30), 200, ms);
    }
    if (breaks <= 10) {
        const int score = int(5 / count * 50 + 200);
        return totalMs <= 1050 ? score : Fall(score, 200, ms);
    }
    const int score = int(10 / count * 35 + 115);
    return totalMs <= 2100 ? score : Fall(score, 115, ms);
}

}  // namespace

void CPlayoutQuality::Clear() {
    m_losses.clear();
    m_breaks.clear();
    SetLevel(0, PlayoutDecision::InRange);
}

void CPlayoutQuality::SetLevel(int bufferedMs, PlayoutDecision decision) {
    m_bufferedMs = bufferedMs;
    m_decision = decision;
}

void CPlayoutQuality::RecordLoss(int64_t nowMs) {
    if (m_losses.size() == kMaxLosses) m_losses.pop_front();
    m_losses.push_back(nowMs);
}

void CPlayoutQuality::BeginBreak(int64_t startMs, int64_t nowMs) {
    if (!m_breaks.empty()) {
        // The start identifies a break, so the same one reported again changes nothing. A
        // different one closes its predecessor, which keeps the duration it had.
        if (m_breaks.back().startMs == startMs) return;
        m_breaks.back().open = false;
    }
    if (m_breaks.size() == kMaxBreaks) m_breaks.pop_front();
    m_breaks.push_back({startMs, nowMs - startMs, true});
}

void CPlayoutQuality::EndBreak(int64_t startMs, int64_t nowMs) {
    if (nowMs < startMs) return;
    // The break may be gone since it began, after Clear() for instance; it is then entered anew
    // with its full length.
    if (m_breaks.empty()) m_breaks.push_back({startMs, 0, true});
    // Counts from the stored start, which Forget() may have moved, and not from `startMs`.
    m_breaks.back().durationMs = nowMs - m_breaks.back().startMs;
    m_breaks.back().open = false;
}

void CPlayoutQuality::Forget(int64_t beforeMs) {
    while (!m_losses.empty() && m_losses.front() < beforeMs) m_losses.pop_front();
    while (!m_breaks.empty() && m_breaks.front().startMs < beforeMs) {
        Break& oldest = m_breaks.front();
        // An old break goes as a whole if newer ones follow. The last one stays while it is open
        // or reaches into the window, and is cut to the part inside: at 10000 ms, one open since
        // 6500 starts at 7000.
        if (m_breaks.size() > 1 || (!oldest.open && oldest.EndMs() < beforeMs)) {
            m_breaks.pop_front();
            continue;
        }
        oldest.durationMs = oldest.EndMs() - beforeMs;
        oldest.startMs = beforeMs;
    }
}

int CPlayoutQuality::ScoreWithoutLoss() const {
    const int base = m_decision == PlayoutDecision::InRange      ? 500
                     : m_decision == PlayoutDecision::FarTooFull ? 480
                                                                 : 490;
    if (m_bufferedMs <= 100) return base;
    // Above 100 ms the part over 450 shrinks as the buffer grows: 200 ms in range give 475.
    return int(100 / float(m_bufferedMs) * float(base - 450) + 450);
}

int CPlayoutQuality::ComputeScore(int64_t nowMs) {
    Forget(nowMs - kWindowMs);
    const int losses = int(m_losses.size());
    if (m_breaks.empty()) return losses ? ScoreOfLosses(float(losses)) : ScoreWithoutLoss();
    int64_t totalMs = 0;
    // The length of an open break is not final, so it is counted up to now.
    for (const Break& b : m_breaks) totalMs += b.open ? nowMs - b.startMs : b.durationMs;
    return ScoreOfBreaks(int(m_breaks.size()), totalMs, losses);
}

}  // namespace AVE
