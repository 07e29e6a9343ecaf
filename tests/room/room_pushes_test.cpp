// What other users send, and what is caught up when a push was missed.
#include "base/log_capture.h"
#include "room/show_fixture.h"

namespace VUMO::ROOM {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using RoomPushesTest = ShowTest;

constexpr char kTrans[] = "/tivora/trans";

std::string Signal(const std::string& to, const std::string& content = "c") {
    return JsonText({{"request_id", "q"},
                     {"from_userid", "u"},
                     {"to_userid", to},
                     {"result", 1},
                     {"custom_content", content}});
}

TEST_F(RoomPushesTest, ReachTheApplicationUnlessTheyAreUnusable) {
    const std::string messages =
        R"({"msg_data":[{"id_name":"u","msg_content":"hi"},{"id_name":"me","msg_content":"own"},)"
        R"({"id_name":"v","msg_content":""},{"id_name":"v","msg_content":")" +
        std::string(513, 'x') + R"("},{"id_name":")" + std::string(64, 'v') +
        R"(","msg_content":"x"},5,{"id_name":"v","msg_content":"yo"}]})";
    const auto reliable = [](const std::string& user) {
        return R"({"trans_type":"t","trans_data":"d","trans_seq":4,"trans_idname":")" + user +
               "\"}";
    };
    const struct {
        uint32_t command;
        std::string push;
        const char* line;  // empty: none
    } cases[] = {
        {kPushRoomMessage, messages, "messages r u:hi v:yo"},
        {kPushBigRoomMessage, messages, "big r u:hi v:yo"},
        {kPushConversationMessage, R"({"cvst_id":"c","id_name":"u","msg_content":"hi"})",
         "talk r c u hi"},
        {kPushConversationMessage, R"({"cvst_id":"c","msg_content":"hi"})", ""},
        {kPushReliableMessage, reliable("u"), "reliable r t d 4 u"},
        {kPushReliableMessage, reliable("me"), ""},
        {kPushReliableMessage, reliable(std::string(64, 'u')), ""},
        {kPushRequestJoin, Signal("me"), "request q u r"},
        {kPushRequestJoin, Signal("you"), ""},
        {kPushRequestJoin, R"({"to_userid":"me","from_userid":"u"})", ""},
        {kPushJoinResult, Signal("me"), "accepted q u r"},
        {kPushInviteJoin, Signal("me"), "invitation q u r"},
        {kPushEndJoin, Signal("me"), "end q u r"},
        {kPushCustomCommand, Signal("you"), "command q u r c"},
        {kPushCustomCommand, Signal("", R"({"command":"RequestVideoTalk","content":"x"})"),
         "talk request q u r x"},
        {kPushCustomCommand, Signal("", R"({"command":"CancelVideoTalk"})"), "talk cancel q u r"},
        {kPushCustomCommand, Signal("", R"({"command":"RespondVideoTalk","content":1})"),
         "talk accepted q u r"},
        {kPushCustomCommand, Signal("", R"({"command":"RespondVideoTalk","content":2})"),
         "talk refused q u r"},
        {kPushCustomCommand, Signal("", R"({"command":"x"})"), R"(command q u r {"command":"x"})"},
        {kPushRoomMessage, "[", ""},
        {kPushRoomMessage, R"({"msg_data":{"a":1}})", ""},
        {99999, "{}", ""},
    };
    using Log = CLogCapture<1>;
    Run([&] {
        Login();
        Log::Install();
        for (const auto& c : cases) {
            Push(c.command, c.push);
            const auto lines = recorder.Take();
            EXPECT_EQ(lines, *c.line ? RoomRecorder::Lines{c.line} : RoomRecorder::Lines{})
                << c.push;
        }
        for (const auto& line : Log::Lines())
            EXPECT_EQ(line.message.find("yo"), std::string::npos) << line.message;
        show->OnPushReconnecting();
        recorder.Take();
        Push(kPushRoomMessage, messages);
        EXPECT_THAT(recorder.Take(), IsEmpty()) << "not logged in";
    });
}

