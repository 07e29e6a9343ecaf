// Users of one room talk to each other, each in a process of his own.
#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <thread>

#include "room/room_fixture.h"
#include "support/child_process.h"

namespace VUMO::ROOM {
namespace {

using testing::IsEmpty;

// If this variable is set, the program is Anna's process, and the value is the host of the service
// she logs in to.
constexpr char kPeerVariable[] = "TIVORA_ROOM_PEER";

// The anchor Anna: answers everything that she hears.
class Anna : public IVumoRoomCallback {
public:
    explicit Anna(IVumoRoom* room) : m_room(room) {}

    void OnRecvRoomMessage(const VumoRoomMessage* messages, unsigned count, const char*) override {
        for (unsigned i = 0; i < count; ++i)
            m_room->SendRoomMessage(1, {}, {}, kPriorityDefault, Got(messages[i].content).c_str());
    }
    // Answers the first message of the call, so there has to be at least one.
    void OnRecvBigRoomMessage(const VumoBigRoomMessage* messages, unsigned, const char*) override {
        m_room->SendBigRoomMessage(2, {}, {}, Got(messages->content).c_str());
    }
    void OnRecvConversationMessage(const VumoConversationMessage* message, const char* id,
                                   const char*) override {
        m_room->SendConversationMessage(3, id, {}, Got(message->content).c_str());
    }
    // Answers under another type than the one heard, which keeps the two counts apart: "t" and
    // "answer" both begin at 1.
    void OnRecvReliableMessage(const char*, const char*, const char* data, unsigned, const char*,
                               const char*, uint64_t) override {
        m_room->SendReliableMessage(4, "answer", Got(data).c_str());
    }
    void OnRecvStreamUpdated(VumoStreamUpdateType type, const VumoStreamInfo* streams, unsigned,
                             const char*) override {
        m_room->UpdateStreamInfo(type, Got(streams->streamID).c_str(), "", "");
    }
    // One request sets off two calls: the consent, which carries the ID that was heard, and an
    // invitation with an ID of Anna's own, for which she passes no buffer.
    void OnRecvRequestJoinLive(const char* id, const char* from, const char*,
                               const char*) override {
        m_room->JoinLiveResult(id, from, true);
        m_room->InviteJoinLive(from, nullptr, 0);
    }
    void OnRecvInviteJoinLive(const char* id, const char* from, const char*, const char*) override {
        m_room->JoinLiveResult(id, from, false);
        m_room->EndJoinLive(from, nullptr, 0);
    }
    void OnRecvCustomCommand(const char*, const char* from, const char*, const char*,
                             const char* content) override {
        m_room->SendCustomCommand(&from, 1, Got(content).c_str(), nullptr, 0);
    }
    void OnRecvRequestVideoTalk(const char* id, const char* from, const char*, const char*,
                                const char* content) override {
        m_room->RespondVideoTalk(id, from, true);
        m_room->RequestVideoTalk(&from, 1, Got(content).c_str(), nullptr, 0);
    }
    // Sends back the ID that was heard, so the other side gets a cancellation with the ID of its
    // own request.
    void OnRecvCancelVideoTalk(const char* id, const char* from, const char*,
                               const char*) override {
        m_room->CancelVideoTalk(id, &from, 1);
    }

private:
    static std::string Got(const std::string& text) { return "got-" + text; }
    IVumoRoom* const m_room;
};

// Until this process is ended.
void RunAnna(const std::string& host) {
    ModuleFixture module(host);
    IVumoRoom* const room = CreateInstance();
    Anna anna(room);
    room->SetCallback(&anna);
    room->LoginRoom("anna", "Anna", kRoleAnchor, "r", "");
    // The answers are given in callbacks; this thread just has to keep the module, the room and
    // anna in existence. pause() can return after a signal, hence the loop.
    for (;;) pause();
}

TEST(RoomTalk, TwoProcessesExchangeEverything) {
    // The same test runs in both processes. In the child the variable is set, so it becomes Anna
    // here and doesn't reach the lines below.
    if (const char* host = getenv(kPeerVariable)) return RunAnna(host);

    RoomFixture fixture;
    auto& service = fixture.service;
    // env sets the variable and then starts this program again with this one test. The link is
    // resolved beforehand because /proc/self/exe, opened by env, would lead to env itself.
    const test::ChildProcess anna({"env", kPeerVariable + ("=" + service.http.Host()),
                                   std::filesystem::read_symlink("/proc/self/exe"),
                                   "--gtest_filter=RoomTalk.TwoProcessesExchangeEverything"},
                                  "/dev/null");
    // Anna must be on the push connection before the first message goes out, since the checks
    // below count on her answers.
    ASSERT_TRUE(service.push.WaitFor(standin::PushServer::kLogin, 1));
    TestRoom me;
    me.Login("r");
    me.recorder.Until("login 0 r");
    IVumoRoom* const room = me.room;
    const char* to[] = {"anna"};
    const VumoUser members[] = {{"anna", "Anna"}};
    // The calls below that take this buffer write their ID into it, so the expected lines are put
    // together after the call.
    char id[64];

    // Whose answer comes first, the service's or Anna's, is open.
    const auto expect = [&](std::initializer_list<std::string> lines) {
        // Until returns whatever came up to its line. If Anna's answer is ahead of the service's,
        // the first wait returns both, and a second wait for the answer would be in vain. The
        // comparison at the end also fails on a line too many.
        std::vector<std::string> heard;
        for (const std::string& line : lines)
            if (std::find(heard.begin(), heard.end(), line) == heard.end())
                for (const std::string& next : me.recorder.Until(line)) heard.push_back(next);
        EXPECT_THAT(heard, testing::UnorderedElementsAreArray(lines));
    };
    room->SendRoomMessage(7, {}, {}, kPriorityDefault, "hi");
    expect({"message sent 0 r 7 1", "messages r anna:got-hi"});
    // Asks from message 1 on and gets both that were sent so far. They have the numbers 1 and 2,
    // which is why "fetched" gets 3 further down.
    room->GetRoomMessage(kPriorityDefault, true, 1, 50);
    expect({"messages got 0 r me:hi anna:got-hi"});
    room->SendBigRoomMessage(8, {}, {}, "hi");
    expect({"big sent 0 r 8 big-1", "big r anna:got-hi"});
    room->CreateConversation(9, "n", members, 1);
    expect({"conversation made 0 r 9 conversation-1"});
    room->GetConversationInfo("conversation-1");
    expect({"conversation 0 r conversation-1 n +anna +me"});
    room->SendConversationMessage(10, "conversation-1", {}, "hi");
    expect({"talk sent 0 r conversation-1 10 1", "talk r conversation-1 anna got-hi"});
    room->SendReliableMessage(11, "t", "state");
    expect({"reliable sent 0 r 11 t 1", "reliable r answer got-state 1 anna"});
    room->GetReliableMessage(12, "answer", 0);
    expect({"reliable got 0 r 12 answer got-state 1 anna"});
    room->Relay(13, kRelayDati, "x");
    expect({"relayed 0 r 13 2 result of x"});

    const int seq = room->UpdateStreamInfo(kStreamAdded, "s", "", "");
    expect({"stream sent 0 r " + std::to_string(seq) + " s", "added r got-s"});
    const int end = room->UpdateStreamInfo(kStreamDeleted, "s", "", "");
    expect({"stream sent 0 r " + std::to_string(end) + " s", "deleted r got-s"});

    room->RequestJoinLive(id, sizeof id);
    expect({"request sent 0 " + std::string(id) + " r", "accepted " + std::string(id) + " anna r",
            "invitation anna-3 anna r"});
    // Anna's IDs run on from one kind of call to the next: 3 for her invitation, 4 for the end, 5
    // for the command, 6 for the video talk. Moving or leaving out one of these steps changes the
    // numbers after it.
    room->InviteJoinLive("anna", id, sizeof id);
    expect({"invitation sent 0 " + std::string(id) + " r", "refused " + std::string(id) + " anna r",
            "end anna-4 anna r"});
    room->SendCustomCommand(to, 1, "jump", id, sizeof id);
    expect({"command sent 0 " + std::string(id) + " r", "command anna-5 anna r got-jump"});
    room->RequestVideoTalk(to, 1, "talk", id, sizeof id);
    expect({"talk request sent 0 " + std::string(id) + " r",
            "talk accepted " + std::string(id) + " anna r", "talk request anna-6 anna r got-talk"});
    room->CancelVideoTalk(id, to, 1);
    expect({"talk cancel sent 0 " + std::string(id) + " r",
            "talk cancel " + std::string(id) + " anna r"});

    // Both sides have to fetch what they hear.
    service.talk.SetPushesNumbersOnly(true);
    room->SendRoomMessage(14, {}, {}, kPriorityDefault, "fetched");
    expect({"message sent 0 r 14 3", "messages r anna:got-fetched"});
    service.room.SetPushing(false);
    room->SendReliableMessage(15, "t", "missed");
    expect({"reliable sent 0 r 15 t 2", "reliable r answer got-missed 2 anna"});
    EXPECT_THAT(me.recorder.Take(), IsEmpty());
}

// TIVORA_ROOM_OUTAGE sets how many seconds everything is away.
TEST(RoomTalk, WhatIsSentDuringAnOutageIsAnsweredOnce) {
    const char* const wanted = getenv("TIVORA_ROOM_OUTAGE");
    const int seconds = wanted ? atoi(wanted) : 2;
    RoomFixture fixture;
    auto& service = fixture.service;
    service.push.SetHeartbeat(0, 120000);
    service.room.SetHeartbeat(2000, 120000);
    TestRoom me;
    me.Login("r");
    me.recorder.Until("login 0 r");

    // Counted up before use, so the numbers start at 1 and can serve as places in the list of
    // answers, where place 0 stays unused.
    int seq = 0;
    std::vector<std::string> heard;
    // Four calls in each round of 50 ms: 500 ms make 10 rounds and 40 numbers. With the default
    // outage of two seconds there are 240 altogether.
    const auto sendFor = [&](int ms) {
        for (int i = 0; i < ms / 50; ++i) {
            me.room->SendRoomMessage(++seq, {}, {}, kPriorityDefault, "m");
            me.room->SendBigRoomMessage(++seq, {}, {}, "b");
            me.room->SendReliableMessage(++seq, "t", "d");
            me.room->Relay(++seq, kRelayDati, "x");
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
    };
    sendFor(500);
    // Asked for before the stop, because the service has to come back at the port that the client
    // knows.
    const int port = service.http.Port();
    service.Stop();
    sendFor(seconds * 1000);
    ASSERT_TRUE(service.Start(port));
    sendFor(500);
    std::vector<int> answers(size_t(seq) + 1);
    const auto isSilent = [&] { return std::count(answers.begin() + 1, answers.end(), 0) == 0; };
    // Sleeps at most 1200 times 50 ms, which is a minute, and ends early once no number is without
    // an answer.
    for (int i = 0; i < 1200 && !isSilent(); ++i) {
        // Finds the number behind the room: in "relayed 0 r 13 2" it starts 3 characters after the
        // place of " r ", and in a line with " null " 6 after. The test for "sent " and "relayed "
        // keeps out lines that answer no call, such as changes of state.
        for (const std::string& line : me.recorder.Take())
            if (const size_t at = line.find(" r "), none = line.find(" null ");
                at != line.npos || none != line.npos)
                if (line.find("sent ") != line.npos || line.starts_with("relayed "))
                    ++answers[size_t(atoi(&line[at != line.npos ? at + 3 : none + 6]))];
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    // Counts the numbers with exactly one answer, so a lost one and one that was answered twice
    // both fail.
    EXPECT_EQ(std::count(answers.begin() + 1, answers.end(), 1), seq);
}

}  // namespace
}  // namespace VUMO::ROOM
