// The library while the process ends.

#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <thread>

#include "engine/framework/retired_threads.h"
#include "facade/application.h"

namespace {

std::atomic<int> g_working = 0;

// As a decoder does that ends amid a frame.
void RetireBusyThread() {
    auto thread = std::make_shared<AVE::CQueueThread>();
    thread->Start("busy");
    ++g_working;
    thread->Post([] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        return --g_working;
    });
    AVE::RetireThread(std::move(thread));
}

// What the application registers before its first call runs after the library's static destructors.
TEST(ExitDeathTest, UnInitSDKMayComeLastAndLeavesNoDecoderRunning) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [] {
        static test::Application* app;
        std::atexit([] {
            RetireBusyThread();
            app->End();
            const int working = g_working;
            std::filesystem::remove_all(app->dir.Path());
            _exit(working);
        });
        alarm(60);
        app = new test::Application;
        app->EnterRoom();
        RetireBusyThread();
        std::exit(100);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

}  // namespace
