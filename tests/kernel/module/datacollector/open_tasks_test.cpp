#include "kernel/module/datacollector/open_tasks.h"

#include <gtest/gtest.h>

namespace VUMO::AV {
namespace {

// Two members of one name are no JSON for a strict reader: he would refuse the whole upload.
TEST(OpenTasks, AMessageStandsOnceHoweverOftenItIsTold) {
    OpenTasks tasks;
    tasks.Start(1, "t", {{"try", "first"}});
    for (const char* word : {"second", "third"}) tasks.AddMsgs(1, {{"try", word}, {"more", word}});
    const auto task = tasks.Finish(1, 0, "");
    ASSERT_TRUE(task);
    std::string shown;
    for (const TaskMsg& msg : task->msgs)
        if (msg.key == "try" || msg.key == "more")
            shown += msg.key + "=" + std::get<std::string>(msg.value) + " ";
    EXPECT_EQ(shown, "try=third more=third ");
}

}  // namespace
}  // namespace VUMO::AV
