// Two users of a room talk to each other through the exported functions, each in a process of his
// own: Bob, the anchor, answers what he hears.

#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <thread>

#include "facade/application.h"
#include "facade/tivora_impl.h"
#include "support/child_process.h"

using namespace VUMO;
using namespace VUMO::TIVORA;
using namespace std::chrono_literals;

namespace {

// The presence of this variable turns a run of this program's first test into Bob. Its value is
// the host of the service that the parent process runs.
constexpr char kPeerVariable[] = "TIVORA_FACADE_PEER";
// Holds the parent's folder, under which Bob logs in a subfolder of his own. RunBob builds a
// string from it unchecked, so it must be set whenever kPeerVariable is.
constexpr char kFolderVariable[] = "TIVORA_FACADE_FOLDER";

// The ID serves as the name too, so User("") lacks both. snprintf cuts an ID that is too long and
// always terminates it.
VumoUser User(const char* id) {
    VumoUser user;
    snprintf(user.userID, sizeof user.userID, "%s", id);
    snprintf(user.userName, sizeof user.userName, "%s", id);
    return user;
}

// --- Bob ---

class Bob : public ICallback,
            public IIMCallback,
            public IReliableMessageCallback,
            public ILivePublisherCallback,
            public IChatRoomCallback {
public:
    // Whatever the result, Bob enters the chat room only once the main room has answered, so his
    // presence in "chat" comes after his login to "room".
    void OnLoginRoom(int, const char*) override {
        VumoTivoraImpl::Get().GetChatRoom().Login("chat");
    }
    // Only the first message of a batch is answered, so the batch must not be empty. "hi" goes
    // back as "got-hi".
    void OnRecvRoomMessage(const ROOM::VumoRoomMessage* messages, unsigned, const char*) override {
        SendRoomMessageEx({}, {}, Got(messages->content).c_str());
    }
    void OnRecvBigRoomMessage(const ROOM::VumoBigRoomMessage* messages, unsigned,
                              const char*) override {
        SendBigRoomMessage({}, {}, Got(messages->content).c_str());
    }
    // The answer goes to the conversation that the message names, so Bob needs no record of the
    // conversations he was put in.
    void OnRecvConversationMessage(const ROOM::VumoConversationMessage* message, const char* id,
                                   const char*) override {
        SendConversationMessage(id, {}, Got(message->content).c_str());
    }
    // Whatever type comes in, the answer has the type "answer", under which the test later fetches
    // it. Talker only logs reliable messages, so the two don't answer each other for ever.
    void OnRecvReliableMessage(const char*, const char*, const char* data, unsigned, const char*,
                               const char*, unsigned long long) override {
        SendReliableMessage("answer", Got(data).c_str());
    }

    // Invites back, and tells the answer as a message.
    void OnJoinLiveRequest(int seq, const char* from, const char*, const char*) override {
        // Accepts with result 0 before inviting the same user in return, so one request from the
        // other side exercises both directions.
        RespondJoinLiveReq(seq, 0);
        InviteJoinLive(from);
    }
    // The text is the result and then the invited user: when "me" accepts, the other side logs
    // "reliable bob invitation 0 me room".
    void OnInviteJoinLiveResponse(int result, const char* from, const char*, int) override {
        SendReliableMessage("invitation", (std::to_string(result) + " " + from).c_str());
    }

    void OnRecvBroadMessage(const ROOM::VumoRoomMessage* messages, unsigned) override {
        SendBroadMessage({}, {}, {}, Got(messages->content).c_str());
    }
    void OnRecvGroupChatMessage(const ROOM::VumoConversationMessage* message,
                                const char* id) override {
        SendGroupChatMessage(id, {}, Got(message->content).c_str());
    }
    // The text steers Bob. "wait" leaves the request open, so that it can still be cancelled;
    // other texts are accepted at once. Either way he asks the caller back with "got-" before the
    // text, and the caller refuses.
    void OnRecvRequestVideoTalk(int seq, const char* from, const char*, const char* text) override {
        if (text != std::string("wait")) TIVORA::RespondVideoTalk(seq, true);
        VumoUser member = User(from);
        RequestVideoTalk(&member, 1, Got(text).c_str());
    }
    // The cancellation is seen only in this process, so a broadcast carries it to the one where
    // the test can wait for it.
    void OnRecvCancelVideoTalk(int, const char*, const char*) override {
        SendBroadMessage({}, {}, {}, "talk cancelled");
    }
    // A refusal by "me" is broadcast as "me is busy", an acceptance as "me talks".
    void OnRecvRespondVideoTalk(int, const char* from, const char*, bool accept) override {
        SendBroadMessage({}, {}, {}, (from + std::string(accept ? " talks" : " is busy")).c_str());
    }

private:
    static std::string Got(const std::string& text) { return "got-" + text; }
};

// Until this process is ended.
void RunBob(const char* host) {
    // The SDK keeps being given this object's address below. It may live on the stack because the
    // function never returns.
    Bob bob;
    SetLogDir((std::string(getenv(kFolderVariable)) + "/bob").c_str());
    SetUseChatRoom(true);
    SetCallback(&bob);
    SetIMCallback(&bob);
    SetReliableMessageCallback(&bob);
    SetLivePublisherCallback(&bob);
    SetChatRoomCallback(&bob);
    SetUser("bob", "Bob");
    SetConfig(("init_domain_name=" + std::string(host)).c_str());
    // InitSDK takes a pointer to non-const bytes, so the constant is copied into a string that may
    // be written to.
    std::string sign = test::Application::kSign;
    InitSDK(107, reinterpret_cast<unsigned char*>(sign.data()), int(sign.size()));
    // Goes to the login object directly, where the role can be passed: Bob enters as the anchor.
    VumoTivoraImpl::Get().GetLogin().Login("room", ROOM::kRoleAnchor, "room");
    // Bob acts only in his callbacks from here on. pause() returns after a handled signal, hence
    // the loop.
    for (;;) pause();
}

// --- Me ---

class Talker : public test::Application,
               public IIMCallback,
               public IRelayCallback,
               public IReliableMessageCallback,
               public ILivePublisherCallback,
               public IChatRoomCallback {
public:
    // The callbacks are set through free functions and hold for the whole process. They are in
    // place before a test calls Init or EnterRoom, so the first events are logged too.
    Talker() {
        SetUseChatRoom(true);
        SetIMCallback(this);
        SetRelayCallback(this);
        SetReliableMessageCallback(this);
        SetLivePublisherCallback(this);
        SetChatRoomCallback(this);
        SetUser("me", "Me");
    }
    ~Talker() {
        // Ends while the Talker part still exists: once this destructor is done, the overrides
        // below can no longer be called. Only then are the pointers to this object withdrawn.
        End();
        SetChatRoomCallback(nullptr);
        SetLivePublisherCallback(nullptr);
        SetReliableMessageCallback(nullptr);
        SetRelayCallback(nullptr);
        SetIMCallback(nullptr);
        // The setting outlives the object, so it is put back for the next test in this process.
        SetUseChatRoom(false);
    }

private:
    // A complete list and a mere change get different names, so a test can wait for the complete
    // one even when it is empty: "all-users 0".
    void OnUserUpdate(const ROOM::VumoUserInfo*, unsigned count,
                      ROOM::VumoUserUpdateType type) override {
        Add(type == ROOM::kUserListFull ? "all-users" : "users", count);
    }
    // Each callback becomes one line of text, its parts in a fixed order, which the tests rebuild
    // with Line. The last argument is left out.
    void OnSendRoomMessage(int error, const char* room, int seq, unsigned long long) override {
        Add("message-sent", error, Text(room), seq);
    }
    void OnRecvRoomMessage(const ROOM::VumoRoomMessage* messages, unsigned count,
                           const char* room) override {
        for (unsigned i = 0; i < count; ++i)
            Add("message", messages[i].userID, messages[i].content, room);
    }
    // Only the number of messages is logged, not their contents.
    void OnGetRoomMessage(int error, const ROOM::VumoRoomMessage*, unsigned count, const char* room,
                          bool) override {
        Add("messages", error, count, Text(room));
    }
    void OnSendBigRoomMessage(int error, const char* room, int seq, const char*) override {
        Add("big-sent", error, Text(room), seq);
    }
    void OnRecvBigRoomMessage(const ROOM::VumoBigRoomMessage* messages, unsigned count,
                              const char* room) override {
        for (unsigned i = 0; i < count; ++i)
            Add("big", messages[i].userID, messages[i].content, room);
    }
    void OnCreateConversation(int error, const char* room, int seq, const char* id) override {
        Add("conversation", error, Text(room), seq, Text(id));
    }
    // There may be no info, as on an error, and then "null" stands for the name.
    void OnGetConversationInfo(int error, const char* room, const char* id,
                               const ROOM::VumoConversationInfo* info, const VumoUser*,
                               unsigned members) override {
        Add("conversation-info", error, Text(room), Text(id), info ? info->name : "null", members);
    }
    void OnSendConversationMessage(int error, const char* room, const char* id, int seq,
                                   unsigned long long) override {
        Add("talk-sent", error, Text(room), Text(id), seq);
    }
    void OnRecvConversationMessage(const ROOM::VumoConversationMessage* message, const char* id,
                                   const char* room) override {
        Add("talk", message->userID, message->content, id, room);
    }
    void OnSendReliableMessage(int error, const char* room, int seq, const char* type,
                               unsigned) override {
        Add("reliable-sent", error, Text(room), seq, Text(type));
    }
    void OnGetReliableMessage(int error, const char* room, int seq, const char* type,
                              const char* data, unsigned, const char*, const char*,
                              unsigned long long) override {
        Add("reliable-got", error, Text(room), seq, Text(type), Text(data));
    }
    // The sender is moved to the front, so lines read "reliable bob answer got-state room"
    // although the room comes first in the arguments.
    void OnRecvReliableMessage(const char* room, const char* type, const char* data, unsigned,
                               const char* from, const char*, unsigned long long) override {
        Add("reliable", from, type, data, room);
    }
    void OnRelay(int error, const char* room, int seq, int type, const char* result) override {
        Add("relay", error, Text(room), seq, type, Text(result));
    }

    void OnInviteJoinLiveResponse(int result, const char* from, const char*, int seq) override {
        Add("invitation", result, Text(from), seq);
    }
    void OnEndJoinLive(int result, int seq, const char* room) override {
        Add("join-end", result, seq, Text(room));
    }

    void OnLoginChatRoom(int error) override { Add("chat-login", error); }
    void OnLogoutChatRoom(int error) override { Add("chat-logout", error); }
    void OnSendBroadMessage(int error, int seq, unsigned long long) override {
        Add("broad-sent", error, seq);
    }
    void OnRecvBroadMessage(const ROOM::VumoRoomMessage* messages, unsigned count) override {
        for (unsigned i = 0; i < count; ++i) Add("broad", messages[i].userID, messages[i].content);
    }
    void OnCreateGroupChat(int error, int seq, const char* id) override {
        Add("group", error, seq, Text(id));
    }
    void OnGetGroupChatInfo(int error, const char* id, const ROOM::VumoConversationInfo* info,
                            const VumoUser*, unsigned members) override {
        Add("group-info", error, Text(id), info ? info->name : "null", members);
    }
    void OnSendGroupChatMessage(int error, const char* id, int seq, unsigned long long) override {
        Add("group-sent", error, Text(id), seq);
    }
    void OnRecvGroupChatMessage(const ROOM::VumoConversationMessage* message,
                                const char* id) override {
        Add("group-message", message->userID, message->content, id);
    }
    void OnSendRequestVideoTalk(int error, int seq) override { Add("talk-asked", error, seq); }
    void OnSendCancelVideoTalk(int error, int seq) override { Add("talk-cancelled", error, seq); }
    void OnSendRespondVideoTalk(int error, int seq) override { Add("talk-answered", error, seq); }
    // Talker refuses every request, which makes Bob broadcast "me is busy".
    void OnRecvRequestVideoTalk(int seq, const char* from, const char*, const char* text) override {
        Add("talk-request", from, text);
        TIVORA::RespondVideoTalk(seq, false);
    }
    // The bool is written as a number: an acceptance by Bob of request 7 reads "talk-answer 7 bob
    // 1".
    void OnRecvRespondVideoTalk(int seq, const char* from, const char*, bool accept) override {
        Add("talk-answer", seq, from, accept);
    }
    void OnChatRoomUserUpdate(const ROOM::VumoUserInfo*, unsigned count,
                              ROOM::VumoUserUpdateType) override {
        Add("chat-users", count);
    }

    // Failed requests can come back without a room or a result. A null char pointer must not be
    // written to a stream, so the word "null" takes its place.
    static const char* Text(const char* text) { return text ? text : "null"; }
};

// Joins the parts with single spaces: the gap is empty before the first part and a space from then
// on. Line("broad-sent 0", 7) gives "broad-sent 0 7".
std::string Line(const auto&... parts) {
    std::ostringstream line;
    const char* gap = "";
    ((line << gap << parts, gap = " "), ...);
    return line.str();
}

TEST(Talk, TwoProcessesExchangeEverything) {
    // The child runs this same test, finds the variable and becomes Bob here. It never gets to the
    // checks below.
    if (const char* host = getenv(kPeerVariable)) return RunBob(host);

    Talker me;
    // Starts this same program, limited to this test, so the filter must follow any change of the
    // test's name. The link is resolved here because, once env runs, /proc/self/exe would name env
    // itself. Declared after me, bob is destroyed first, also when an assertion leaves the test
    // early.
    const test::ChildProcess bob(
        {"env", kPeerVariable + ("=" + me.service.http.Host()),
         kFolderVariable + ("=" + me.dir.Path()), std::filesystem::read_symlink("/proc/self/exe"),
         "--gtest_filter=Talk.TwoProcessesExchangeEverything"},
        "/dev/null");
    me.EnterRoom();
    ChatRoom& chat = VumoTivoraImpl::Get().GetChatRoom();
    // Before the chat login a broadcast still takes a number, and the refusal arrives as its
    // answer. Before InitSDK the same call gives -1 and no number, as the next test checks.
    const int tooEarly = SendBroadMessage({}, {}, {}, "hi");
    EXPECT_TRUE(me.WaitFor(Line("broad-sent", int(ROOM::kRoomNotLoggedIn), tooEarly)));
    chat.Login("chat");
    EXPECT_TRUE(me.WaitFor("chat-login 0"));
    // Waits up to about ten seconds per room until the service lists both users. Anything sent
    // before Bob is there would not get his reply.
    for (const char* room : {"room", "chat"})
        for (int i = 0; i < 1000 && me.service.room.Users(room).size() < 2; ++i)
            std::this_thread::sleep_for(10ms);
    // Without Bob each later wait for a reply would run to its limit, so the test stops here.
    ASSERT_EQ(me.service.room.Users("chat").size(), 2u);
    VumoUser member = User("bob");

    // Each is answered under the number that the call gave.
    int seq = SendRoomMessageEx({}, {}, "hi");
    EXPECT_TRUE(me.WaitFor(Line("message-sent 0 room", seq)));
    EXPECT_TRUE(me.WaitFor("message bob got-hi room"));
    // The history is asked for only after Bob's answer has come, so it holds two messages: "hi"
    // and "got-hi".
    EXPECT_TRUE(GetRoomMessage(ROOM::kPriorityDefault, true, 1, 50));
    EXPECT_TRUE(me.WaitFor("messages 0 2 room"));
    seq = SendBigRoomMessage({}, {}, "hi");
    EXPECT_TRUE(me.WaitFor(Line("big-sent 0 room", seq)));
    EXPECT_TRUE(me.WaitFor("big bob got-hi room"));
    seq = CreateConversation("n", &member, 1);
    EXPECT_TRUE(me.WaitFor(Line("conversation 0 room", seq, "conversation-1")));
    EXPECT_TRUE(GetConversationInfo("conversation-1"));
    // The two members are Bob, who was named, and the user who created the conversation.
    EXPECT_TRUE(me.WaitFor("conversation-info 0 room conversation-1 n 2"));
    seq = SendConversationMessage("conversation-1", {}, "hi");
    EXPECT_TRUE(me.WaitFor(Line("talk-sent 0 room conversation-1", seq)));
    EXPECT_TRUE(me.WaitFor("talk bob got-hi conversation-1 room"));
    seq = SendReliableMessage("t", "state");
    EXPECT_TRUE(me.WaitFor(Line("reliable-sent 0 room", seq, "t")));
    EXPECT_TRUE(me.WaitFor("reliable bob answer got-state room"));
    // Reads back what Bob stored under "answer", so it has to follow the wait for his message.
    seq = GetReliableMessage("answer", 0);
    EXPECT_TRUE(me.WaitFor(Line("reliable-got 0 room", seq, "answer got-state")));
    seq = Relay(ROOM::kRelayDati, "x");
    EXPECT_TRUE(me.WaitFor(Line("relay 0 room", seq, "2 result of x")));
    EXPECT_GT(SendCustomCommand(&member, 1, "jump"), 0);
    // No list with a count of 0 is allowed and takes a number; no list with a count of 1 is
    // refused in the next test.
    EXPECT_GT(SendCustomCommand(nullptr, 0, "to nobody"), 0);
    // The count decides, not the pointer: with 0 nobody is asked, and the request still succeeds.
    seq = RequestVideoTalk(&member, 0, "to nobody");
    EXPECT_TRUE(me.WaitFor(Line("talk-asked 0", seq)));

    // Bob accepts, and invites me. Only the log tells the invitation's number, one of the next.
    const int first = RequestJoinLive();
    // Tries the nine numbers after the request's own, again and again, until Bob reports the
    // acceptance. If first is 7, these are 8 to 16. Wrong guesses do no harm to the test, as their
    // results are ignored.
    for (int i = 0; i < 1000 && me.Count("reliable bob invitation 0 me room") == 0; ++i) {
        for (int next = 1; next < 10; ++next) RespondInviteJoinLiveReq(first + next, 0);
        std::this_thread::sleep_for(10ms);
    }
    // Numbers are answered repeatedly above, yet Bob must have reported the invitation only once.
    EXPECT_EQ(me.Count("reliable bob invitation 0 me room"), 1);
    seq = EndJoinLive("bob");
    EXPECT_TRUE(me.WaitFor(Line("join-end 0", seq, "room")));

    // The same call as the one that came too early now succeeds, since the chat login is done.
    seq = SendBroadMessage({}, {}, {}, "hi");
    EXPECT_TRUE(me.WaitFor(Line("broad-sent 0", seq)));
    EXPECT_TRUE(me.WaitFor("broad bob got-hi"));
    seq = CreateGroupChat("g", &member, 1);
    // The group gets the ID "conversation-1" although the main room already has a conversation of
    // that name.
    EXPECT_TRUE(me.WaitFor(Line("group 0", seq, "conversation-1")));
    EXPECT_TRUE(GetGroupChatInfo("conversation-1"));
    EXPECT_TRUE(me.WaitFor("group-info 0 conversation-1 g 2"));
    seq = SendGroupChatMessage("conversation-1", {}, "hi");
    EXPECT_TRUE(me.WaitFor(Line("group-sent 0 conversation-1", seq)));
    EXPECT_TRUE(me.WaitFor("group-message bob got-hi conversation-1"));

    // Bob accepts, and asks me, who refuses.
    seq = RequestVideoTalk(&member, 1, "now");
    EXPECT_TRUE(me.WaitFor(Line("talk-asked 0", seq)));
    EXPECT_TRUE(me.WaitFor(Line("talk-answer", seq, "bob 1")));
    EXPECT_TRUE(me.WaitFor("talk-request bob got-now"));
    EXPECT_TRUE(me.WaitFor("broad bob me is busy"));
    // Cancelling an answered talk is accepted as a call; the failure comes in the answer, as -1.
    EXPECT_TRUE(CancelVideoTalk(seq));
    EXPECT_TRUE(me.WaitFor(Line("talk-cancelled -1", seq))) << "it is over";
    // Bob leaves "wait" unanswered, so this request is still open when it is cancelled.
    seq = RequestVideoTalk(&member, 1, "wait");
    EXPECT_TRUE(me.WaitFor(Line("talk-asked 0", seq)));
    EXPECT_TRUE(CancelVideoTalk(seq));
    EXPECT_TRUE(me.WaitFor(Line("talk-cancelled 0", seq)));
    EXPECT_TRUE(me.WaitFor("broad bob talk cancelled"));

    chat.Logout();
    EXPECT_TRUE(me.WaitFor("chat-logout 0"));
    // Leaving the chat room must not end the main login: both users are still listed there.
    EXPECT_EQ(me.service.room.Users("room").size(), 2u) << "the main room stays";
}

// A refused request takes no number, and no answer comes.
TEST(Talk, WhatCannotBeSentIsRefused) {
    Talker me;
    EXPECT_EQ(SendBroadMessage({}, {}, {}, "x"), -1) << "no chat room before InitSDK";
    me.EnterRoom();
    // good is initialised first, as noName and endless are copies of it.
    VumoUser good = User("bob"), noID = User(""), noName = good, endless = good;
    noName.userName[0] = 0;
    // Fills the whole array and leaves no terminating zero, so a check that reads on to a zero
    // would run past the field.
    memset(endless.userID, 'x', sizeof endless.userID);
    // The two sides of the limit: 512 characters are sent below, 513 are refused.
    const std::string fits(512, 'x'), tooLong(513, 'x');

    // Takes a number just before the refused calls. The first message sent after them must get the
    // very next one, which proves that none of them used any.
    const int first = RequestJoinLive();
    // The calls run in the order of the list while the table is built. Functions that return a
    // bool have 1 subtracted, so that false becomes -1 like the other refusals and true would show
    // as 0.
    const struct {
        const char* what;
        int answer;
    } refused[] = {
        {"no content", SendRoomMessageEx({}, {}, nullptr)},
        {"long content", SendRoomMessageEx({}, {}, tooLong.c_str())},
        {"no big content", SendBigRoomMessage({}, {}, nullptr)},
        {"long big content", SendBigRoomMessage({}, {}, tooLong.c_str())},
        {"no members", CreateConversation("n", nullptr, 1)},
        {"member without ID", CreateConversation("n", &noID, 1)},
        {"member without name", CreateConversation("n", &noName, 1)},
        {"member without end", CreateConversation("n", &endless, 1)},
        {"no conversation", SendConversationMessage(nullptr, {}, "x")},
        {"no conversation content", SendConversationMessage("c", {}, nullptr)},
        {"no type", SendReliableMessage(nullptr, "x")},
        {"no data", SendReliableMessage("t", nullptr)},
        {"no type to get", GetReliableMessage(nullptr, 0)},
        {"no relay data", Relay(ROOM::kRelayDati, nullptr)},
        {"no command", SendCustomCommand(&good, 1, "")},
        {"no list of receivers", SendCustomCommand(nullptr, 1, "x")},
        {"receiver without end", SendCustomCommand(&endless, 1, "x")},
        {"nobody invited", InviteJoinLive(nullptr)},
        {"nobody left", EndJoinLive(nullptr)},
        {"no broad content", SendBroadMessage({}, {}, {}, nullptr)},
        {"long broad content", SendBroadMessage({}, {}, {}, tooLong.c_str())},
        {"no group members", CreateGroupChat("g", nullptr, 0)},
        {"no group", SendGroupChatMessage(nullptr, {}, "x")},
        {"no one to talk to", RequestVideoTalk(&noID, 1, "x")},
        {"nothing to talk of", RequestVideoTalk(&good, 1, nullptr)},
        {"no group to ask for", GetGroupChatInfo(nullptr) - 1},
        {"no conversation to ask for", GetConversationInfo(nullptr) - 1},
        {"no number to answer", RespondJoinLiveReq(-1, 0) - 1},
        {"no talk to cancel", CancelVideoTalk(0) - 1},
    };
    for (const auto& c : refused) EXPECT_EQ(c.answer, -1) << c.what;

    // Taken before the first message is sent, so that the measured time covers the whole gap
    // between the two.
    const auto begin = std::chrono::steady_clock::now();
    const int sent = SendRoomMessageEx({}, {}, fits.c_str());
    // Getting a number at once also shows that the refused messages above did not count towards
    // the rate limit.
    EXPECT_EQ(sent, first + 1);
    int next;
    while ((next = SendRoomMessageEx({}, {}, "x")) == -1) std::this_thread::sleep_for(5ms);
    // The loop above retries every 5 ms while the rate limit answers -1. These tries take no
    // numbers either, so the accepted message directly follows the first.
    EXPECT_GE(std::chrono::steady_clock::now() - begin, 500ms) << "at most two a second";
    EXPECT_EQ(next, sent + 1);

    // The room refuses the rest: each gets its answer.
    const int relay = Relay(ROOM::kRelayNone, "x");
    // The call itself is accepted and numbered. The error comes back without a room or a result,
    // hence the two "null"s around the number and the type 1.
    EXPECT_TRUE(me.WaitFor(Line("relay", int(ROOM::kRoomBadArgument), "null", relay, "1 null")));
    // A type of 129 characters passes the check on the call, so it gets a number, and the refusal
    // comes as an answer.
    const int reliable = SendReliableMessage(std::string(129, 't').c_str(), "x");
    for (int i = 0; i < 500 && me.LinesOf("reliable-sent").empty(); ++i)
        std::this_thread::sleep_for(10ms);
    // The size must be checked before the first element is read.
    ASSERT_EQ(me.LinesOf("reliable-sent").size(), 1u);
    // Only the beginning is compared; the type at the end of the line is left open.
    EXPECT_TRUE(me.LinesOf("reliable-sent")[0].starts_with(
        Line("reliable-sent", int(ROOM::kRoomBadArgument), "null", reliable)));
    // An unknown number is accepted by the call and then answered with -1 under that same number.
    EXPECT_TRUE(RespondVideoTalk(12345, true));
    EXPECT_TRUE(me.WaitFor("talk-answered -1 12345"));
}

// Else the application would keep users who have left.
TEST(Talk, ARoomWithoutOthersIsTold) {
    Talker me;
    me.Init();
    SetRoomConfig(true, true);
    LoginRoom("room");
    // The full list must be reported even though it has nobody in it.
    EXPECT_TRUE(me.WaitFor("all-users 0"));
}

// For each callback in turn, the SDK is started, made busy and ended from within that callback. No
// further call of it may follow.
TEST(Talk, TheSdkMayEndInsideAnyCallback) {
    Talker me;
    // Sends one request for each callback in the list below, so whichever is hooked has an answer
    // to wait for.
    const std::function<void()> talk = [] {
        SendRoomMessageEx({}, {}, "x");
        SendBroadMessage({}, {}, {}, "x");
        SendReliableMessage("t", "x");
        EndJoinLive("bob");
        VumoUser member = User("bob");
        RequestVideoTalk(&member, 1, "x");
    };
    int logins = 0;
    for (const char* callback :
         {"message-sent", "broad-sent", "reliable-sent", "join-end", "talk-asked"}) {
        SCOPED_TRACE(callback);
        me.Init();
        LoginRoom("room");
        // The log is kept across rounds, so round n waits for the nth login line; otherwise the
        // line of an earlier round would do.
        ASSERT_TRUE(me.WaitFor("login 0 room", ++logins));
        // Shared by the test's thread and the one that runs the callback, hence atomic.
        std::atomic<bool> hasEnded{false};
        me.Inside(callback, [&] {
            // exchange gives the previous value: false on the first call, true if the callback
            // comes again after the end. The requests that follow are still unanswered when
            // UnInitSDK is called, so their answers must not arrive.
            EXPECT_FALSE(hasEnded.exchange(true)) << "called after the end";
            talk();
            UnInitSDK();
        });
        talk();
        for (int i = 0; i < 1000 && !hasEnded; ++i) std::this_thread::sleep_for(10ms);
        EXPECT_TRUE(hasEnded);
        // hasEnded turns true at the start of the hook, so this call may come while the callback
        // is still ending the SDK.
        UnInitSDK();
        // The hook refers to this round's hasEnded, so it is removed before that variable goes
        // away.
        me.Inside(callback, nullptr);
    }
}

}  // namespace