TEST_F(RoomPushesTest, MissedReliableMessagesAreFetchedUntilTheyCome) {
    const auto answer = [&](uint32_t seq) {
        requests->Answer(kTrans, 0,
                         R"({"trans_type":"t","trans_data":"d","trans_idname":"u","trans_seq":)" +
                             std::to_string(seq) + "}");
    };
    const auto push = [&](uint32_t seq) {
        Push(kPushReliableMessage,
             R"({"trans_type":"t","trans_data":"p","trans_idname":"u","trans_seq":)" +
                 std::to_string(seq) + "}");
    };
    const auto heartBeat = [&](uint32_t seq) {
        HeartBeat(0,
                  R"({"trans_seqs":[{"trans_type":"t","trnas_seq":)" + std::to_string(seq) + "}]}");
    };
    Run([&] {
        Login();
        heartBeat(0);
        EXPECT_THAT(requests->Open(kTrans), IsEmpty()) << "none was sent yet";

        heartBeat(7);
        heartBeat(7);
        EXPECT_THAT(requests->Open(kTrans),
                    ElementsAre(R"({"trans_type":"t","trans_local_seq":7,"trans_subcmd":5002})"));
        requests->Answer(kTrans, 0x1007);
        EXPECT_THAT(recorder.Take(), IsEmpty()) << "a failure is no message";
        heartBeat(7);
        answer(7);
        heartBeat(7);
        push(7);
        EXPECT_THAT(recorder.Take(), ElementsAre("reliable r t d 7 u")) << "once";

        heartBeat(9);
        push(9);
        answer(9);
        push(5);
        EXPECT_THAT(recorder.Take(), ElementsAre("reliable r t p 9 u")) << "no way back";

        show->reliableMessages.SendReliableMessage("t", "mine", 1);
        answer(12);
        heartBeat(12);
        EXPECT_THAT(requests->Open(kTrans), IsEmpty()) << "nothing was missed";
    });
}

TEST_F(RoomPushesTest, MessagesThatWereNotPushedArePulledPageByPage) {
    const auto page = [&](int last, int newest, const std::string& messages) {
        requests->AnswerContents(kMessages, R"({"ret_msg_id":)" + std::to_string(last) +
                                                R"(,"server_msg_id":)" + std::to_string(newest) +
                                                R"(,"msg_data":[)" + messages + "]}");
    };
    const auto message = [](int id, const char* user = "u") {
        return JsonText({{"id_name", user}, {"msg_id", id}, {"msg_content", std::to_string(id)}});
    };
    const auto request = [](int from) {
        return JsonText(RequestMembers(
            3002, {{"msg_id", from}, {"msg_priority", 2}, {"msg_count", 50}, {"sort_type", 0}}));
    };
    Run([&] {
        Login();
        Push(kPushRoomMessage, R"({"ret_msg_id":5,"server_msg_id":5})");
        EXPECT_THAT(requests->Open(kMessages), IsEmpty()) << "nothing new";

        Push(kPushRoomMessage, R"({"msg_data":[)" + message(5) + "]}");
        Push(kPushRoomMessage, R"({"ret_msg_id":5,"server_msg_id":8})");
        Push(kPushRoomMessage, R"({"ret_msg_id":5,"server_msg_id":9})");
        EXPECT_THAT(requests->Open(kMessages), ElementsAre(request(5))) << "one chain";
        show->OnPushReconnecting();
        page(7, 8, message(5) + "," + message(6) + "," + message(7, "me"));
        EXPECT_THAT(requests->Open(kMessages), IsEmpty()) << "while the room is away";
        show->OnPushReloginSuccess();
        EXPECT_THAT(requests->Open(kMessages), ElementsAre(request(8)));
        requests->Answer(kMessages, 0x1007);
        show->messages.OnTimer(1);
        EXPECT_THAT(requests->Open(kMessages), ElementsAre(request(8))) << "the page again";
        page(9, 9, message(8) + "," + message(9));
        Push(kPushRoomMessage, R"({"msg_data":[)" + message(9) + "," + message(10) + "]}");
        EXPECT_THAT(recorder.Take(),
                    ElementsAre("messages r u:5", "state 3 102 r", "messages r u:6", "state 4 0 r",
                                "messages r u:8 u:9", "messages r u:10"));

        // Some were pushed while nobody listened.
        const auto push = [&](int id) {
            Push(kPushRoomMessage, R"({"ret_msg_id":)" + std::to_string(id) + R"(,"msg_data":[)" +
                                       message(id) + "]}");
        };
        push(10);
        show->messages.SendRoomMessage({}, {}, {}, "mine", 1);
        requests->AnswerContents(kMessages, R"({"msg_id":11})");
        push(12);
        EXPECT_THAT(requests->Open(kMessages), IsEmpty()) << "all are there";
        push(15);
        push(16);
        EXPECT_THAT(requests->Open(kMessages), ElementsAre(request(13)));
        page(15, 15, message(13) + "," + message(14) + "," + message(15));
        page(16, 16, message(16));
        push(18);
        requests->Answer(kMessages, 0x1007);
        EXPECT_THAT(recorder.Take(),
                    ElementsAre("message sent 0 r 1 11", "messages r u:12",
                                "messages r u:13 u:14 u:15", "messages r u:16", "messages r u:18"));
        show->messages.OnTimer(1);
        page(18, 18, message(17) + "," + message(18));
        EXPECT_THAT(recorder.Take(), ElementsAre("messages r u:17"));

        // Nobody says anything after the connection is back.
        show->OnPushReconnecting();
        show->OnPushReloginSuccess();
        EXPECT_THAT(requests->Open(kMessages), ElementsAre(request(18)));
        page(19, 19, message(18) + "," + message(19));
        EXPECT_THAT(recorder.Take(),
                    ElementsAre("state 3 102 r", "state 4 0 r", "messages r u:19"));

        // Something was pushed that nobody could read.
        show->OnPushMissed();
        HeartBeat(0);
        HeartBeat(0);
        EXPECT_THAT(requests->Open(kMessages), ElementsAre(request(19)));
        page(20, 20, message(19) + "," + message(20));
        EXPECT_THAT(recorder.Take(), ElementsAre("messages r u:20"));

        Push(kPushRoomMessage, R"({"ret_msg_id":10,"server_msg_id":99})");
        page(10, 99, "");
        page(10, 99, "");  // would go on for ever
        EXPECT_THAT(requests->Open(kMessages), IsEmpty());
    });
}

