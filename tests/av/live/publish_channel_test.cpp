// What a publish would do with the reports of an engine that can send; publish_test.cpp shows the
// way there.

#include "av/live/publish_channel.h"

#include <gtest/gtest.h>

#include "base/names.h"
#include "support/av_context.h"

namespace VUMO::AV {
namespace {

// Here the tests act for the engine and the server: they call the channel's Handle functions
// themselves and read what it tells as one string, in order. Each test runs as a single main task,
// and an expectation follows its call directly, so a report has to be made within the call.
class PublishChannelTest : public testing::Test,
                           public IVumoLiveCallback2,
                           public IVumoLiveEventCallback {
protected:
    void SetUp() override {
        av.callbacks.SetCallbackInner(static_cast<IVumoLiveCallback2*>(this), 1);
        av.callbacks.SetCallbackInner(static_cast<IVumoLiveEventCallback*>(this), 1);
        OnMain([&] {
            channel = std::make_unique<PublishChannel>(
                0, PublishChannel::Callbacks{.stopped = [this](auto&&...) { heard += "stopped; "; },
                                             .cleanPublishState =
                                                 [this](auto& ip, uint32_t) {
                                                     // Answers true at once; the result of the cleaning
                                                     // is given later by the test, through
                                                     // HandleCleanPublishState().
                                                     heard += "clean " + ip + "; ";
                                                     return true;
                                                 },
                                             .canSwitchPublishLine = [] { return true; }});
        });
    }
    void TearDown() override {
        OnMain([&] { channel.reset(); });
    }
    void OnMain(std::function<void()> action) { RunOnMainTaskAndWait(std::move(action)); }

    // Until an engine would send: to a low-latency server, or over the content network.
    void Start(bool isUltra) {
        AnchorPublishInfo publish{.streamId = "s", .serverIps = {"10.0.0.1"}};
        if (isUltra)
            publish.ultraServers = {{"", "avertp://u/s", kResolveDeprecated, kProtocolUdp}};
        else
            publish.cdnServers = {{"", "rtmp://127.0.0.1/s", kResolveLocalDns, kProtocolRtmp}};
        publish.play.streamAlias = "s";
        // These are the addresses that BEGIN has to hand on, sorted by protocol into the rtmp and
        // flv lists; hls stays empty.
        publish.play.cdnServers = {{"", "rtmp://play/s", kResolveLocalDns, kProtocolRtmp},
                                   {"", "http://play/s.flv", kResolveLocalDns, kProtocolFlv}};
        channel->InitPublishInfo({.streamID = "s", .seq = 5}, "channel");
        channel->PublishStream(publish, 0);
    }
    // Empties the record, so each expectation sees what came since the last look. Called bare, it
    // throws that away.
    std::string Heard() { return std::exchange(heard, ""); }

    void OnPublishStateUpdate(VumoAVAPIState state, const char* stream, int seq,
                              const VumoStreamInfo& info, PublishChannelIndex) override {
        heard += std::string(LiveStateName(state)) + " " + stream + " " + std::to_string(seq);
        for (const VumoUrlList* list : {&info.rtmp, &info.flv, &info.hls})
            for (uint32_t i = 0; i < list->count; ++i) heard += std::string(" ") + list->urls[i];
        heard += "; ";
    }
    void OnOrbexEvent(int event, EventInfo* info) override {
        heard += "event " + std::to_string(event) + " " + info->values[0] + "; ";
    }

    test::AVFixture av;
    std::unique_ptr<PublishChannel> channel;
    std::string heard;  // on "mt"
};

TEST_F(PublishChannelTest, TellsWhereTheStreamCanBePlayed) {
    OnMain([&] {
        Start(false);
        // Ignored altogether: the 6 is not kept either, as the BEGIN below still carries 5.
        channel->RepeatBegin(6);
        EXPECT_EQ(Heard(), "") << "not before it has begun";
        channel->HandlePublishSuccess();
        EXPECT_EQ(Heard(), "BEGIN s 5 rtmp://play/s http://play/s.flv; ");
        channel->RepeatBegin(6);
        EXPECT_EQ(Heard(), "BEGIN s 6 rtmp://play/s http://play/s.flv; ");
        // After a BEGIN, an outage and its end are told as events 3 and 4, not as a new state.
        channel->HandlePublishError();
        EXPECT_EQ(Heard(), "event 3 s; ") << "nothing to clean there";
        channel->HandlePublishSuccess();
        EXPECT_EQ(Heard(), "event 4 s; ");
    });
}

// On a low-latency server an error first has the stream cleaned there, told as event 6. Event 3
// follows when the answer is 0; an answer of 41003 ends the publish with an error state instead.
TEST_F(PublishChannelTest, HasAServerForgetTheStreamThatItRefuses) {
    OnMain([&] {
        Start(true);
        channel->HandlePublishSuccess();
        Heard();
        // Answers are matched by this number, which holds across both errors: seq + 1 is ignored,
        // seq is taken twice.
        const uint32_t seq = channel->GetEventSeq();
        channel->HandlePublishError();
        EXPECT_EQ(Heard(), "clean 10.0.0.1; event 6 s; ");
        channel->HandleCleanPublishState(seq + 1, 0);
        EXPECT_EQ(Heard(), "") << "another's answer";
        channel->HandleCleanPublishState(seq, 0);
        EXPECT_EQ(Heard(), "event 3 s; ");
        channel->HandlePublishError();
        Heard();
        channel->HandleCleanPublishState(seq, 41003);
        EXPECT_EQ(Heard(), "stopped; PUBLISH_BAD_NAME_ERROR s 5; ");
    });
}

}  // namespace
}  // namespace VUMO::AV
