#include "room/room_answers.h"

#include <gmock/gmock.h>

#include "room/room_streams.h"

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
    const CVumoJson data(text.c_str());
    const StreamList streams = ReadStreams(data["stream_info"], {.hasVersions = true});
    ASSERT_EQ(streams.size(), 1u);
    EXPECT_EQ(streams[0].streamID, "b");
    EXPECT_EQ(streams[0].version, 3);
    const RoomLoginRsp rsp = ReadLogin(data, 6000);
    EXPECT_EQ(rsp.pushServers, std::vector<PushServer>({{"h", 80}}));
    EXPECT_EQ(rsp.serverClockOffsetMs, -1000);
    EXPECT_EQ(ReadLogin(CVumoJson("{}"), 6000).serverClockOffsetMs, 0);
}

}  // namespace
}  // namespace VUMO::ROOM
