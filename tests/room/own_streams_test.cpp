/*
 * Checks how the user's own streams are announced to the room service and withdrawn again,
 * including retries, the order of requests and the comparison with the room's list after a login.
 * The tests call ownStreams as the application would, look at the requests still open, answer the
 * oldest one and compare what the recorder heard. Take() empties the recorder, so each comparison
 * covers what happened since the last one.
 */
#include "room/own_streams.h"

#include "room/show_fixture.h"

namespace VUMO::ROOM {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class OwnStreamsTest : public ShowTest {
protected:
    static std::string Add(const std::string& id) { return Request(2001, id); }
    static std::string Delete(const std::string& id) { return Request(2002, id); }
    static std::string Request(int command, const std::string& id) {
        return JsonText(RequestMembers(command, {{"stream_id", id}}));
    }
    void Publish(const char* id, int seq = 1) {
        show->ownStreams.UpdateStreamInfo(kStreamAdded, id, "", "", seq);
    }
    void Withdraw(const char* id, int seq = 2) {
        show->ownStreams.UpdateStreamInfo(kStreamDeleted, id, "", "", seq);
    }
    // The push_message is JSON inside a JSON string, hence the escaped quotes.
    void Answer(int result = 0) {
        requests->Answer(kStreams, result, R"({"push_message":"{\"stream_ver\":1}"})");
    }
    // The heartbeat's error makes the room log in by itself, without the application asking. The
    // new login's answer then carries the given streams as the room's list, and the push login
    // completes it.
    void LoginAgain(const std::string& streams) {
        HeartBeat(0x1007D1);
        AnswerLogin(R"("stream_seq":20,"stream_info":[)" + streams + "]");
        show->OnPushLogin(true);
    }
    // The name "me" marks the entry as the user's own; other entries in the room's list belong to
    // others.
    static std::string Mine(const char* id) {
        return JsonText({{"id_name", "me"}, {"stream_id", id}});
    }
    std::vector<std::string> Open() const { return requests->Open(kStreams); }
};

TEST_F(OwnStreamsTest, FailuresOnTheWayAreSentAgainAndRefusalsReported) {
    const struct {
        int error;
        // Whether the request is sent again when the timer fires. If so, the application hears of
        // the final success alone, not of the failure before it.
        bool isRetried;
    } cases[] = {{0x1007, true},    {0x100000 | 201, true},    {-1, true},
                 {-2, true},        {1000000503, true},        {1000000404, false},
                 {0x100001, false}, {kUnreadableAnswer, false}};
    for (const auto& c : cases)
        Run([&] {
            SCOPED_TRACE(c.error);
            Login();
            Publish("s");
            Answer(c.error);
            EXPECT_THAT(Open(), IsEmpty()) << "not at once";
            show->ownStreams.OnTimer(1);
            EXPECT_EQ(Open().size(), c.isRetried ? 1u : 0u);
            if (c.isRetried) Answer();
            const std::string result = std::to_string(c.isRetried ? 0 : c.error);
            EXPECT_THAT(recorder.Take(), ElementsAre("stream sent " + result + " r 1 s"));
            // Ends the connection so that the next case starts from a fresh login.
            show->OnPushDisconnect();
        });
}

TEST_F(OwnStreamsTest, TellWhoseAStreamIs) {
    Run([&] {
        Login(R"("stream_seq":10,"stream_info":[{"id_name":"a","stream_id":"theirs"}])");
        Publish("mine");
        requests->Answer(kStreams, 0, R"({"push_message":"{\"stream_sid\":\"gid\"}"})");
        EXPECT_TRUE(show->streams.IsRoomStream("theirs"));
        EXPECT_FALSE(show->streams.IsRoomStream("mine"));
        EXPECT_TRUE(show->ownStreams.IsSelfStream("mine"));
        EXPECT_FALSE(show->ownStreams.IsSelfStream("theirs"));
        // The id comes from the stream_sid in the answer to the publishing; a stream that is not
        // the user's own has none.
        EXPECT_EQ(show->ownStreams.GetStreamGID("mine"), "gid");
        EXPECT_EQ(show->ownStreams.GetStreamGID("theirs"), "");
    });
}

TEST_F(OwnStreamsTest, RequestsForOneStreamTakeEffectInTheirOrder) {
    Run([&] {
        Login();
        Publish("s", 1);
        Withdraw("s", 2);
        Publish("other", 3);
        Publish("s", 4);
        // The withdrawal and the second publishing of "s" wait for the request before them, while
        // "other" does not depend on "s" and goes out at once.
        EXPECT_THAT(Open(), ElementsAre(Add("s"), Add("other")));
        Answer();
        EXPECT_THAT(Open(), ElementsAre(Add("other"), Delete("s")));
        Answer();
        Answer();
        EXPECT_THAT(Open(), ElementsAre(Add("s")));
        Answer();
        // The reports follow the answers, not the calls: 3 comes before 2 because "other" was
        // answered before the withdrawal of "s" was.
        EXPECT_THAT(recorder.Take(), ElementsAre("stream sent 0 r 1 s", "stream sent 0 r 3 other",
                                                 "stream sent 0 r 2 s", "stream sent 0 r 4 s"));

        show->ownStreams.UpdateStreamExtraInfo("s", "", 5);
        // The empty text has to be written out, since it is what clears the extra info.
        EXPECT_THAT(Open(),
                    ElementsAre(JsonText(RequestMembers(
                        2003, {{"stream_id", "s"}, {"extra_info", "", JsonEmpty::kWritten}}))));
        Answer();
        EXPECT_THAT(recorder.Take(), ElementsAre("extra sent 0 r 5 s"));
        // Each success counts as a change of the room's list.
        Push(kPushStreamAdded,
             R"({"stream_seq":16,"stream_info":[{"id_name":"a","stream_id":"x"}]})");
        // Five requests have succeeded above and take up the five numbers before 16, so the push
        // is the next change and is reported directly.
        EXPECT_THAT(recorder.Take(), ElementsAre("added r x"));
    });
}

TEST_F(OwnStreamsTest, ALoginAgainCorrectsTheRoomsList) {
    Run([&] {
        Login();
        // Each name tells what becomes of the stream: it stays in the room's list, is missing
        // there, has a withdrawal that fails at first, or is withdrawn after being published
        // twice.
        for (const char* id : {"kept", "lost", "leaving", "again"}) {
            Publish(id);
            Answer();
        }
        recorder.Take();
        Publish("again");  // once more, as after another way of reconnecting
        Answer();
        show->OnPushReconnecting();
        // Withdrawn while the push connection is away, so the requests are held back until it has
        // returned and a heartbeat was answered.
        Withdraw("leaving");
        Withdraw("again", 3);
        show->OnPushReloginSuccess();
        requests->Answer(kHeartBeat, 0);
        EXPECT_THAT(Open(), ElementsAre(Delete("leaving"), Delete("again"))) << "waited";
        // Answers "leaving" with an error that is retried, so its withdrawal is still due at the
        // next login, while the one of "again" succeeds.
        Answer(0x1007);
        Answer();
        recorder.Take();

        LoginAgain(Mine("kept") + "," + Mine("ghost") + "," + Mine("leaving"));
        // The pending withdrawal goes first. Then "lost" is published anew because the list lacks
        // it, and "ghost" is withdrawn because the user never published it. "kept" needs nothing,
        // and "again" must not return.
        EXPECT_THAT(Open(), ElementsAre(Delete("leaving"), Add("lost"), Delete("ghost")));
        Answer();
        Answer();
        Answer();
        // The repeated withdrawal keeps its number 2; the corrections, which no call asked for,
        // carry 101 and 102.
        EXPECT_THAT(recorder.Take(),
                    ElementsAre("state 4 0 r", "stream sent 0 r 2 leaving",
                                "stream sent 0 r 101 lost", "stream sent 0 r 102 ghost"));
        // The list now agrees with the user's streams, so no request follows.
        LoginAgain(Mine("kept") + "," + Mine("lost"));
        EXPECT_THAT(Open(), IsEmpty());

        show->HandleNetTypeDidChange(kNetTypeNone);
        recorder.Take();
        AskLogin();
        // This time "kept" is missing, and it is published again although the application itself
        // asked for the login. Its request is still unanswered, so the recorder has the login
        // alone.
        AnswerLogin(R"("stream_seq":20,"stream_info":[)" + Mine("lost") + "]");
        show->OnPushLogin(true);
        EXPECT_THAT(Open(), ElementsAre(Add("kept"))) << "the application's login";
        EXPECT_THAT(recorder.Take(), ElementsAre("login 0 r"));
    });
}

}  // namespace
}  // namespace VUMO::ROOM
