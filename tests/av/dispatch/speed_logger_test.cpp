// Reports of what is played on their way to a service that fails.
#include <gtest/gtest.h>

#include <set>

#include "av/dispatch/service_fixture.h"
#include "kernel/module/datacollector/data_base_operation.h"

namespace VUMO::AV {
namespace {

class SpeedLoggerTest : public ServiceFixture {
protected:
    std::unique_ptr<AVWorld> NewWorldOfAnn() {
        auto world = NewWorld();
        world->setting.SetUserID("ann");
        return world;
    }
    static void Sample(AVWorld& world, const std::string& room) {
        const uint32_t now = uint32_t(time(nullptr));
        world.collector.GetSpeedLogger().AddChargeInfo({.time = now, .roomID = room});
    }
    // Rooms of the reports that have arrived, each once.
    std::set<std::string> Rooms() {
        std::set<std::string> rooms;
        for (const auto& report : service.report.PlayedReports())
            rooms.insert(report.played.charges().room());
        return rooms;
    }
};

TEST_F(SpeedLoggerTest, EveryReportArrivesOnceTheServiceTakesIt) {
    service.report.SetPlayedReportsRefused(true);
    {
        const auto world = NewWorldOfAnn();
        for (const char* room : {"a", "b", "c"}) {
            Sample(*world, room);
            world->collector.GetSpeedLogger().Upload(true);
        }
        // A refused one holds up none of the others.
        EXPECT_TRUE(Eventually([&] { return service.report.PlayedReports().size() >= 9; }));
        EXPECT_EQ(Rooms(), (std::set<std::string>{"a", "b", "c"}));
        // Not sent before the end, which is that of a killed process: nothing is uninitialised.
        Sample(*world, "open");
        RunOnTaskAndWait([] {}, world->collector.GetTask());
    }
    service.report.SetPlayedReportsRefused(false);
    // Counted while no world is alive. The next world has to find the reports in the folder that
    // both worlds share.
    const size_t refused = service.report.PlayedReports().size();
    const auto world = NewWorldOfAnn();
    // Four more: a, b, c and the open one, each accepted once. The exact comparison fails if a
    // report is sent twice.
    EXPECT_TRUE(Eventually([&] { return service.report.PlayedReports().size() == refused + 4; }));
    EXPECT_EQ(Rooms(), (std::set<std::string>{"a", "b", "c", "open"}));
    EXPECT_NEAR(service.report.PlayedReports().back().sendTime, double(time(nullptr)), 5);
    // Three times the upload interval of 100 ms, enough for an accepted report to be sent again if
    // it were still stored.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_EQ(service.report.PlayedReports().size(), refused + 4) << "and not again";
}

TEST_F(SpeedLoggerTest, OfTooManyTheOldestAreDeleted) {
    service.report.SetPlayedReportsRefused(true);
    const std::string name = folder.Path() + "/vumodc";
    constexpr size_t kTooMany = 20;
    {
        DataBaseOperation db;
        ASSERT_TRUE(db.OpenDB(name));
        // The numbers all have ten digits, so the order of the keys as text is also their order in
        // time.
        for (size_t i = 0; i < CSpeedLogger::kMaxWaiting + kTooMany; ++i)
            db.AddData("1q_" + std::to_string(1700000000 + i), std::string(20, 'x'));
    }
    {
        // Starting a world on the folder is enough to trim the stored reports. The empty task
        // waits until the collector has got that far.
        const auto world = NewWorldOfAnn();
        RunOnTaskAndWait([] {}, world->collector.GetTask());
    }
    std::vector<std::string> keys;
    DataBaseOperation db;
    ASSERT_TRUE(db.OpenDB(name));
    db.IteratorDB([&](std::string_view key, std::string_view) {
        if (key.starts_with("1q_")) keys.emplace_back(key);
    });
    // Fatal on failure, because keys.front() below needs a key to exist.
    ASSERT_EQ(keys.size(), CSpeedLogger::kMaxWaiting);
    // Twenty too many were stored, so 1700000000 to 1700000019 are gone and the first key left
    // ends in 1700000020.
    EXPECT_EQ(keys.front(), "1q_" + std::to_string(1700000000 + kTooMany));
}

}  // namespace
}  // namespace VUMO::AV
