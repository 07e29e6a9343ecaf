#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <thread>

#include "base/event.h"
#include "base/lock.h"
#include "tivora/lock_rw.h"

TEST(Event, WaitUnsetsOnlyAutoResetEvents) {
    for (const int manual : {0, 1}) {
        vumoevent* event = vumoevent_create(manual, 0);
        EXPECT_EQ(vumoevent_timedwait(event, 0), ETIMEDOUT);
        vumoevent_set(event);
        EXPECT_EQ(vumoevent_timedwait(event, 0), 0);
        EXPECT_EQ(vumoevent_is_set(event), manual);
        vumoevent_reset(event);
        EXPECT_EQ(vumoevent_is_set(event), 0);
        vumoevent_destroy(event);
    }
}

TEST(Event, SetWakesTheWaiter) {
    for (int i = 0; i < 200; ++i) {
        CVUMOEvent event;
        std::jthread setter([&event] { event.Set(); });
        EXPECT_EQ(event.Wait(-1), 0);
        setter.join();
    }
}

TEST(Locks, NullIsRefused) {
    errno = 0;
    EXPECT_EQ(vumoevent_timedwait(nullptr, 0), EINVAL);
    EXPECT_EQ(errno, EINVAL);
    EXPECT_EQ(vumomutex_lock(nullptr), EINVAL);
    EXPECT_EQ(vumorwlock_wrlock(nullptr), EINVAL);
    EXPECT_EQ(vumomutex_init(nullptr), nullptr);
}

TEST(LockRW, HolderReentersAndOthersWaitForItsLastUnlock) {
    CVUMOLockRW lock;
    std::atomic<bool> entered{false};
    lock.Lock();
    lock.Lock();
    std::jthread other([&] {
        lock.Unlock();  // holds nothing: changes nothing
        lock.Lock();
        entered = true;
        lock.Unlock();
    });
    lock.Unlock();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_FALSE(entered);
    lock.Unlock();
    other.join();
    EXPECT_TRUE(entered);
}
