/*
 * Keeps a run of lost and a run of good frames, each ending the other; OnLoss and OnWaiting open a
 * break through CheckBegin, OnFrame and End close it.
 */
#include "engine/audio/audio_break_detector.h"

#include <utility>

namespace AVE {

void CAudioBreakDetector::SetFrameMs(int frameMs) {
    m_lossesToBegin = 3;
    m_framesToEnd = frameMs >= 40 ? 2 : 4;
}

void CAudioBreakDetector::ForgetRun() {
    m_lost = m_good = 0;
}

bool CAudioBreakDetector::CheckBegin(int64_t nowMs) {
    if (m_inBreak || m_lost < m_lossesToBegin || nowMs - m_beginMs <= m_thresholdMs) return false;
    m_inBreak = true;
    return true;
}

bool CAudioBreakDetector::OnLoss(int64_t nowMs) {
    // Losses within an open break keep its begin, even after a good frame has reset m_lost.
    if (m_lost == 0 && !m_inBreak) m_beginMs = nowMs;
    ++m_lost;
    m_good = 0;
    return CheckBegin(nowMs);
}

bool CAudioBreakDetector::OnWaiting(int64_t nowMs) {
    return CheckBegin(nowMs);
}

bool CAudioBreakDetector::OnFrame() {
    m_lost = 0;
    ++m_good;
    return m_good >= m_framesToEnd && End();
}

bool CAudioBreakDetector::End() {
    return std::exchange(m_inBreak, false);
}

}  // namespace AVE
