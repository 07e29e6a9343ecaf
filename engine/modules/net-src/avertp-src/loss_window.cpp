/*
 * Keeps a window with one slot per packet number, marked lost until that packet comes. Record
 * fills the slots and estimates the jitter; Age moves time on when another flow's packet arrives.
 * Both lead to Settle, which counts the slots that are older than the jitter allows for.
 * CLossWindowSet records a packet in one window, ages the other two and works out a common share.
 */
#include "engine/modules/net-src/avertp-src/loss_window.h"

#include <algorithm>

#include "engine/framework/tick_ms.h"
#include "engine/modules/net-src/avertp-src/packet.h"

namespace AVE {
namespace {

constexpr int kSlots = 256;
constexpr int kKeepMs = 1000;
constexpr int kMaxLate = 5;

uint8_t Fraction(int lost, int all) {
    // If all are lost the result would be 256, too much for a byte, hence the cap; 1 of 4 gives
    // 64. "all" must not be 0.
    return static_cast<uint8_t>(std::min(lost * 256 / all, 255));
}

}  // namespace

void CLossWindow::Reset() {
    *this = CLossWindow(m_maxJitterMs);
}

void CLossWindow::DropFirst() {
    if (m_settled > 0) {
        --m_settled;
        m_settledLost -= m_slots.front().lost;
    }
    m_slots.pop_front();
    ++m_first;
}

void CLossWindow::Record(uint16_t number, uint32_t timeMs, uint32_t now) {
    if (m_fresh) {
        Reset();
        m_fresh = false;
        m_slots.push_back({timeMs, false});
        m_first = number;
        m_newestMs = timeMs;
        m_lastArrival = now;
        return;
    }
    const int gapMs = std::max(0, ElapsedMs(m_lastArrival, now));
    const int lateMs = std::max(0, ElapsedMs(timeMs, m_newestMs));
    // Jitter jumps to the lateness just seen if that is greater, and otherwise fades: 100 ms
    // become 90 after a gap of 500 ms.
    m_jitterMs = std::clamp(std::max<float>(lateMs, (1 - gapMs * 0.0002F) * m_jitterMs), 0.F,
                            static_cast<float>(m_maxJitterMs));
    m_lastArrival = now;
    const bool newer = ElapsedMs(m_newestMs, timeMs) > 0;
    if (newer) m_newestMs = timeMs;

    int index = NumberStep(m_first, number);
    if (index < 0) {
        // The sender may have begun to count anew.
        m_late = newer ? m_late + 1 : 0;
        if (m_late >= kMaxLate) m_fresh = true;
        return;
    }
    m_late = 0;
    if (index < static_cast<int>(m_slots.size())) {
        // A packet that comes after its slot was settled takes its loss back.
        if (index < m_settled) m_settledLost -= m_slots[index].lost;
        m_slots[index] = {timeMs, false};
    } else {
        const uint32_t oldestMs = m_newestMs - kKeepMs - static_cast<int>(m_jitterMs);
        while (!m_slots.empty() &&
               (ElapsedMs(m_slots.front().timeMs, oldestMs) > 0 || index >= kSlots)) {
            DropFirst();
            --index;
        }
        // The window is empty by now, so the jump is too wide to count as loss, and the next
        // packet starts over.
        if (index >= kSlots) {
            m_fresh = true;
            m_loss = 0;
            return;
        }
        // Skipped numbers have no time of their own and take this packet's, so they settle no
        // sooner than it does.
        m_slots.resize(index, {timeMs, true});
        m_slots.push_back({timeMs, false});
    }
    Settle(m_slots.back().timeMs - static_cast<int>(m_jitterMs));
}

void CLossWindow::Age(uint32_t timeMs) {
    if (m_fresh) {
        // The old slots stay until Record resets them; their counts must not enter the common
        // share meanwhile.
        m_settled = m_settledLost = m_loss = 0;
        return;
    }
    if (ElapsedMs(m_newestMs, timeMs) > 0) m_newestMs = timeMs;
    const uint32_t settledMs = m_newestMs - static_cast<int>(m_jitterMs);
    while (!m_slots.empty() && ElapsedMs(m_slots.front().timeMs, settledMs - kKeepMs) > 0)
        DropFirst();
    Settle(settledMs);
}

// From where it stood last, which is mostly a step or two away.
void CLossWindow::Settle(uint32_t untilMs) {
    const auto isNewer = [&](int slot) { return ElapsedMs(untilMs, m_slots[slot].timeMs) > 0; };
    while (m_settled > 0 && isNewer(m_settled - 1)) m_settledLost -= m_slots[--m_settled].lost;
    while (m_settled < static_cast<int>(m_slots.size()) && !isNewer(m_settled))
        m_settledLost += m_slots[m_settled++].lost;
    if (m_settled > 0) m_loss = Fraction(m_settledLost, m_settled);
}

void CLossWindowSet::Reset() {
    *this = {};
}

void CLossWindowSet::Record(Kind kind, uint16_t number, uint32_t timeMs, uint32_t now) {
    int settled = 0;
    int lost = 0;
    for (int i = 0; i < 3; ++i) {
        if (i == kind)
            m_windows[i].Record(number, timeMs, now);
        else
            m_windows[i].Age(timeMs);
        settled += m_windows[i].Settled();
        lost += m_windows[i].SettledLost();
    }
    // Summed before dividing, so a flow weighs by its packets: 1 lost of 10 and none of 90 give 2.
    if (settled > 0) m_loss = Fraction(lost, settled);
}

}  // namespace AVE
