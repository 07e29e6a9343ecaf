#include "base/thread.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <thread>

#include "base/system.h"
#include "base/thread_slots.h"

namespace {

std::atomic<int> g_quits{0};
std::atomic<bool> g_running{false};

int WaitForFlag(void* flag) {
    while (!*static_cast<std::atomic<bool>*>(flag)) {
        vumo_sleep_ms(1);
        g_running = true;  // only now: the thread sanitizer may lose a signal to a new thread
    }
    return 0;
}

}  // namespace

TEST(Thread, TerminateWaitsForTheBody) {
    std::atomic<int> steps{0};
    vumothread* thread = vumothread_create(
        [](void* steps) {
            while (!vumothread_exit_requested()) vumo_sleep_ms(1);
            vumo_sleep_ms(5);
            *static_cast<std::atomic<int>*>(steps) = 1;
            return 0;
        },
        &steps, 1);
    ASSERT_TRUE(thread);
    EXPECT_EQ(vumothread_is_ended(thread), 0);
    EXPECT_EQ(vumothread_terminate(thread, -1), 0);
    EXPECT_EQ(steps, 1);
}

TEST(Thread, GivingUpOnAThreadLeavesItItsRecord) {
    static std::atomic<bool> go{false};  // outlives the thread, which nobody joins
    go = false;
    vumothread* thread = vumothread_create(WaitForFlag, &go, 0);
    EXPECT_EQ(vumothread_terminate(thread, 1), 0);
    go = true;  // it ends now, on a record that its creator has given up
    vumo_sleep_ms(20);
}

TEST(Thread, TerminateWithoutTimeSignals) {
    g_quits = 0;
    signal(SIGQUIT, [](int) { ++g_quits; });
    static std::atomic<bool> go{false};  // outlives the thread, which nobody joins
    go = false;
    g_running = false;
    vumothread* thread = vumothread_create(WaitForFlag, &go, 2);
    while (!g_running) vumo_sleep_ms(1);
    EXPECT_EQ(vumothread_terminate(thread, 0), 0);
    for (int i = 0; i < 10000 && !g_quits; ++i) vumo_sleep_ms(1);
    EXPECT_EQ(g_quits, 1);
    go = true;
    vumo_sleep_ms(20);
    signal(SIGQUIT, SIG_DFL);
}

TEST(Thread, NullIsRefused) {
    EXPECT_EQ(vumothread_create(nullptr, nullptr, 1), nullptr);
    EXPECT_EQ(vumothread_terminate(nullptr, 0), EINVAL);
    EXPECT_EQ(vumothread_join(nullptr), EINVAL);
    EXPECT_EQ(vumothread_exit_requested(), EINVAL);
}

TEST(ThreadSlots, BelongToOneThreadAndAreBounded) {
    std::thread([] {
        int values[2];
        EXPECT_EQ(vumotls_set_user(0x80000000, values), ERANGE);
        // Descending keys, so that each one goes in before the others.
        for (uint32_t key = 0x7FFFFFFF; key > 0x7FFFFFFF - 1023; --key) {
            ASSERT_EQ(vumotls_set_user(key, &values[key % 2]), 0);
        }
        ASSERT_EQ(vumotls_set(5, values), 0);
        EXPECT_EQ(vumotls_set(6, values), ENOMEM);
        EXPECT_EQ(vumotls_set(5, &values[1]), 0);
        EXPECT_EQ(vumotls_get(5), &values[1]);
        EXPECT_EQ(vumotls_get(0x7FFFFFFF), &values[1]);
        EXPECT_EQ(vumotls_get(0x7FFFFFFE), &values[0]);
        std::thread([] { EXPECT_EQ(vumotls_get(5), nullptr); }).join();
    }).join();
}
