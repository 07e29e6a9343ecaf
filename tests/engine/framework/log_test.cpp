/*
 * Checks that a message logged 50000 times reaches the callback only some hundred times, even
 * though its number changes, while another text still gets through.
 */
#include "engine/framework/log.h"

#include <gtest/gtest.h>

#include <atomic>

namespace AVE {
namespace {

std::atomic<int> g_lines;

TEST(EngineLog, APeerCanNotFloodIt) {
    SetLogCallback([](int, const char*) { ++g_lines; });
    for (int i = 0; i < 50000; ++i) Log("[WARNING] packet %d\n", i);
    EXPECT_GE(g_lines, 300);
    EXPECT_LE(g_lines, 601) << "when a minute has ended meanwhile";
    g_lines = 0;
    Log("[INFO] another text\n");
    EXPECT_EQ(g_lines, 1);
    SetLogCallback(nullptr);
}

}  // namespace
}  // namespace AVE
