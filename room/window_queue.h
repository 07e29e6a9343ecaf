// Holds what the service wants spread over time windows of its own clock, so that the clients of a
// room don't all ask at once. While the room is not logged in nothing leaves.
#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <functional>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/timer.h"
#include "room/room_feature.h"

namespace VUMO::ROOM {

// A moment in the windows of the service's clock.
struct SendWindow {
    int64_t serverMs = 0;
    uint32_t lengthMs = 0;  // 0: there are no windows

    uint32_t Index() const { return uint32_t(serverMs / lengthMs); }
    // Until the next window begins.
    uint32_t RestMs() const {
        const int64_t phase = serverMs % lengthMs;
        return uint32_t(lengthMs - (phase < 0 ? phase + lengthMs : phase));
    }
};

// From 1 to the limit.
uint32_t RandomDelay(uint32_t limit);

template <typename Item>
class WindowQueue final : public CVUMOTimer {
public:
    struct Rules {
        const char* timerText;  // in the log, when a batch leaves
        const char* armedText;  // with the window, the delay and the rest of the window
        size_t batch;           // items that leave together
        // When the next batch leaves, from now.
        std::function<uint32_t(const SendWindow&)> delayMs;
        std::function<void(std::vector<Item>)> send;
    };
    WindowQueue(const RoomContext& room, Rules rules) : m_room(room), m_rules(std::move(rules)) {}

    void SetWindow(uint32_t lengthMs) { m_lengthMs = std::min(lengthMs, kMaxWindowMs); }
    SendWindow Now() const {
        return {int64_t(m_room.nowMs()) + m_room.info.session.serverClockOffsetMs, m_lengthMs};
    }
    bool IsEmpty() const { return m_items.empty(); }

    // False: the queue is full.
    bool Add(Item item) {
        if (m_items.size() >= kMaxItems) return false;
        m_items.push_back(std::move(item));
        if (m_items.size() == 1) Arm();
        return true;
    }
    // Goes on after the room was away.
    void Resume() {
        if (!m_items.empty()) Arm();
    }
    void Clear() {
        KillTimer(kAllTimers);
        m_items.clear();
    }

    void OnTimer(unsigned /*id*/) override {
        TV_LOG(ESYSLOG_NOTICE, "%s", m_rules.timerText);
        if (m_items.empty() || !m_room.IsLoggedIn()) return;
        const auto end = m_items.begin() + long(std::min(m_rules.batch, m_items.size()));
        std::vector<Item> batch(std::make_move_iterator(m_items.begin()),
                                std::make_move_iterator(end));
        m_items.erase(m_items.begin(), end);
        m_rules.send(std::move(batch));
        if (!m_items.empty()) Arm();
    }

private:
    static constexpr char kTag[] = "RoomShow";
    static constexpr size_t kMaxItems = 1000;
    static constexpr uint32_t kMaxWindowMs = 3600 * 1000;  // whatever the service asks for
    // Between batches when there are no windows any more: a path takes 30 requests a minute.
    static constexpr uint32_t kNoWindowMs = 2000;

    void Arm() {
        const SendWindow now = Now();
        const uint32_t delayMs = now.lengthMs ? m_rules.delayMs(now) : kNoWindowMs;
        TV_LOG(ESYSLOG_NOTICE, m_rules.armedText, now.lengthMs, delayMs,
               now.lengthMs ? now.RestMs() : 0);
        SetTimer(delayMs, 1, true);
    }

    const RoomContext& m_room;
    const Rules m_rules;
    uint32_t m_lengthMs = 0;
    std::deque<Item> m_items;
};

}  // namespace VUMO::ROOM
