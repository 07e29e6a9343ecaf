#include "room/room_answers.h"

#include <gmock/gmock.h>

#include "tivora/room_types.h"

namespace VUMO::ROOM {
namespace {

using AV::CVumoJson;

TEST(RoomAnswers, ResultTellsWhereARequestFailed) {
    struct {
        const char* what;
        int error;
        const char* body;
        int result;
    } cases[] = {
        {"success", 0, R"({"code":0,"data":{}})", 0},
        {"no code", 0, "{}", 0},
        {"empty", 0, "", 0},
        {"transport", 7, R"({"code":5})", 0x1007},
        {"HTTP status", 1000000404, R"({"code":5})", 1000000404},
        {"service", 0, R"({"code":201})", 1048777},
        {"service, as text", 0, R"( {"code":"5"})", 0x100005},
        {"service, below 0", 0, R"({"code":-5})", -5},
        {"page of a proxy", 0, "<html>", 0x100001},
        {"no object", 0, "[1]", 0x100001},
        {"cut", 0, R"({"code":0,"da)", 0x100001},
    };
    for (const auto& c : cases) {
        const std::string body = c.body;
        EXPECT_EQ(ReadAnswer(c.error, &body).result, c.result) << c.what;
    }
    EXPECT_EQ(ReadAnswer(0, nullptr).result, 0);
}

TEST(RoomAnswers, LoginSkipsWhatItCannotUse) {
    const auto stream = [](const std::string& user, const std::string& id) {
        return R"({"id_name":")" + user + R"(","stream_id":")" + id + R"(","stream_ver":3},)";
    };
    const std::string text = R"({"ret_timestamp":5000,"stream_info":[)" + stream("", "a") +
                             stream("u", std::string(512, 'x')) +
                             stream(std::string(511, 'u'), "b") + R"(7],"push_servers":[
        {"push_ip":"","push_port":1},{"push_ip":"h","push_port":0},{"push_ip":"h","push_port":"80"}]})";
    const RoomLoginRsp rsp = ReadLogin(CVumoJson(text.c_str()), 6000);
    ASSERT_EQ(rsp.streams.size(), 1u);
    EXPECT_EQ(rsp.streams[0].streamID, "b");
    EXPECT_EQ(rsp.streams[0].version, 3);
    EXPECT_EQ(rsp.pushServers, std::vector<PushServer>({{"h", 80}}));
    EXPECT_EQ(rsp.serverClockOffsetMs, -1000);
    EXPECT_EQ(ReadLogin(CVumoJson("{}"), 6000).serverClockOffsetMs, 0);
}

// No list is not an empty list: only that gives up what is known.
TEST(RoomAnswers, StreamListIsThereOrNot) {
    struct {
        const char* data;
        bool isList;
        size_t streams;
    } cases[] = {
        {"{}", false, 0},
        {"[]", false, 0},
        {R"({"push_message":""})", false, 0},
        {R"({"push_message":"no json"})", false, 0},
        {R"({"push_message":"{\"stream_seq\":4}"})", false, 0},
        {R"({"push_message":{"stream_info":[]}})", false, 0},
        {R"({"push_message":"{\"stream_info\":\"none\"}"})", false, 0},
        {R"({"push_message":"{\"stream_info\":[]}"})", true, 0},
        {R"({"push_message":"{\"stream_info\":[{\"id_name\":\"u\",\"stream_id\":\"s\"}]}"})", true,
         1},
    };
    for (const auto& c : cases) {
        StreamListRsp rsp;
        EXPECT_EQ(ReadStreamList(CVumoJson(c.data), rsp), c.isList) << c.data;
        EXPECT_EQ(rsp.streams.size(), c.streams) << c.data;
    }
}

TEST(RoomAnswers, UsersWithoutARoleAreAudienceUnlessTheAnchor) {
    UserListRsp rsp;
    ASSERT_TRUE(
        ReadUserList(CVumoJson(R"({"user_list":[{"id_name":"a"},{"id_name":"b"},{"id_name":""},
                      {"id_name":"c","role":1}]})"),
                     "a", rsp));
    ASSERT_EQ(rsp.users.size(), 3u);
    EXPECT_EQ(rsp.users[0].role, kRoleAnchor);
    EXPECT_EQ(rsp.users[1].role, kRoleAudience);
    EXPECT_EQ(rsp.users[2].role, kRoleAnchor);
    EXPECT_FALSE(ReadUserList(CVumoJson("{}"), "a", rsp));
    EXPECT_FALSE(ReadUserList(CVumoJson(R"({"user_list":5})"), "a", rsp));
}

}  // namespace
}  // namespace VUMO::ROOM
