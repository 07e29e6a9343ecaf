/*
 * Lets one thread deliver side data without pause while another sets and clears the receiving
 * function, and counts the calls that got a pointer other than the one set with it.
 */
#include "engine/control/engine_receivers.h"

#include <gtest/gtest.h>

#include <thread>

namespace AVE {
namespace {

// The application takes its function back while a stream delivers.
TEST(EngineReceivers, AFunctionIsOnlyCalledWithItsOwnPointer) {
    // Static, so that the lambda reaches them without a capture.
    static std::atomic<int> calls, foreign;
    static int own;
    calls = foreign = 0;
    const CEngine::MediaSideFunction function = [](void* user, int, const uint8_t*, int) {
        ++calls;
        if (user != &own) ++foreign;
    };
    CEngineReceivers receivers;
    std::atomic<bool> done{false};
    std::jthread source([&] {
        while (!done) receivers.OnMediaSide(0, nullptr, 0);
    });
    // Goes on past 200000 rounds until a call got through; without one, foreign would say nothing.
    for (int i = 0; i < 200000 || calls == 0; ++i) {
        receivers.SetMediaSide(function, &own);
        receivers.SetMediaSide(nullptr, nullptr);
    }
    done = true;
    EXPECT_EQ(foreign, 0);
}

}  // namespace
}  // namespace AVE
