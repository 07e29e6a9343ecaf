/*
 * Runs timers on a task thread and compares the ids that fired with what each schedule allows. The
 * fixture makes, uses and destroys its Owner inside m_thread.Run, so timers are set on the thread
 * that fires them. Fired copies the list through Run too, which keeps the test thread off the
 * vector while shots append to it.
 */
#include "base/timer.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <vector>

#include "base/log_capture.h"
#include "base/system.h"
#include "base/task_thread.h"

namespace {

struct Owner : CVUMOTimer {
    using CVUMOTimer::CVUMOTimer;
    void OnTimer(unsigned id) override {
        fired.push_back(id);
        if (then) then(id);
    }
    std::vector<unsigned> fired;
    std::function<void(unsigned)> then;
};

}  // namespace

class Timer : public testing::Test {
protected:
    void SetUp() override {
        InnerLog::Install();
        m_thread.Run([this] { m_owner = std::make_unique<Owner>(); });
    }
    void TearDown() override {
        m_thread.Run([this] { m_owner.reset(); });
    }
    // What fired once it was count shots, and settleMs later.
    std::vector<unsigned> Fired(size_t count, int settleMs) {
        std::vector<unsigned> fired;
        const auto look = [&] { m_thread.Run([&] { fired = m_owner->fired; }); };
        // There is no time limit, so count must be a number of shots that surely comes; with 0 the
        // loop is skipped.
        for (look(); fired.size() < count; look()) vumo_sleep_ms(1);
        vumo_sleep_ms(settleMs);
        look();
        return fired;
    }

    CTaskThread m_thread;
    std::unique_ptr<Owner> m_owner;
};

TEST_F(Timer, SettingAgainReplacesTheOldSchedule) {
    m_thread.Run([this] {
        m_owner->SetTimer(40, 7, false);
        // A surviving 40 ms repeat would add a second 7 within the 60 ms of settling.
        m_owner->SetTimer(10, 7, true);
    });
    EXPECT_EQ(Fired(1, 60), std::vector{7u});
}

TEST_F(Timer, NewTimerSurvivesAnOldShotThatIsOnItsWay) {
    m_thread.Run([this] {
        m_owner->SetTimer(1, 7, true);
        // The next pass runs this job first and then the shot, which is due already.
        vumotask_push_current({nullptr, [this] {
                                   m_owner->SetTimer(200, 7, true);
                                   return 0u;
                               }});
        // Holds the thread past the 1 ms deadline, so the shot is due before the job sets the 200
        // ms timer.
        vumo_sleep_ms(5);
    });
    EXPECT_EQ(Fired(0, 10).size(), 0u);
    EXPECT_EQ(InnerLog::Count("Timer not Exist [7]"), 1);
    EXPECT_EQ(Fired(1, 0), std::vector{7u});
}

TEST_F(Timer, KilledTimersAreSilent) {
    m_thread.Run([this] {
        // OnTimer records the shot before it calls this, so the second shot kills its own timer
        // from within.
        m_owner->then = [this](unsigned id) {
            if (m_owner->fired.size() == 2) m_owner->KillTimer(id);
        };
        m_owner->SetTimer(1, 1, false);
    });
    EXPECT_EQ(Fired(2, 20), (std::vector{1u, 1u}));
    m_thread.Run([this] {
        m_owner->SetTimer(10, 2, true);
        m_owner->SetTimer(10, 3, false);
        m_owner->KillTimer(99);
        m_owner->KillTimer(CVUMOTimer::kAllTimers);
    });
    EXPECT_EQ(Fired(2, 30).size(), 2u);
}

TEST_F(Timer, ShotForADeadOwnerDoesNothing) {
    m_thread.Run([this] {
        auto dying = std::make_shared<Owner>();
        dying->SetTimer(1, 8, true);
        // The job takes the last reference, so the owner dies on the task thread with its shot
        // still due.
        vumotask_push_current({nullptr, [dying = std::move(dying)]() mutable {
                                   dying.reset();
                                   return 0u;
                               }});
        vumo_sleep_ms(5);
    });
    Fired(0, 10);
    EXPECT_EQ(InnerLog::Count("Timer not Exist [8]"), 1);
}

TEST_F(Timer, RefusesOtherThreads) {
    Owner unbound;
    unbound.SetTimer(1, 1, true);
    EXPECT_EQ(InnerLog::Count("SetTimer Fail, Task = NULL"), 1);
    // Bound to the task of m_thread but called from the test thread, so no shot may come.
    Owner bound(false, m_thread.Get());
    bound.SetTimer(1, 1, true);
    vumo_sleep_ms(20);
    EXPECT_TRUE(bound.fired.empty());
}
