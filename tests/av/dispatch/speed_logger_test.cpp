// Reports of what is played on their way to a service that fails.
#include <gtest/gtest.h>

#include <set>

#include "av/dispatch/service_fixture.h"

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
        Sample(*world, "open");  // not sent before the end
        world->Uninit();
    }
    service.report.SetPlayedReportsRefused(false);
    const size_t refused = service.report.PlayedReports().size();
    const auto world = NewWorldOfAnn();
    EXPECT_TRUE(Eventually([&] { return service.report.PlayedReports().size() == refused + 4; }));
    EXPECT_EQ(Rooms(), (std::set<std::string>{"a", "b", "c", "open"}));
    EXPECT_NEAR(service.report.PlayedReports().back().sendTime, double(time(nullptr)), 5);
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_EQ(service.report.PlayedReports().size(), refused + 4) << "and not again";
}

}  // namespace
}  // namespace VUMO::AV
