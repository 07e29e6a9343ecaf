// How the lists of streams and users follow the service.
#include "room/room_streams.h"

#include <climits>

#include "room/show_fixture.h"

namespace VUMO::ROOM {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using RoomStreamsTest = ShowTest;
using RoomUsersTest = ShowTest;

// One stream entry as JSON. It belongs to user "a" unless a case names another; with "me" it is
// the logged-in user's own, which the client leaves out of its reports.
std::string Stream(const std::string& id, int version, const char* extra = "",
                   const char* user = "a") {
    return JsonText(
        {{"id_name", user}, {"stream_id", id}, {"stream_ver", version}, {"extra_info", extra}});
}

// Gives the members without braces: Login takes them as they are, while callers that push or
// answer put "{" and "}" around them. An empty list at 10 becomes
// "stream_seq":10,"stream_info":[].
std::string List(const std::vector<std::string>& streams, int seq) {
    std::string text;
    for (const std::string& stream : streams) text += (text.empty() ? "" : ",") + stream;
    return "\"stream_seq\":" + std::to_string(seq) + ",\"stream_info\":[" + text + "]";
}

// Each row starts from a login that knows stream s of version 3 at count 10. A push fits when its
// count is 10 plus the number of its usable streams: 11 for one, 12 for two. A single stream with
// 12 therefore shows a gap, and the list stays as it was.
TEST_F(RoomStreamsTest, PushesFollowTheCount) {
    struct {
        const char* what;
        PushCommand command;
        std::vector<std::string> streams;
        // The row with five entries has 11 because just one of them, u, can be used. INT_MIN is
        // tried because 10 subtracted from it doesn't fit in an int.
        int seq;
        std::vector<std::string> lines;
        // The IDs known afterwards, each after a space, so that the text fits right behind "list 0
        // r". A newer version of s is reported as added, yet s stands here once.
        std::string list;
    } cases[] = {
        {"new one", kPushStreamAdded, {Stream("t", 1)}, 11, {"added r t"}, " s t"},
        {"gap", kPushStreamAdded, {Stream("t", 1)}, 12, {}, " s"},
        {"count far away", kPushStreamAdded, {Stream("t", 1)}, INT_MIN, {}, " s"},
        {"as old as known", kPushStreamAdded, {Stream("s", 3)}, 11, {}, " s"},
        {"newer than known", kPushStreamAdded, {Stream("s", 4)}, 11, {"added r s"}, " s"},
        {"own one", kPushStreamAdded, {Stream("t", 1, "", "me")}, 11, {}, " s"},
        {"unusable ones",
         kPushStreamAdded,
         {Stream("", 1), Stream("t", 1, "", ""), Stream("u", 1), Stream(std::string(512, 'v'), 1),
          "5"},
         11,
         {"added r u"},
         " s u"},
        {"user whose ID has no place in a record",
         kPushStreamAdded,
         {Stream("t", 1, "", std::string(64, 'u').c_str())},
         11,
         {"added r t"},
         " s t"},
        {"one of two is known",
         kPushStreamDeleted,
         {Stream("s", 4), Stream("t", 1)},
         12,
         {"deleted r s t"},
         ""},
        {"none is known", kPushStreamDeleted, {Stream("t", 1)}, 11, {}, " s"},
        {"change", kPushStreamUpdated, {Stream("s", 4, "x")}, 11, {"changed r s=x"}, " s"},
        {"old change", kPushStreamUpdated, {Stream("s", 2, "x")}, 11, {}, " s"},
    };
    for (const auto& c : cases)
        Run([&] {
            Login(List({Stream("s", 3)}, 10));
            Push(c.command, "{" + List(c.streams, c.seq) + "}");
            EXPECT_EQ(recorder.Take(), c.lines) << c.what;
            show->streams.GetCurrentStreamList();
            EXPECT_THAT(recorder.Take(), ElementsAre("list 0 r" + c.list)) << c.what;
            show->OnPushDisconnect();
        });
}

TEST_F(RoomStreamsTest, AFetchedListIsReportedAsChanges) {
    Run([&] {
        // 99 follows none of the counts used here, so the client knows that it missed something
        // and asks for the whole list.
        const auto missPush = [&] { Push(kPushStreamAdded, R"({"stream_seq":99})"); };
        const auto answer = [&](const std::string& contents) {
            requests->AnswerContents(kStreams, "{" + contents + "}");
        };
        Login(List({Stream("s", 3), Stream("t", 3), Stream("u", 3)}, 10));
        missPush();
        // Neither this answer nor the next one, which names another room, may touch the known
        // streams. The missed push after each makes the client ask again.
        requests->Answer(kStreams, kUnreadableAnswer);
        missPush();
        requests->Answer(kStreams, 0, R"({"room_id":"other","push_message":"{\"stream_seq\":1}"})");
        EXPECT_THAT(recorder.Take(), IsEmpty());
        missPush();
        // Compared with the known s, t and u: v is new, u is gone, t has another extra text, s is
        // unchanged, and w is the user's own and left out.
        answer(List({Stream("v", 0), Stream("t", 0, "x"), Stream("s", 0), Stream("w", 0, "", "me")},
                    20));
        EXPECT_THAT(recorder.Take(), ElementsAre("added r v", "deleted r u", "changed r t=x"));
        Push(kPushStreamAdded, "{" + List({Stream("w", 1)}, 21) + "}");
        EXPECT_THAT(recorder.Take(), ElementsAre("added r w"));

        missPush();
        // 22 follows 21, so x is taken at once while the fetch is open. The answer with count 21
        // is then out of date: taking it would drop x, so the client fetches once more.
        Push(kPushStreamAdded, "{" + List({Stream("x", 1)}, 22) + "}");
        answer(List({Stream("w", 1)}, 21));
        EXPECT_THAT(recorder.Take(), ElementsAre("added r x")) << "a push overtook the list";
        // No push came during this second fetch, so its list is taken although 0 is below 22. The
        // IDs go in the order in which they were held: v, t and s from the list, then w and x from
        // pushes.
        answer(List({}, 0));
        EXPECT_THAT(recorder.Take(), ElementsAre("deleted r v t s w x"));

        missPush();
        // 32 doesn't follow 0, so z can't be taken from the push. The list at 31 is applied and
        // reports y, but it is behind 32, so another fetch has to bring z. One list with both
        // would have given a single line.
        Push(kPushStreamAdded, "{" + List({Stream("z", 1)}, 32) + "}");
        answer(List({Stream("y", 0)}, 31));
        answer(List({Stream("y", 0), Stream("z", 0)}, 32));
        EXPECT_THAT(recorder.Take(), ElementsAre("added r y", "added r z"))
            << "a push that came during the fetch isn't in its list";
        EXPECT_THAT(requests->Open(kStreams), IsEmpty());
    });
}

TEST_F(RoomStreamsTest, AFailedListIsAskedForAgainSoon) {
    Run([&] {
        Login(List({}, 10));
        Push(kPushStreamAdded, "{" + List({Stream("t", 1)}, 12) + "}");
        requests->Answer(kStreams, 1000000503);
        EXPECT_THAT(requests->Open(kStreams), IsEmpty()) << "not at once";
    });
    // No push, heartbeat or call comes in between, so this request is the client's own retry.
    ASSERT_TRUE(WaitForRequests(kStreams, 1));
    Run([&] {
        requests->AnswerContents(kStreams, "{" + List({Stream("s", 0), Stream("t", 0)}, 12) + "}");
        EXPECT_THAT(recorder.Take(), ElementsAre("added r s t"));
    });
}

// No list is not an empty list: only that gives up what is known.
TEST_F(RoomStreamsTest, TheListIsThereOrNot) {
    const struct {
        const char* data;
        // The contents must be a text that holds a JSON object with a count or a stream list;
        // whichever is absent or null counts as empty. An empty list gives up s and so gives one
        // line, while anything else gives none.
        bool isList;
    } cases[] = {
        {"{}", false},
        {"[]", false},
        {R"({"push_message":""})", false},
        {R"({"push_message":"no json"})", false},
        {R"({"push_message":"{}"})", false},
        {R"({"push_message":{"stream_info":[]}})", false},
        {R"({"push_message":"{\"stream_seq\":4,\"stream_info\":\"none\"}"})", false},
        {R"({"push_message":"{\"stream_info\":[]}"})", true},
        {R"({"push_message":"{\"stream_seq\":4}"})", true},
        {R"({"push_message":"{\"stream_seq\":4,\"stream_info\":null}"})", true},
    };
    for (const auto& c : cases)
        Run([&] {
            Login(List({Stream("s", 3)}, 10));
            HeartBeat(0, R"({"stream_seq":11})");
            requests->Answer(kStreams, 0, c.data);
            EXPECT_EQ(recorder.Take().size(), c.isList ? 1u : 0u) << c.data;
            show->OnPushDisconnect();
        });
}

// Both sides of every comparison may have that many. What is beyond can't exhaust memory.
TEST_F(RoomStreamsTest, HugeListsAreCompared) {
    constexpr int kCount = StreamTable::kMaxStreams;
    Run([&] {
        std::vector<std::string> streams;
        for (int i = 0; i < kCount; ++i) streams.push_back(Stream(std::to_string(i), 0));
        Login(List(streams, 10));
        // Backwards, nearly every stream stands at another place than the known one, but the same
        // IDs in another order are no change.
        std::reverse(streams.begin(), streams.end());
        HeartBeat(0, R"({"stream_seq":11})");
        requests->AnswerContents(kStreams, "{" + List(streams, 10) + "}");
        EXPECT_THAT(recorder.Take(), IsEmpty());
        Push(kPushStreamUpdated, "{" + List(streams, 10 + kCount) + "}");
        EXPECT_EQ(recorder.Take().size(), 1u);
        // The count follows as it should, so it is the full table that keeps this stream out.
        Push(kPushStreamAdded, "{" + List({Stream("one more", 0)}, 11 + kCount) + "}");
        EXPECT_THAT(recorder.Take(), IsEmpty());
    });
}

std::string Users(std::initializer_list<const char*> ids, int action = kUserAdded) {
    std::vector<JsonObject> users;
    for (const char* id : ids)
        users.push_back({{"id_name", id}, {"action", action}, {"role", kRoleAudience}});
    return JsonText({{"user_list", users}});
}

// The list with further members.
std::string With(std::string list, const std::string& members) {
    // Position 1 is just behind the opening brace, and the comma needs a member after it:
    // {"user_list":[]} with "a":1 becomes {"a":1,"user_list":[]}.
    return list.insert(1, members + ",");
}

TEST_F(RoomUsersTest, PagesAndPushesMakeOneList) {
    Run([&] {
        show->SetRoomConfig(true, true);
        Login();
        // A page of a list at count 7 whose last index is 3. One that ends at 1 makes the client
        // ask from 2 on; one that ends at 3 completes the list.
        const auto page = [&](const std::string& users, int last) {
            requests->Answer(kUsers, 0,
                             With(users, R"("server_user_index":3,"server_user_seq":7,)"
                                         R"("ret_user_index":)" +
                                             std::to_string(last)));
        };
        const auto push = [&](const std::string& users, int seq) {
            Push(kPushUserInfo, With(users, "\"server_user_seq\":" + std::to_string(seq)));
        };
        show->users.GetServerUserList();
        requests->Answer(kUsers, 0x1007);
        EXPECT_THAT(requests->Open(kUsers), IsEmpty());
        HeartBeat(0);
        page(Users({"a", "me", "x"}), 1);
        EXPECT_THAT(requests->Open(kUsers), ElementsAre(R"({"user_index":2,"sort_type":0})"));
        // Pushes between two pages are kept and applied to the complete list: 8 removes x, and 10
        // adds c and y. c is on the second page as well, yet it is listed once.
        push(Users({"x"}, kUserDeleted), 8);
        push(Users({"c", "y"}), 10);
        page(Users({"b", "c"}), 3);
        push(Users({"d"}), 11);
        push(Users({"a", "b"}, kUserDeleted), 13);
        EXPECT_THAT(recorder.Take(),
                    ElementsAre("all users r +a +b +c +y", "users r +d", "users r -a -b"));

        // A push was missed. The fetch fails on its way: the next push tries again, though its
        // number follows the page that came.
        push(Users({"e"}), 20);
        page(Users({"x"}), 1);
        requests->Answer(kUsers, 5);
        push(Users({"f"}), 8);
        page(Users({"x"}), 1);
        page(Users({"y"}), 1);  // would go on for ever
        EXPECT_THAT(requests->Open(kUsers), IsEmpty());
        EXPECT_THAT(recorder.Take(), IsEmpty());

        push(Users({"g"}), 30);
        requests->Answer(kUsers, 0, R"({"server_user_seq":31,"user_list":null})");
        EXPECT_THAT(recorder.Take(), ElementsAre("all users r")) << "everybody left";
    });
}

TEST(RoomUserPage, UsersWithoutARoleAreAudienceUnlessTheAnchor) {
    using AV::CVumoJson;
    UserPage page;
    ASSERT_TRUE(
        ReadUserPage(CVumoJson(R"({"user_list":[{"id_name":"a"},{"id_name":"b"},{"id_name":""},
                      {"id_name":"c","role":1}]})"),
                     "a", page));
    // The entry with the empty ID is dropped. "a" is passed as the anchor's ID and gets that role
    // though its entry names none; c has it from its own entry.
    ASSERT_EQ(page.users.size(), 3u);
    EXPECT_EQ(page.users[0].role, kRoleAnchor);
    EXPECT_EQ(page.users[1].role, kRoleAudience);
    EXPECT_EQ(page.users[2].role, kRoleAnchor);
    // A missing list, or a number in its place, is a failure and not an empty page.
    EXPECT_FALSE(ReadUserPage(CVumoJson("{}"), "a", page));
    EXPECT_FALSE(ReadUserPage(CVumoJson(R"({"user_list":5})"), "a", page));
}

}  // namespace
}  // namespace VUMO::ROOM
