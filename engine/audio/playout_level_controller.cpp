/*
 * Decides whether play-out has to hurry or slow down, from a smoothed level, which shows the
 * trend, and the current one, which has to agree. SetTarget() sets the limits that the next
 * Decide() uses.
 */
#include "engine/audio/playout_level_controller.h"

#include <algorithm>

namespace AVE {
namespace {

constexpr int kScale = 256;
constexpr int kLongTarget = 150 * kScale;

}  // namespace

void CPlayoutLevelController::Restart(bool ultraLowLatency) {
    m_ultraLowLatency = ultraLowLatency;
    m_smoothed = 20 * kScale;
    m_last = PlayoutDecision::InRange;
    m_hold = false;
}

void CPlayoutLevelController::SetTarget(int ms) {
    m_target = ms * kScale;
    m_upper = (ms + (m_ultraLowLatency ? 20 : 40)) * kScale;
    // The lower limit is 75 percent of a long target, else about 85 percent but at least 20 ms.
    m_lower = ms >= 150 ? ms * 192 : std::max(ms * 217, 20 * kScale);
}

PlayoutDecision CPlayoutLevelController::Decide(int levelMs) {
    constexpr int kKeep = 254;  // of 256
    const int level = levelMs * kScale;
    // The new level weighs 2/256; times the scale of 256 that leaves 2 * levelMs. A jump from 100
    // to 228 ms moves the smoothed level by 1 ms.
    m_smoothed = (m_smoothed * kKeep >> 8) + (256 - kKeep) * levelMs;

    if (m_smoothed > 2 * m_upper && m_smoothed > 500 * kScale && level > 2 * m_target) {
        m_hold = false;
        m_last = PlayoutDecision::FarTooFull;
    } else if (m_smoothed > m_upper && level > m_target) {
        m_hold = false;
        m_last = PlayoutDecision::TooFull;
    } else {
        m_last = DecideNearTarget(level, levelMs);
    }
    return m_last;
}

PlayoutDecision CPlayoutLevelController::DecideNearTarget(int level, int levelMs) {
    const bool hadHold = m_hold;
    m_hold = false;
    if (m_target >= kLongTarget && level > m_target) {
        // The smoothed level has not followed a burst yet.
        if (level > 2 * m_smoothed) {
            m_hold = true;
            return PlayoutDecision::FarTooFull;
        }
        // Once begun, the fastest speed is kept until the level is down to the smoothed one, not
        // just to twice that.
        if (hadHold && level > m_smoothed) {
            m_hold = true;
            return m_last;
        }
    }
    const bool low = m_smoothed < m_lower && level < m_target;
    // With less than 40 ms left, or 10 in the low latency mode, play-out slows down whatever the
    // target is.
    return low || levelMs < (m_ultraLowLatency ? 10 : 40) ? PlayoutDecision::TooEmpty
                                                          : PlayoutDecision::InRange;
}

}  // namespace AVE
