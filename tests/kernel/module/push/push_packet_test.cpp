/*
 * Checks the bytes of push packets in both directions against texts written by hand. A packet is a
 * marker byte, the head's length in two bytes and the body's in four, high byte first, then head,
 * body and a closing marker.
 */
#include "kernel/module/push/push_packet.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

namespace VUMO::ROOM {
namespace {

using Status = PushPacket::Status;

// The head in protobuf form, a tag byte before each value. 10000 takes two bytes: 0x90 0x4E is
// 0x10 + (0x4E << 7) = 16 + 9984.
const std::string kHead = "\x08\x01\x10\x02\x18\x03\x20\x90\x4E\x28\x07\x30\x05"s;
// The suffix s keeps the zero bytes, at which a plain literal would end.
const std::string kHeartbeat = "\0\0\x0D\0\0\0\0"s + kHead + "\x01";

proto_vpush::Head HeartbeatHead() {
    proto_vpush::Head head;
    head.set_appid(1);
    head.set_uid(2);
    head.set_session_id(3);
    head.set_kind(10000);
    head.set_cmd(7);
    head.set_seq(5);
    return head;
}

TEST(PushPacket, WritesWhatTheServerReads) {
    const proto_vpush::CmdHeartBeatReq empty;
    EXPECT_EQ(WritePushPacket(HeartbeatHead(), nullptr), kHeartbeat);
    // A message without fields writes the same bytes as no message.
    EXPECT_EQ(WritePushPacket(HeartbeatHead(), &empty), kHeartbeat);

    proto_vpush::CmdLogoutReq logout;
    // A field set to 0 is still written, as 08 00, hence the body length of 2.
    logout.set_reason(0);
    EXPECT_EQ(WritePushPacket(HeartbeatHead(), &logout),
              "\0\0\x0D\0\0\0\x02"s + kHead + "\x08\0\x01"s);
}

TEST(PushPacket, Reads) {
    const std::string withBody = "\0\0\x0D\0\0\0\x02"s + kHead + "ab\x01";
    struct {
        const char* what;
        std::string bytes;
        // Incomplete means that more bytes may help, bad that they cannot. An announced 4 GB is
        // bad at once, so a reader does not go on collecting.
        Status status;
        std::string body;
    } cases[] = {
        {"whole", withBody, Status::kWhole, "ab"},
        {"more behind it", withBody + kHeartbeat, Status::kWhole, "ab"},
        {"other markers", "x" + withBody.substr(1, withBody.size() - 2) + "x", Status::kWhole,
         "ab"},
        {"nothing", "", Status::kIncomplete},
        {"cut in the lengths", withBody.substr(0, 6), Status::kIncomplete},
        {"cut in the head", withBody.substr(0, 12), Status::kIncomplete},
        {"last byte missing", withBody.substr(0, withBody.size() - 1), Status::kIncomplete},
        {"no head", std::string(7, '\0'), Status::kBad},
        {"head is garbage", "\0\0\x02\0\0\0\0\xFF\xFF\x01"s, Status::kBad},
        {"4 GB announced", "\0\0\x0D\xFF\xFF\xFF\xFF"s + kHead, Status::kBad},
    };
    for (const auto& c : cases) {
        const PushPacket packet = ReadPushPacket(c.bytes);
        EXPECT_EQ(packet.status, c.status) << c.what;
        if (c.status != Status::kWhole || packet.status != c.status) continue;
        // Counts this packet alone, 7 + 13 + 2 + 1 = 23 bytes, even with another behind it.
        EXPECT_EQ(packet.size, withBody.size()) << c.what;
        EXPECT_EQ(packet.body, c.body) << c.what;
        EXPECT_EQ(packet.head.cmd(), 7u) << c.what;
    }
}

}  // namespace
}  // namespace VUMO::ROOM
