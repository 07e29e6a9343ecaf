/*
 * Builds the packets that the client sends back. Begin opens each with the byte 0x80 and a 32-bit
 * code for its kind, the fields follow in fixed order, and Take hands over the result.
 */
#include "engine/modules/net-src/avertp-src/feedback.h"

namespace AVE {
namespace {

constexpr uint32_t kBandwidth = 100;
constexpr uint32_t kResend = 200;
constexpr uint32_t kResendBeforeStart = 201;
constexpr uint32_t kReceived = 301;

CPacketWriter Begin(PacketClass cls, uint32_t code) {
    CPacketWriter packet(cls);
    packet.U8(0x80).U32(code);
    return packet;
}

void Append(CPacketWriter& packet, ResendRequests requests) {
    for (const auto& request : requests)
        packet.U16(request.number).U8(request.count).U16(request.extra);
}

}  // namespace

PacketBytes ResendPacket(PacketClass cls, ResendRequests requests, uint8_t loss) {
    CPacketWriter packet = Begin(cls, kResend);
    // The count has one byte: 256 requests would be announced as 0 although their entries follow.
    packet.U8(static_cast<uint8_t>(requests.size()));
    Append(packet, requests);
    return packet.U8(loss).Take();
}

PacketBytes ResendPacketOld(PacketClass cls, ResendRequests requests, bool started) {
    // Only video has a separate code for the time before its stream began.
    const bool beforeStart = cls == PacketClass::kVideo && !started;
    CPacketWriter packet = Begin(cls, beforeStart ? kResendBeforeStart : kResend);
    Append(packet, requests);
    return packet.Take();
}

PacketBytes ReceiverReport(uint16_t audio, uint16_t video) {
    CPacketWriter packet = Begin(PacketClass::kAudio, kReceived);
    // The sum wraps at 16 bits like the numbers themselves: 65535 and 2 give 1.
    return packet.U16(audio).U16(video).U16(static_cast<uint16_t>(audio + video)).Take();
}

PacketBytes BandwidthReport(const BandwidthEstimate& estimate) {
    return Begin(PacketClass::kVideo, kBandwidth)
        .U32(estimate.usage)
        .U32(estimate.kbps)
        .U32(estimate.packetMs)
        .U32(estimate.dropLevel)
        .U8(0)
        .U32(0xFFFFFFFF)
        .Take();
}

}  // namespace AVE
