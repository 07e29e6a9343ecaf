// The ways of the top-level interface to the main task thread "mt", where its state lives. Any
// thread may call.
//
// What the application asks for waits its turn there, also inside a callback, and the application
// is called between two jobs. So neither ever meets the other amid a change.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>

class CVUMOTaskBase;

namespace VUMO::TIVORA {

class MainTask {
public:
    using Job = std::function<void()>;

    explicit MainTask(CVUMOTaskBase* task) : m_task(task) {}

    CVUMOTaskBase* GetTask() const { return m_task; }
    void Start();  // if need be
    bool IsCurrent() const;

    // Never inside the call, in the order of the calls.
    void Post(Job job);
    // False, and nothing ran, when the caller's thread may not wait. On "mt" at once.
    bool RunAndWait(Job job);
    // Inside a callback: does at once what callbacks have asked for so far, for calls whose answer
    // depends on it. But nothing that follows what another thread has asked for: that waits.
    void RunAsked();
    // Before all that was posted, in the order of the calls: for what the application hears.
    void PostNotice(Job notice);

    // One sequence for everything that the application gets a number for; from 1.
    uint32_t NextSeq() { return m_nextSeq++; }

private:
    CVUMOTaskBase* const m_task;
    std::atomic<uint32_t> m_nextSeq{1};

    struct Asked {
        Job job;                // empty once it ran ahead
        bool isInside = false;  // a callback
    };
    std::mutex m_mutex;
    std::deque<Asked> m_asked;  // until its turn comes

    // On "mt".
    bool m_isCalling = false;  // the application
    bool m_runsAhead = false;  // in RunAsked()
};

}  // namespace VUMO::TIVORA
