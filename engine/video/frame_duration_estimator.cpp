/*
 * Smooths the steps between frame times into a duration, which falls back to 0 when a time goes
 * back or leaps by more than 500 ms.
 */
#include "engine/video/frame_duration_estimator.h"

#include <utility>

#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

constexpr int64_t kJump = 500 * kMs;
constexpr int kLogEvery = 250;

}  // namespace

void CFrameDurationEstimator::Update(int64_t time) {
    const bool goesOn = GoesOn(time);
    // GoesOn has to run before this, since it compares with the time that is replaced here.
    const int64_t step = time - std::exchange(m_lastTime, time);
    m_isFirst = false;
    // A step of 600000 moves a duration of 400000 to 398000 + 3000 = 401000. While the duration is
    // below 1, the step is taken whole.
    if (!goesOn)
        m_duration = 0;
    else
        m_duration = m_duration < 1 ? double(step) : 0.995 * m_duration + 0.005 * double(step);
    if (++m_updates < kLogEvery) return;
    m_updates = 0;
    m_hasWarned = false;
    Log("[DEBUG] vdj-frame-duration: [%.2f]\n", m_duration / kMs);
}

// A sender of disorder has one line for many frames.
bool CFrameDurationEstimator::GoesOn(int64_t time) {
    if (m_isFirst) return false;
    const bool goesBack = time < m_lastTime;
    if (!goesBack && time - m_lastTime <= kJump) return true;
    if (std::exchange(m_hasWarned, true)) return false;
    if (goesBack)
        Log("[WARNING] vdj: ts going backward !!!!!!!!!!!!! [%d,%d] [%d]\n", int(time / kMs),
            int(m_lastTime / kMs), int((m_lastTime - time) / kMs));
    else
        Log("[WARNING] vdj: ts jump\n");
    return false;
}

}  // namespace AVE
