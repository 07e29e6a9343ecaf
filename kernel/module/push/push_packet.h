// A packet of the push connection: 00, head length (2 bytes), body length (4 bytes), head, body,
// 01. Numbers are big-endian. The markers at both ends are written, but peers don't have to.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "kernel/module/push/protocol/vp_push.pb.h"

namespace VUMO::ROOM {

// Nothing the service pushes comes near it; what announces more is not a packet.
constexpr size_t kMaxPushBody = 16 * 1024 * 1024;

// A body is optional. Nothing when a part doesn't fit or can't be serialized, which is logged.
std::optional<std::string> WritePushPacket(const proto_vpush::Head& head,
                                           const google::protobuf::MessageLite* body);

struct PushPacket {
    enum class Status {
        kWhole,
        kIncomplete,  // more bytes are needed
        kBad,         // and nothing behind it can be read either
    };
    Status status = Status::kIncomplete;
    // Of a whole packet:
    size_t size = 0;
    proto_vpush::Head head;
    std::string_view body;  // inside the bytes that were read
};

// Reads the packet at the start of the bytes.
PushPacket ReadPushPacket(std::string_view bytes);

}  // namespace VUMO::ROOM
