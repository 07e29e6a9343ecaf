// What waits for "mt" about the engine's channels, in order. A stream can cause some notices as
// often as it likes: of those only the newest waits.
#pragma once

#include <deque>
#include <mutex>
#include <string>

#include "av/settings/task_runner.h"

namespace VUMO::AV {

class NoticeQueue {
public:
    struct Kind {
        const char* name = nullptr;  // null: none, each counts
        int channel = 0;
        std::string subject;  // two streams on one channel, or two plays, are different kinds
        bool operator==(const Kind&) const = default;
    };

    // Any thread. Never waits.
    void Post(int channel, Job notice) { Add({.channel = channel}, std::move(notice)); }
    // Takes the place of one of the same kind that still waits, unless something else that counts
    // was told of the channel since.
    void PostNewest(Kind kind, Job notice) { Add(std::move(kind), std::move(notice)); }

    // On "mt": what is queued now, without waiting for its turn.
    void DeliverAll();

private:
    struct Notice {
        Kind kind;
        Job job;
    };
    void Add(Kind kind, Job job);
    // With the lock held.
    Notice* FindWaiting(const Kind& kind);
    void DeliverNext();

    std::mutex m_mutex;
    std::deque<Notice> m_notices;
};

}  // namespace VUMO::AV
