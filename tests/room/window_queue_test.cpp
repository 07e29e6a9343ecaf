// Big-room messages and relays keep to the windows of the service's clock, which the test drives.
#include "room/window_queue.h"

#include "base/log_capture.h"
#include "room/show_fixture.h"

namespace VUMO::ROOM {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr char kBigRoom[] = "/tivora/bigim";
constexpr char kRelay[] = "/tivora/relay";

class WindowTest : public ShowTest {
protected:
    static constexpr uint64_t kNow = 1'700'000'000'300;  // the service's clock is 200 ms ahead

    void LoginWithWindows(int ms) {
        show->SetClock([this] { return nowMs; });
        Login(R"("ret_timestamp":)" + std::to_string(nowMs + 200) + R"(,"bigim_time_window":)" +
              std::to_string(ms) + R"(,"dati_time_window":)" + std::to_string(ms));
        Log::Install();
    }
    void SendBig(int seq) { show->bigRoom.SendBigRoomMessage({}, {}, "m", seq); }
    // The client IDs of each request.
    std::vector<std::string> Batches() {
        std::vector<std::string> batches;
        for (const std::string& body : requests->Open(kBigRoom)) {
            const AV::CVumoJson message(
                AV::CVumoJson(body.c_str())["push_message"].GetStdString().c_str());
            const AV::CVumoJson items = message["msgs"];
            std::string batch;
            for (unsigned i = 0; i < items.GetArraySize(); ++i)
                batch += items[i]["bigmsg_client_id"].GetStdString() + " ";
            batches.push_back(batch);
        }
        return batches;
    }
    // Of the latest timer of a queue; other threads have timers too.
    static int DelayMs() {
        int tw = 0, delay = -1;
        for (const auto& line : Log::Lines())
            sscanf(line.message.c_str(), "[Create%*[a-zA-Z]] tw: %d, interval: %d", &tw, &delay);
        return delay;
    }
    using Log = CLogCapture<1>;

    uint64_t nowMs = kNow;
};

TEST_F(WindowTest, OneBigRoomMessageLeavesAtOnceAndTheOthersTogether) {
    Run([&] {
        LoginWithWindows(1000);
        for (int seq = 1; seq <= 26; ++seq) SendBig(seq);
        EXPECT_THAT(Batches(), ElementsAre("1 "));
        EXPECT_GT(DelayMs(), 500) << "after the next boundary, which is 500 ms away";
        EXPECT_LE(DelayMs(), 1500);

        requests->AnswerContents(kBigRoom,
                                 R"({"result":[{"bigmsg_client_id":1,"bigmsg_id":"x"}]})");
        EXPECT_THAT(recorder.Take(), ElementsAre("big sent 0 r 1 x"));
        nowMs += 1000;
        SendBig(27);
        EXPECT_THAT(Batches(), IsEmpty()) << "behind those that wait";

        auto& queue = show->bigRoom.GetQueue();
        show->OnPushReconnecting();
        queue.OnTimer(1);
        EXPECT_THAT(Batches(), IsEmpty()) << "held while the room is away";
        show->OnPushReloginSuccess();
        queue.OnTimer(1);
        queue.OnTimer(1);
        queue.OnTimer(1);
        EXPECT_THAT(Batches(), ElementsAre("2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 ",
                                           "22 23 24 25 26 27 "));
        recorder.Take();
        requests->Answer(kBigRoom, 0x1007);
        EXPECT_EQ(recorder.Take().size(), 20u) << "each is told of the failure";
        requests->AnswerContents(kBigRoom,
                                 R"({"result":[{"bigmsg_client_id":22,"bigmsg_id":"y"}]})");
        const auto lines = recorder.Take();
        ASSERT_EQ(lines.size(), 6u);
        EXPECT_EQ(lines[0], "big sent 0 r 22 y");
        EXPECT_EQ(lines[1], "big sent 1048577 r 23 ") << "not taken by the service";

        SendBig(30);
        EXPECT_THAT(Batches(), IsEmpty()) << "this window was used";
        nowMs += 1000;
        queue.OnTimer(1);
        nowMs += 1000;
        SendBig(31);
        EXPECT_THAT(Batches(), ElementsAre("30 ", "31 "));
    });
}

TEST_F(WindowTest, RelaysLeaveOneByOne) {
    Run([&] {
        LoginWithWindows(2000);
        for (int seq = 1; seq <= 3; ++seq) show->relay.Send(kRelayDati, std::to_string(seq), seq);
        EXPECT_THAT(requests->Open(kRelay), IsEmpty());
        EXPECT_GE(DelayMs(), 1);
        EXPECT_LE(DelayMs(), 3500) << "before the end of the next window";
        auto& queue = show->relay.GetQueue();
        queue.OnTimer(1);
        EXPECT_EQ(requests->Open(kRelay).size(), 1u);
        queue.OnTimer(1);
        EXPECT_EQ(requests->Open(kRelay).size(), 2u);

        // The service gives up its windows while one waits.
        HeartBeat(0);
        show->relay.Send(kRelayDati, "4", 4);
        EXPECT_EQ(requests->Open(kRelay).size(), 2u) << "in their order";
        queue.OnTimer(1);
        queue.OnTimer(1);
        show->relay.Send(kRelayDati, "5", 5);
        EXPECT_EQ(requests->Open(kRelay).size(), 5u);
    });
}

TEST_F(WindowTest, QueuesAreBoundedAndEndWithTheRoom) {
    Run([&] {
        LoginWithWindows(1000);
        for (int seq = 1; seq <= 1002; ++seq) SendBig(seq);
        EXPECT_THAT(recorder.Take(), ElementsAre("big sent -2 null 1002 null"));
        show->OnPushDisconnect();
        Login();
        requests->Forget();
        show->bigRoom.GetQueue().OnTimer(1);
        EXPECT_THAT(Batches(), IsEmpty());
    });
}

}  // namespace
}  // namespace VUMO::ROOM
