#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include "base/queue_runner.h"
#include "base/task_io.h"

// A running CVUMOTaskIO on which a test does its work.
class CTaskThread {
public:
    explicit CTaskThread(unsigned idleSleepMs = 1)
        : m_task(MakeRef<CVUMOTaskIO>("test", idleSleepMs, 1)) {
        m_task->Start();
    }
    ~CTaskThread() { m_task->Stop(); }

    // Runs job on the thread and returns when it is done.
    void Run(std::function<void()> job) {
        auto done = std::make_shared<CVUMOEvent>();
        VUMO::BASE::CVumoQueueRunner::PostDelayedTask(&m_runner, std::move(job), Get(), 0, done);
        ASSERT_EQ(done->Wait(60000), 0);
    }
    CVUMOTaskIO* Get() const { return m_task.get(); }

private:
    CRefPtr<CVUMOTaskIO> m_task;
    VUMO::BASE::CVumoQueueRunner m_runner;
};
