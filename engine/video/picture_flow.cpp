/*
 * Counts released pictures, stalls and freezes from the times given to it, in units of 100 ns.
 * Restart forgets the times but keeps the counts.
 */
#include "engine/video/picture_flow.h"

#include <utility>

namespace AVE {
namespace {

constexpr int64_t kSecond = 10000000;
constexpr int64_t kStall = 6000000;

}  // namespace

void CPictureFlow::Clear() {
    m_released = m_stalls = m_freezes = 0;
    Restart();
}

void CPictureFlow::Restart() {
    m_lastRelease.reset();
    m_lastFreeze.reset();
    m_isMissing = false;
}

void CPictureFlow::OnReleased(int64_t now) {
    if (m_lastRelease && now - *m_lastRelease > kStall) ++m_stalls;
    ++m_released;
    m_lastRelease = now;
    m_isMissing = false;
}

void CPictureFlow::OnMissing(int64_t now) {
    // Only the first miss after a release can count, even if the one-second limit below then
    // rejects it.
    if (!m_lastRelease || std::exchange(m_isMissing, true)) return;
    if (m_lastFreeze && now - *m_lastFreeze < kSecond) return;
    m_lastFreeze = now;
    ++m_freezes;
}

}  // namespace AVE
