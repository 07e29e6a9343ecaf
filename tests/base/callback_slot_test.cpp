#include "base/callback_slot.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace VUMO::BASE {
namespace {

struct Callback {
    std::atomic<int> calls{0};
};

TEST(CallbackSlot, KeepsTheNewestRegistration) {
    CallbackSlot<Callback> slot;
    Callback first, second;
    const auto called = [&] {
        Callback* who = nullptr;
        slot.Run([&](Callback& callback) { who = &callback; });
        return who;
    };
    slot.Set(&first, 7);
    slot.Set(&second, 5);
    EXPECT_EQ(called(), &first) << "overtaken";
    slot.Set(&second, 7);
    EXPECT_EQ(called(), &second);
    slot.Set(nullptr, 8);
    EXPECT_EQ(called(), nullptr);
    slot.Reset();
    slot.Set(&first, 1);
    EXPECT_EQ(called(), &first) << "numbers begin anew";
}

// The former callback may be destroyed as soon as its successor is registered.
TEST(CallbackSlot, WaitsForCallsOfTheFormerCallback) {
    CallbackSlot<Callback> slot;
    Callback callback;
    std::atomic<bool> isInside{false}, mayReturn{false}, hasReturned{false};
    slot.Set(&callback, 1);
    std::thread media([&] {
        slot.Run([&](Callback&) {
            isInside = true;
            while (!mayReturn) std::this_thread::yield();
            slot.Set(nullptr, 2);
            slot.WaitForFormer();  // from inside: returns
            hasReturned = true;
        });
    });
    while (!isInside) std::this_thread::yield();
    std::thread later([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        mayReturn = true;
    });
    slot.Set(nullptr, 1);
    slot.WaitForFormer();
    EXPECT_TRUE(hasReturned);
    media.join();
    later.join();
}

}  // namespace
}  // namespace VUMO::BASE