// As the one before, in a room where the user has heard nothing yet.
TEST_F(RoomPushesTest, TheFirstMessagesMayComeWhileTheConnectionIsDown) {
    const auto message = [](int id, int sentMs) {
        return JsonText({{"id_name", "u"},
                         {"msg_id", id},
                         {"msg_content", std::to_string(id)},
                         {"send_time", sentMs}});
    };
    Run([&] {
        show->SetClock([] { return 1000; });
        Login(R"("stream_seq":10,"ret_timestamp":5000)");
        const auto comeBackTo = [&](int newest, const std::string& messages) {
            show->OnPushReconnecting();
            show->OnPushReloginSuccess();
            recorder.Take();
            requests->AnswerContents(kMessages, R"({"server_msg_id":)" + std::to_string(newest) +
                                                    R"(,"ret_msg_id":6,"msg_data":[)" + messages +
                                                    "]}");
            EXPECT_THAT(requests->Open(kMessages), IsEmpty());
        };
        comeBackTo(0, "");
        comeBackTo(6, message(6, 4000));
        comeBackTo(6, message(6, 4000));
        EXPECT_THAT(recorder.Take(), IsEmpty()) << "older than his login";
        show->Uninit();
        Init();
        Login(R"("stream_seq":10,"ret_timestamp":5000)");
        comeBackTo(8, message(8, 7000) + "," + message(7, 6000) + "," + message(6, 4000));
        EXPECT_THAT(recorder.Take(), ElementsAre("messages r u:7 u:8"));

        // The connection was dead already when he spoke himself, after another.
        show->Uninit();
        Init();
        Login(R"("stream_seq":10,"ret_timestamp":5000)");
        show->messages.SendRoomMessage({}, {}, {}, "mine", 1);
        requests->AnswerContents(kMessages, R"({"msg_id":8})");
        comeBackTo(8, message(7, 6000) + "," + message(6, 4000));
        EXPECT_THAT(recorder.Take(), ElementsAre("messages r u:7"));

        // More were sent than fit into a page.
        show->Uninit();
        Init();
        Login(R"("stream_seq":10,"ret_timestamp":5000)");
        show->OnPushReconnecting();
        show->OnPushReloginSuccess();
        recorder.Take();
        const auto page = [&](int last, const std::string& messages) {
            requests->AnswerContents(kMessages, R"({"server_msg_id":10,"ret_msg_id":)" +
                                                    std::to_string(last) + R"(,"msg_data":[)" +
                                                    messages + "]}");
        };
        page(9, message(10, 7000) + "," + message(9, 7000));
        EXPECT_THAT(
            requests->Open(kMessages),
            ElementsAre(JsonText(RequestMembers(
                3002, {{"msg_id", 8}, {"msg_priority", 2}, {"msg_count", 50}, {"sort_type", 1}}))));
        Push(kPushRoomMessage, R"({"ret_msg_id":11,"msg_data":[)" + message(11, 7000) + "]}");
        page(7, message(8, 6000) + "," + message(7, 4000));
        page(11, message(11, 7000));
        EXPECT_THAT(requests->Open(kMessages), IsEmpty());
        EXPECT_THAT(recorder.Take(), ElementsAre("messages r u:8 u:9 u:10 u:11"));
    });
}

