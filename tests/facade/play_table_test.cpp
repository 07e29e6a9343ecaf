#include "facade/play_table.h"

#include <gtest/gtest.h>

namespace VUMO::TIVORA {
namespace {

// The last pictures and sound of its stream may still come out, and would be the next one's.
TEST(PlayTable, AChannelRestsBehindItsPlay) {
    PlayTable table(3);
    PlayState* const longest = table.Assign("longest", "");
    for (int i = 0; i < 5; ++i) table.Free(*table.Assign("short", ""));
    table.Free(*longest);
    EXPECT_NE(table.Assign("next", ""), longest);
    for (PlayState& play : table.All()) play.freed -= std::chrono::seconds(5);
    EXPECT_EQ(table.Assign("later", ""), longest) << "the lowest: each in use keeps memory";
}

}  // namespace
}  // namespace VUMO::TIVORA
