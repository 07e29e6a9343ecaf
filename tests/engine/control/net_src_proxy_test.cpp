/*
 * Opens a source proxy on an address where no stream is expected and logs, through an event
 * tracer, how requests for pictures and the channel's own switch act on each other.
 */
#include "engine/control/net_src_proxy.h"

#include <gtest/gtest.h>

#include "engine/framework/engine_context.h"
#include "engine/framework/event_tracer.h"

namespace AVE {
namespace {

// What sources were switched to, as "on off ".
struct Switches : ITraceProcessor {
    int Process(const TraceEvent& event) override {
        // Any type but kVideoActivated counts as "off ", so this observer must be added for the
        // two video events alone.
        text += event.type == TraceEvent::kVideoActivated ? "on " : "off ";
        return 0;
    }
    std::string text;
};

TEST(NetSrcProxy, AsksForPicturesOnlyWhereTheyAreOn) {
    Switches switches;
    CEngineContext context;
    context.AddService(MakeRef<CEventTracer>());
    for (const auto type : {TraceEvent::kVideoActivated, TraceEvent::kVideoDeactivated})
        FindEventTracer(&context)->AddObserver(type, &switches);
    CNetSrcProxy proxy;
    proxy.SetContext(&context);
    EXPECT_EQ(proxy.RequestVideo(false), -1) << "nothing plays";
    ASSERT_EQ(proxy.Open("rtmp://127.0.0.1:1/live/nobody", nullptr, 0, "s", 1), 0);
    EXPECT_EQ(proxy.RequestVideo(false), 0);
    EXPECT_EQ(proxy.RequestVideo(true), 0);
    proxy.ActivateVideo(false, -1);
    // With pictures switched off, the request still succeeds but adds no "on " to the text.
    EXPECT_EQ(proxy.RequestVideo(true), 0);
    EXPECT_EQ(switches.text, "off on off ");
}

}  // namespace
}  // namespace AVE
