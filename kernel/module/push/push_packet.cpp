#include "kernel/module/push/push_packet.h"

#include "base/log.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "VumoPush";

constexpr size_t kPrefix = 7;
constexpr size_t kMaxHead = 0xFFFF;

size_t ReadNumber(std::string_view bytes, size_t at, size_t count) {
    size_t value = 0;
    for (size_t i = 0; i < count; ++i) value = value << 8 | uint8_t(bytes[at + i]);
    return value;
}

void AppendNumber(std::string& packet, size_t value, size_t count) {
    while (count-- > 0) packet += char(value >> (8 * count));
}

}  // namespace

std::optional<std::string> WritePushPacket(const proto_vpush::Head& head,
                                           const google::protobuf::MessageLite* body) {
    const size_t headSize = head.ByteSizeLong();
    const size_t bodySize = body ? body->ByteSizeLong() : 0;
    std::string packet;
    packet.reserve(kPrefix + headSize + bodySize + 1);
    packet += '\0';
    AppendNumber(packet, headSize, 2);
    AppendNumber(packet, bodySize, 4);
    if (headSize > kMaxHead || !head.AppendToString(&packet)) {
        TV_LOG(ESYSLOG_ERROR, "%s, head serialize failed!", "[SendToServer]");
        return std::nullopt;
    }
    if (bodySize > kMaxPushBody || (body && !body->AppendToString(&packet))) {
        TV_LOG(ESYSLOG_ERROR, "%s, body serialize failed!", "[SendToServer]");
        return std::nullopt;
    }
    packet += '\1';
    return packet;
}

PushPacket ReadPushPacket(std::string_view bytes) {
    using Status = PushPacket::Status;
    if (bytes.size() < kPrefix) return {};
    const size_t headSize = ReadNumber(bytes, 1, 2);
    const size_t bodySize = ReadNumber(bytes, 3, 4);
    if (headSize == 0 || bodySize > kMaxPushBody) return {.status = Status::kBad};
    const size_t size = kPrefix + headSize + bodySize + 1;
    if (bytes.size() < size) return {};

    PushPacket packet{
        .status = Status::kWhole, .size = size, .body = bytes.substr(kPrefix + headSize, bodySize)};
    if (!packet.head.ParseFromArray(bytes.data() + kPrefix, int(headSize)))
        packet.status = Status::kBad;
    return packet;
}

}  // namespace VUMO::ROOM
