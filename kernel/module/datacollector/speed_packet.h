// How a quality report travels: 12 bytes that say how it is made up, then a protobuf head and body,
// deflated together. Pure functions.
#pragma once

#include <cstdint>
#include <string>

namespace google::protobuf {
class MessageLite;
}

namespace VUMO::AV {

inline constexpr size_t kSpeedPreheadSize = 12;

// "" when a message can't be written. The send time is 0.
std::string BuildReqFromPb(const google::protobuf::MessageLite& head,
                           const google::protobuf::MessageLite& body);
// Not kept with a stored packet: it is set each time the packet is sent.
void SetSendTime(std::string& packet, uint32_t seconds);

// What the service answered: 0 also for an empty answer, 4200000 and its code when it refused,
// 41400003 when that was no answer of the service.
uint32_t ParseRspFromPb(const std::string& body);

}  // namespace VUMO::AV
