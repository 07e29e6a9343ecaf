/*
 * Checks which breaks and first frames the tracer reports. Report builds a context with a tracer,
 * sends it a list of events and returns the reports as one line of text, which the table compares
 * with the expected one. The two versions in the configuration change the rules and are set for
 * each case.
 */
#include "engine/framework/event_tracer.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "engine/framework/engine_config.h"
#include "engine/framework/engine_context.h"

namespace AVE {
namespace {

using E = TraceEvent;

// What is reported, as "KIND:CODE " each, for a list of events of channel 1.
std::string Report(int breakVersion, int firstFrameVersion, std::vector<E::Type> events) {
    auto& config = GetEngineConfig();
    config.SetConfig(("jitter_break_version=" + std::to_string(breakVersion)).c_str());
    config.SetConfig(("net_first_frame_version=" + std::to_string(firstFrameVersion)).c_str());
    CEngineContext context;
    context.AddService(MakeRef<CEventTracer>());
    std::string reported;
    CEventTracer* tracer = FindEventTracer(&context);
    tracer->SetNotify([&](int kind, int code, int channel) {
        EXPECT_EQ(channel, 1);
        reported += std::to_string(kind) + ":" + std::to_string(code) + " ";
    });
    for (E::Type type : events) {
        tracer->Dispatch({.type = type, .channel = 1});
        // The same event on another channel must stay unreported; the check in the callback would
        // fail for it.
        tracer->Dispatch({.type = type, .channel = 1000});
    }
    // The configuration is shared by the whole process, so later tests must find it as usual.
    config.SetConfig("jitter_break_version=0");
    config.SetConfig("net_first_frame_version=0");
    return reported;
}

TEST(EventTracer, ReportsBreaksOnlyWhileTheMediumIsOn) {
    // In the first case the break begun with the camera off stays silent, so two beginnings give a
    // single 3:2. In the third, the microphone going off and the end of the break together give
    // one 4:3, not two. In the fifth, a second first audio counts only after the stream has begun
    // again.
    const struct {
        const char* what;
        int breakVersion, firstFrameVersion;
        std::vector<E::Type> events;
        const char* reported;
    } cases[] = {
        {"break without camera",
         0,
         0,
         {E::kCameraOff, E::kVideoBreakBegin, E::kCameraOn, E::kVideoBreakBegin},
         "3:2 "},
        {"break outlives the camera",
         0,
         0,
         {E::kVideoBreakBegin, E::kCameraOff, E::kStreamEnd, E::kVideoBreakEnd},
         "3:2 3:4 "},
        {"microphone off cancels",
         1,
         0,
         {E::kAudioBreakBegin, E::kMicrophoneOff, E::kAudioBreakEnd},
         "4:1 4:3 "},
        {"transport off cancels both",
         1,
         0,
         {E::kAudioBreakBegin, E::kVideoBreakBegin, E::kTransportOff},
         "4:1 3:2 3:16 4:3 "},
        {"first audio once a stream",
         0,
         0,
         {E::kStreamBegin, E::kFirstAudio, E::kFirstAudio, E::kStreamBegin, E::kFirstAudio},
         "4:0 4:0 "},
        {"first audio waits for the microphone",
         0,
         1,
         {E::kMicrophoneOff, E::kFirstAudio, E::kMicrophoneOn, E::kAudioActivated, E::kFirstAudio},
         "4:0 4:0 "},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Report(c.breakVersion, c.firstFrameVersion, c.events), c.reported) << c.what;
}

// A missing context is answered like one without a tracer.
TEST(EventTracer, AbsentFromAContextThatHasNone) {
    CEngineContext context;
    EXPECT_EQ(FindEventTracer(&context), nullptr);
    EXPECT_EQ(FindEventTracer(nullptr), nullptr);
}

}  // namespace
}  // namespace AVE
