// What the application asks of a room: each request as the service gets it, and its one answer.
#include <limits>

#include "room/show_fixture.h"

namespace VUMO::ROOM {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using RoomRequestsTest = ShowTest;
using Call = std::function<void(VumoRoomShow&)>;

// The contents are JSON text themselves but go in as a string value, so their quotes are escaped
// once more. The cases can therefore write them plainly as raw strings.
std::string Said(int command, const std::string& contents) {
    return JsonText({{"push_subcmd", command}, {"push_message", contents}});
}
// An answer carries its contents as an escaped string too, but without a subcommand.
std::string Contents(const std::string& contents) {
    return JsonText({{"push_message", contents}});
}
// The receivers come as finished JSON objects, with commas between them if there are several, and
// are inserted as they stand. The order of the fields counts, because the tests compare the text
// of the request.
std::string Signal(int command, const std::string& to, const std::string& contents) {
    // JsonText is used just for its escaping here: with the empty key its text starts with {"":
    // and substr(4) cuts off those four characters. What remains is the quoted message and the
    // closing brace, which ends the whole request.
    return R"({"push_subcmd":)" + std::to_string(command) + R"(,"dst_ids":[)" + to +
           R"(],"push_message":)" + JsonText({{"", contents}}).substr(4);
}

// Takes each request through four rounds: answered with success, refused by the service, answered
// while the network is away, and answered after the room was lost. The first three must give one
// line for the request, the last none. The rounds share one row, so its answer has to make sense
// each time it is repeated.
TEST_F(RoomRequestsTest, EachIsSentWholeAndAnsweredOnce) {
    // Left without its closing brace, so that a case can append its own fields and then close the
    // object.
    const std::string from =
        R"({"request_id":"q","room_id":"r","from_userid":"me","from_username":"My Name")";
    // She is the anchor in the login below as well, which is how the join request gets a receiver
    // although its call names nobody.
    const std::string anna = R"({"id_name":"anna"})";
    const auto type = VumoMessageType(1);
    const auto category = VumoMessageCategory(3);
    // The request is compared as whole text, so a field that is left out or sent needlessly shows.
    // The line is what must be reported for code 0, and refused what must be reported for
    // 0x100005, which is 1048581 in decimal. The message ID of the first case is 2^64 - 1, the
    // largest in 64 bits, which would come back changed if it went through a double or a signed
    // type.
    const struct {
        const char* what;
        Call call;
        const char* path;
        std::string request;
        std::string answer;
        const char* line;
        const char* refused;
    } cases[] = {
        {"room message",
         [=](auto& s) { s.messages.SendRoomMessage(type, category, kPriorityDefault, "hi", 7); },
         kMessages,
         Said(3001, R"({"msg_content":"hi","msg_type":1,"msg_category":3,"msg_priority":2})"),
         Contents(R"({"msg_id":18446744073709551615})"), "message sent 0 r 7 18446744073709551615",
         "message sent 1048581 r 7 0"},
        {"history", [](auto& s) { s.messages.GetRoomMessage(kPriorityDefault, false, 9, 20); },
         kMessages, Said(3002, R"({"msg_id":9,"msg_priority":2,"msg_count":20,"sort_type":1})"),
         Contents(R"({"ret_msg_id":5,"server_msg_id":9,"msg_data":[{"id_name":"me",)"
                  R"("msg_content":"own"},{"id_name":"a"},{"id_name":"a","msg_content":"x"}]})"),
         "messages got 0 r me:own a:x and more", "messages got 1048581 r"},
        {"new conversation",
         [](auto& s) {
             // The member without an ID is dropped. The one without a name stays but is sent
             // without nick_name, so three members go in and two come out.
             s.conversations.SendCreateConversation("n", {{"a", "A"}, {"", "B"}, {"b", ""}}, 7);
         },
         kMessages,
         Said(3101,
              R"({"cvst_name":"n","user_ids":[{"id_name":"a","nick_name":"A"},{"id_name":"b"}]})"),
         Contents(R"({"cvst_id":"c"})"), "conversation made 0 r 7 c",
         "conversation made 1048581 r 7 "},
        {"conversation without an ID",
         [](auto& s) {
             // An empty name is left out of the request. The {} that answers it holds no
             // conversation ID, so the call fails with 1048577, or 0x100001, although the service
             // answered 0.
             s.conversations.SendCreateConversation("", {{"a", ""}}, 7);
         },
         kMessages, Said(3101, R"({"user_ids":[{"id_name":"a"}]})"), "{}",
         "conversation made 1048577 r 7 ", "conversation made 1048581 r 7 "},
        {"about a conversation", [](auto& s) { s.conversations.GetConversationInfo("c"); },
         kMessages, Said(3102, R"({"cvst_id":"c"})"),
         Contents(R"({"cvst_name":"n","user_ids":[{"id_name":"a"},{"id_name":""}]})"),
         "conversation 0 r c n +a", "conversation 1048581 r c "},
        {"conversation message",
         [=](auto& s) { s.conversations.SendConversationMessage("c", type, "hi", 7); }, kMessages,
         Said(3105, R"({"cvst_id":"c","msg_type":1,"msg_content":"hi"})"),
         Contents(R"({"msg_id":4})"), "talk sent 0 r c 7 4", "talk sent 1048581 r c 7 0"},
        {"reliable message", [](auto& s) { s.reliableMessages.SendReliableMessage("t", "d", 7); },
         "/tivora/trans", R"({"trans_type":"t","trans_data":"d","trans_subcmd":5001})",
         R"({"trans_type":"t","trans_seq":12})", "reliable sent 0 r 7 t 12",
         "reliable sent 1048581 r 7  0"},
        {"newest reliable message",
         [](auto& s) { s.reliableMessages.GetReliableMessage("t", 12, 7); }, "/tivora/trans",
         R"({"trans_type":"t","trans_local_seq":12,"trans_subcmd":5002})",
         R"({"trans_type":"t","trans_data":"d","trans_seq":13,"trans_idname":"a"})",
         "reliable got 0 r 7 t d 13 a", "reliable got 1048581 r 7   0 "},
        {"relay", [](auto& s) { s.relay.Send(kRelayDati, "d", 7); }, "/tivora/relay",
         R"({"relay_type":"dati","relay_data":"d"})",
         R"({"relay_type":"dati","relay_data":"done"})", "relayed 0 r 7 2 done",
         "relayed 1048581 r 7 1 "},
        {"join request", [](auto& s) { s.signals.RequestJoinLive("q"); }, "/tivora/signal",
         Signal(1001, anna, from + R"(,"to_userid":"anna"})"), "{}", "request sent 0 q r",
         "request sent 1048581 q r"},
        {"join result", [](auto& s) { s.signals.JoinLiveResult("q", "anna", false); },
         "/tivora/signal", Signal(1002, anna, from + R"(,"to_userid":"anna","result":0})"), "{}",
         "result sent 0 q r", "result sent 1048581 q r"},
        {"invitation", [](auto& s) { s.signals.InviteJoinLive("anna", "q"); }, "/tivora/signal",
         Signal(1003, anna, from + R"(,"to_userid":"anna"})"), "{}", "invitation sent 0 q r",
         "invitation sent 1048581 q r"},
        {"end", [](auto& s) { s.signals.EndJoinLive("anna", "q"); }, "/tivora/signal",
         Signal(1004, anna, from + R"(,"to_userid":"anna"})"), "{}", "end sent 0 q r",
         "end sent 1048581 q r"},
        {"custom command",
         [](auto& s) {
             // Empty receivers are dropped but repeated ones are kept, so these three become two
             // entries for anna in dst_ids.
             s.signals.SendCustomCommand({"anna", "", "anna"}, "c", "q");
         },
         "/tivora/signal", Signal(1005, anna + "," + anna, from + R"(,"custom_content":"c"})"),
         "{}", "command sent 0 q r", "command sent 1048581 q r"},
        {"video talk", [](auto& s) { s.signals.RequestVideoTalk({"anna"}, "c", "q"); },
         "/tivora/signal",
         Signal(
             1005, anna,
             from + R"(,"custom_content":"{\"command\":\"RequestVideoTalk\",\"content\":\"c\"}"})"),
         "{}", "talk request sent 0 q r", "talk request sent 1048581 q r"},
        {"cancelled talk", [](auto& s) { s.signals.CancelVideoTalk({"anna"}, "q"); },
         "/tivora/signal",
         Signal(1005, anna, from + R"(,"custom_content":"{\"command\":\"CancelVideoTalk\"}"})"),
         "{}", "talk cancel sent 0 q r", "talk cancel sent 1048581 q r"},
        {"accepted talk", [](auto& s) { s.signals.RespondRequestVideoTalk("q", "anna", true); },
         "/tivora/signal",
         Signal(1005, anna,
                from + R"(,"custom_content":"{\"command\":\"RespondVideoTalk\",\"content\":1}"})"),
         "{}", "talk response sent 0 q r", "talk response sent 1048581 q r"},
    };
    Run([&] {
        // The anchor has to be known before the cases start, since RequestJoinLive takes its
        // receiver from there.
        Login(R"("anchor_info":{"anchor_id_name":"anna"})");
        for (const auto& c : cases) {
            SCOPED_TRACE(c.what);
            c.call(*show);
            // Exactly one request may be open on the path, so this also fails if an earlier round
            // left one behind.
            EXPECT_THAT(requests->Open(c.path), ElementsAre(c.request));
            requests->Answer(c.path, 0, c.answer);
            EXPECT_THAT(recorder.Take(), ElementsAre(c.line));

            c.call(*show);
            // The same contents come with a failure this time and must not get through: the room
            // message reports ID 0 and not the one in the answer, and the relay reports type 1,
            // that of kRelayNone, with empty data.
            requests->Answer(c.path, 0x100005, c.answer);
            EXPECT_THAT(recorder.Take(), ElementsAre(c.refused));

            // The room lasts, though its session is a new one by now.
            c.call(*show);
            // The request is still open when the network goes. Its line is expected between state
            // 2 and state 3, so the answer is passed on at once and not held back until the room
            // has logged in again.
            show->HandleNetTypeDidChange(kNetTypeNone);
            requests->Answer(c.path, 0, c.answer);
            show->HandleNetTypeDidChange(kNetLine);
            AnswerLogin(R"("session_id":6)");
            show->OnPushLogin(true);
            EXPECT_THAT(recorder.Take(),
                        ElementsAre("state 2 0 r", c.line, "state 3 0 r", "state 4 0 r"));

            c.call(*show);
            // A lost push connection ends the room with state 1 and code 102. The answer that
            // follows belongs to a room that is gone, so it must not reach the application, not
            // even as a failure.
            show->OnPushDisconnect();
            requests->Answer(c.path, 0, c.answer);
            EXPECT_THAT(recorder.Take(), ElementsAre("state 1 102 r")) << "nothing afterwards";
            // Drops whatever is still open, so that the next case finds its own request alone on
            // the path. That case needs a room again, hence the login.
            requests->Forget();
            Login(R"("anchor_info":{"anchor_id_name":"anna"})");
        }
    });
}

// These calls get their callback before they return, without waiting for the service. The lines
// print null for the room, whereas a refusal by the service names the room r, so the two kinds can
// be told apart.
TEST_F(RoomRequestsTest, WhatCannotBeSentIsRefused) {
    // In bad, 0xC3 opens a sequence of two bytes, but a bracket can't be the second of them. The
    // lengths 513, 129 and 10241 are one more than 512, 128 and 10240, so a check that let a
    // single byte too many through would fail here.
    const std::string bad = "\xC3(", tooLong(513, 'x'), longType(129, 'x'), longData(10241, 'x'),
                      longID(64, 'x');
    const struct {
        const char* what;
        Call call;
        std::string line;
    } cases[] = {
        {"empty", [](auto& s) { s.messages.SendRoomMessage({}, {}, {}, "", 7); },
         "message sent 106 null 7 0"},
        {"513 bytes", [&](auto& s) { s.messages.SendRoomMessage({}, {}, {}, tooLong, 7); },
         "message sent 106 null 7 0"},
        {"no UTF-8", [&](auto& s) { s.messages.SendRoomMessage({}, {}, {}, bad, 7); },
         "message sent 106 null 7 0"},
        {"no messages", [](auto& s) { s.messages.GetRoomMessage({}, true, 1, 0); },
         "messages got 106 null"},
        {"no members", [](auto& s) { s.conversations.SendCreateConversation("n", {}, 7); },
         "conversation made 106 null 7 null"},
        {"an ID without its end",
         [&](auto& s) {
             // The ID is refused and not shortened, since a shortened one could be that of another
             // user.
             s.conversations.SendCreateConversation("n", {{longID, ""}}, 7);
         },
         "conversation made 106 null 7 null"},
        {"no conversation", [](auto& s) { s.conversations.GetConversationInfo(""); },
         "conversation 106 null  null"},
        {"512 bytes, which arrive as none",
         [&](auto& s) { s.conversations.SendConversationMessage("c", {}, tooLong.substr(1), 7); },
         "talk sent 106 null c 7 0"},
        {"513 bytes", [&](auto& s) { s.bigRoom.SendBigRoomMessage({}, {}, tooLong, 7); },
         "big sent 106 null 7 null"},
        {"no data", [](auto& s) { s.reliableMessages.SendReliableMessage("t", "", 7); },
         "reliable sent 105 null 7 null 0"},
        {"long type", [&](auto& s) { s.reliableMessages.SendReliableMessage(longType, "d", 7); },
         "reliable sent 106 null 7 null 0"},
        {"long data", [&](auto& s) { s.reliableMessages.SendReliableMessage("t", longData, 7); },
         "reliable sent 106 null 7 null 0"},
        {"no type", [](auto& s) { s.reliableMessages.GetReliableMessage("", 1, 7); },
         "reliable got 106 null 7 null null 0 null"},
        {"relay of no type", [](auto& s) { s.relay.Send(kRelayNone, "d", 7); },
         "relayed 106 null 7 1 null"},
        {"relay of nothing", [](auto& s) { s.relay.Send(kRelayDati, "", 7); },
         "relayed 106 null 7 2 null"},
        {"no receiver", [](auto& s) { s.signals.InviteJoinLive("", "q"); },
         "invitation sent 106 q null"},
        {"no request", [](auto& s) { s.signals.JoinLiveResult("", "a", true); },
         "result sent 106  null"},
        {"no receivers",
         [](auto& s) {
             // Empty receivers are dropped as in a good request, but here nobody is left, and that
             // is an error.
             s.signals.SendCustomCommand({"", ""}, "c", "q");
         },
         "command sent 106 q null"},
        {"no UTF-8", [&](auto& s) { s.signals.SendCustomCommand({"a"}, bad, "q"); },
         "command sent 106 q null"},
        {"nothing published",
         [](auto& s) { s.ownStreams.UpdateStreamInfo(kStreamDeleted, "s", "", "", 7); },
         "stream sent 106 null 7 s"},
        {"nothing published", [](auto& s) { s.ownStreams.UpdateStreamExtraInfo("s", "", 7); },
         "extra sent 106 null 7 s"},
    };
    Run([&] {
        Login();
        // The list of open requests starts empty. The single request found on the signal path
        // further down therefore also proves that the refused signal calls sent nothing.
        requests->Forget();
        for (const auto& c : cases) {
            c.call(*show);
            EXPECT_THAT(recorder.Take(), ElementsAre(c.line)) << c.what;
        }
        // This login named no anchor. Unlike an invitation without a receiver, the request still
        // goes out, just without dst_ids and to_userid.
        show->signals.RequestJoinLive("q");
        EXPECT_THAT(requests->Open("/tivora/signal"),
                    ElementsAre(R"({"push_subcmd":1001,"push_message":"{\"request_id\":\"q\",)"
                                R"(\"room_id\":\"r\",\"from_userid\":\"me\",)"
                                R"(\"from_username\":\"My Name\"}"})"))
            << "the service knows the anchor";
        requests->Forget();

        // From here on the arguments are good, but the push connection is being made again. The
        // calls fail at once with 105 instead of waiting for it, and the line about the state
        // itself is thrown away first.
        show->OnPushReconnecting();
        recorder.Take();
        show->messages.SendRoomMessage({}, {}, {}, "hi", 7);
        show->signals.InviteJoinLive("a", "q");
        EXPECT_THAT(recorder.Take(),
                    ElementsAre("message sent 105 null 7 0", "invitation sent 105 q null"));
        // A refused call must not be kept for later either, as the application has already been
        // told that it failed.
        for (const char* path : {kMessages, "/tivora/signal", "/tivora/relay", "/tivora/trans"})
            EXPECT_THAT(requests->Open(path), IsEmpty()) << path;
    });
}

// The application ends the room, or begins another, in the callback that it just got.
TEST_F(RoomRequestsTest, ARoomMayEndInsideEveryCallback) {
    // The events build on number 10: a pushed change or a heartbeat with 11 is newer than what the
    // room has.
    const std::string stream = R"("stream_seq":10,"stream_info":[{"id_name":"a","stream_id":"s"},)"
                               R"({"id_name":"me","stream_id":"own"}])";
    // Each event must set off at least one callback, or the ending would not run and the count
    // below would fail. The first event is the push login that completes the login; the others
    // start in a finished one.
    const std::function<void()> events[] = {
        [&] { show->OnPushLogin(true); },
        [&] {
            // The heartbeat names a newer number than the room has, which makes it ask for the
            // stream list. The answer both lacks stream s and brings stream t.
            HeartBeat(0, R"({"stream_seq":11})");
            requests->AnswerContents(
                kStreams, R"({"stream_seq":11,"stream_info":[{"id_name":"b","stream_id":"t"}]})");
        },
        [&] { HeartBeat(0x100069); },
        [&] { HeartBeat(0x10008D); },
        [&] { show->OnPushReconnecting(); },
        [&] { show->OnPushDisconnect(); },
        [&] { show->HandleNetTypeDidChange(kNetTypeNone); },
        [&] { show->HandleNetTypeDidChange(kNetLine); },
        [&] {
            // 0x1007D1 makes the room log in again by itself, so a login answer and a push login
            // follow without the application having asked.
            HeartBeat(0x1007D1);
            AnswerLogin(R"("stream_seq":12)");
            show->OnPushLogin(true);
        },
        [&] { show->streams.GetCurrentStreamList(); },
        [&] {
            Push(kPushStreamAdded,
                 R"({"stream_seq":11,"stream_info":[{"id_name":"b","stream_id":"t"}]})");
        },
        [&] { Push(kPushRoomMessage, R"({"msg_data":[{"id_name":"b","msg_content":"m"}]})"); },
        [&] {
            // Here the callback is that of a request, and one that fails.
            show->bigRoom.SendBigRoomMessage({}, {}, "m", 1);
            requests->Answer("/tivora/bigim", 0x1007);
        },
        [&] {
            show->ownStreams.UpdateStreamInfo(kStreamAdded, "x", "", "", 1);
            requests->Answer(kStreams, 0);
        },
    };
    // Neither ending leaves a finished login: after the first there is no room, and after the
    // second the login to the other room is still unanswered.
    const std::function<void()> endings[] = {
        [&] { show->Uninit(); },
        [&] { show->LoginRoom("me", kRoleAudience, "another", ""); },
    };
    for (const auto& ending : endings)
        for (size_t i = 0; i < std::size(events); ++i)
            Run([&] {
                AskLogin();
                AnswerLogin(stream);
                // Event 0 is this very call, so its round has to stop one step earlier.
                if (i > 0) show->OnPushLogin(true);
                recorder.Take();
                // Runs within the callback that the recorder is noting down. It is cleared before
                // the ending, so that a callback set off by the ending can't start it a second
                // time.
                recorder.inside = [&] {
                    recorder.inside = nullptr;
                    ending();
                };
                events[i]();
                // The callback that ended the room must be the last one, even where the event had
                // more to report.
                EXPECT_EQ(recorder.Take().size(), 1u) << "event " << i;
                EXPECT_FALSE(show->IsLoggedIn());
                // The next round has to start from a fresh show, whichever ending ran. After the
                // first ending this is a second Uninit in a row, which therefore has to be
                // harmless.
                recorder.inside = nullptr;
                show->Uninit();
                requests->Forget();
                Init();
            });
}

}  // namespace
}  // namespace VUMO::ROOM