// Its numbers go back, and what is new looks like what the user has heard before.
TEST_F(RoomPushesTest, TheServiceMayBeginAnew) {
    int sentMs = 2000;
    const auto message = [&](int id) {
        return JsonText(
            {{"id_name", "u"}, {"msg_id", id}, {"msg_content", "m"}, {"send_time", sentMs}});
    };
    const auto push = [&](int id) {
        Push(kPushRoomMessage,
             R"({"ret_msg_id":)" + std::to_string(id) + R"(,"msg_data":[)" + message(id) + "]}");
    };
    const auto pushReliable = [&](const char* type, int seq) {
        Push(kPushReliableMessage, JsonText({{"trans_type", type},
                                             {"trans_data", "d"},
                                             {"trans_idname", "u"},
                                             {"trans_seq", seq}}));
    };
    const auto page = [&](int newest, const std::string& messages) {
        requests->AnswerContents(kMessages, R"({"ret_msg_id":1,"server_msg_id":)" +
                                                std::to_string(newest) + R"(,"msg_data":[)" +
                                                messages + "]}");
    };
    const auto loginAgain = [&] {
        HeartBeat(0x1007D1);
        AnswerLogin();
        show->OnPushLogin(true);
        recorder.Take();
    };
    Run([&] {
        show->SetClock([] { return 1000; });
        Login();
        for (const int id : {1, 2}) push(id);
        show->messages.SendRoomMessage({}, {}, {}, "mine", 1);
        requests->AnswerContents(kMessages, R"({"msg_id":4})");
        for (const char* type : {"s", "t"}) pushReliable(type, 3);
        show->OnPushMissed();
        HeartBeat(0);
        requests->Answer(kMessages, 0x1007);

        loginAgain();
        sentMs = 3000;
        push(3);
        page(3, "");
        page(3, message(3) + "," + message(2) + "," + message(1));
        push(4);
        push(4);
        EXPECT_THAT(recorder.Take(), ElementsAre("messages r u:m u:m u:m", "messages r u:m"));

        HeartBeat(0, R"({"trans_seqs":[{"trans_type":"s","trnas_seq":1}]})");
        requests->Answer(kTrans, 0, R"({"trans_data":"d","trans_idname":"u","trans_seq":1})");
        for (const int seq : {1, 1}) pushReliable("t", seq);
        EXPECT_THAT(recorder.Take(), ElementsAre("reliable r s d 1 u", "reliable r t d 1 u"));

        loginAgain();
        page(4, message(4));
        push(4);
        HeartBeat(0, R"({"trans_seqs":[{"trans_type":"s","trnas_seq":1},)"
                     R"({"trans_type":"t","trnas_seq":1}]})");
        pushReliable("t", 1);
        EXPECT_THAT(recorder.Take(), IsEmpty()) << "the same service";

        // Pages that were asked for before come late.
        show->OnPushMissed();
        HeartBeat(0);
        push(5);
        loginAgain();
        page(4, message(4));
        show->OnPushReconnecting();
        show->OnPushReloginSuccess();
        recorder.Take();
        page(5, message(4) + "," + message(5));
        page(6, message(4) + "," + message(5) + "," + message(6));
        EXPECT_THAT(recorder.Take(), ElementsAre("messages r u:m u:m"));

        // The page is of a copy of the service that is behind.
        loginAgain();
        page(4, message(4));
        page(4, message(4) + "," + message(3) + "," + message(2) + "," + message(1));
        for (const int id : {5, 6, 7}) push(id);
        EXPECT_THAT(recorder.Take(), ElementsAre("messages r u:m")) << "the new one";
    });
}

}  // namespace
}  // namespace VUMO::ROOM
