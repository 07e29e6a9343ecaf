/*
 * Compares the JSON written for a finished task with whole expected texts, so the order of the
 * members counts too. Task() supplies fixed times and kReporter the sender's data; kHead holds
 * what these two give at the start of each text.
 */
#include "kernel/module/datacollector/task_info.h"

#include <gtest/gtest.h>

#include <cmath>

namespace VUMO::AV {
namespace {

const TaskReporter kReporter{"ann", 17, "tag", "engine"};
const std::string kHead =
    R"({"id_name":"ann","version":17,"sdk_version":"tag","ve_version":"engine","seq":5,)";

TaskInfo Task(const char* type, const char* result) {
    TaskInfo task;
    // Has to stay the number that kHead ends with.
    task.seq = 5;
    task.type = type;
    task.startMs = 1000;
    task.endMs = 1035;
    task.startSec = 1;
    task.totalMs = task.minMs = task.maxMs = 35;
    task.result = result;
    return task;
}

TEST(TaskInfo, LeavesOutWhatATaskHasNotAndAddsTimesToRepeatedOnes) {
    EXPECT_EQ(TaskInfoToJson(Task("PlayStream", ""), kReporter),
              kHead + R"("type":"PlayStream","abs_time":1,"time_consumed":35,"error":0})");
    // The type decides here: this result gets times and counts appended, while the "ok" of the
    // task without a type below stays as it is.
    EXPECT_EQ(TaskInfoToJson(Task("LocalDNS", "10.0.0.1"), kReporter),
              kHead + R"("type":"LocalDNS","abs_time":1,"time_consumed":35,"error":0,)"
                      R"("result":"10.0.0.1, avgtime: 35.00, mintime: 35.00, maxtime: 35.00, )"
                      R"(count: 1, failed: 0"})");
}

TEST(TaskInfo, WritesMessagesByTheirTypeAndEventsByTheirDistance) {
    TaskInfo task = Task("", "ok");
    // A message without a name and a text without content are left out, and infinity, which JSON
    // cannot express, becomes null.
    task.msgs = {{"text", "a\"b"},
                 {"none", ""},
                 {"", 1},
                 {"yes", true},
                 {"minus", -1},
                 {"plus", 4000000000u},
                 {"half", 0.5},
                 {"endless", HUGE_VAL},
                 {"list", std::vector<uint32_t>{1, 2}},
                 std::pair{"pair", std::string("p")}};
    // Time counts from the event before, for the first one from startMs: 1005 - 1000 = 5, 1012 -
    // 1005 = 7, 1030 - 1012 = 18.
    task.events = {{"one", 1005, {}}, {"two", 1012, {{"n", 1}}}, {"", 1030, {}}};
    EXPECT_EQ(TaskInfoToJson(task, kReporter),
              kHead + R"("abs_time":1,"msg_ext":{"text":"a\"b","yes":true,"minus":-1,)"
                      R"("plus":4000000000,"half":0.5,"endless":null,"list":[1,2],"pair":"p"},)"
                      R"("time_consumed":35,"error":0,"result":"ok","events":[)"
                      R"({"event":"one","time_consumed":5},)"
                      R"({"event":"two","time_consumed":7,"msg_ext":{"n":1}},)"
                      R"({"time_consumed":18}]})");
}

}  // namespace
}  // namespace VUMO::AV
