/*
 * Builds the client's commands and takes the server's apart, field by field in a fixed order and
 * without any state. The builders start from Begin, which lays down the header with number 0. The
 * readers give nothing for a packet that is too short, except for the heartbeat reply, whose
 * fields may be missing. The checksums of session creation and session information cover the body
 * alone, so a number written into the header later doesn't spoil them.
 */
#include "engine/modules/net-src/avertp-src/commands.h"

#include <xxhash.h>

#include <cstdio>

#include "engine/net/byte_order.h"

namespace AVE {
namespace {

constexpr uint64_t kMagic = 0x0063707472657661;

CPacketWriter Begin(CommandType type, Command command) {
    constexpr uint16_t kTimeoutMs = 10000;
    constexpr uint16_t kMaxTries = 8;
    CPacketWriter packet(PacketClass::kControl);
    // Twelve bytes: type 1, command 3, number 4, and two fields of 2. With the packet header's 12
    // they make kCommandHeaderSize, and the number lands at byte 16, where WriteCommandNumber puts
    // the real one.
    packet.U8(static_cast<uint8_t>(type)).U24(command).U32(0).U16(kTimeoutMs).U16(kMaxTries);
    return packet;
}

CPacketWriter BeginStreamRequest(Command command, const StreamTarget& target) {
    CPacketWriter packet = Begin(CommandType::kStream, command);
    packet.Text(target.application).Text("").Text(target.stream).Text(target.query).Text("");
    return packet;
}

// Over the body, in which the checksum itself counts as zeros.
uint32_t Checksum(PacketBytes packet, size_t at) {
    // The packet came by value, so zeroing these four bytes leaves the caller's packet as it was.
    WriteU32(&packet[at], 0);
    return XXH32(&packet[kCommandHeaderSize], packet.size() - kCommandHeaderSize, 0);
}

}  // namespace

CommandHeader ReadCommandHeader(std::span<const uint8_t> packet) {
    return {.type = static_cast<CommandType>(packet[12]),
            .command = ReadU24(&packet[13]),
            .number = ReadU32(&packet[16])};
}

void WriteCommandNumber(std::span<uint8_t> packet, uint32_t number) {
    WriteU32(&packet[16], number);
}

std::optional<ServerHello> ReadServerHello(std::span<const uint8_t> packet) {
    CPacketReader body = CommandBody(packet);
    body.U64();
    ServerHello hello;
    hello.a = body.U64();
    hello.c = body.U32();
    hello.d = body.U32();
    hello.nonce = body.U64();
    hello.helloTime = body.U32();
    if (!body.Ok()) return {};
    const size_t length = body.U16();
    // The text is optional: a length of 0, or one beyond the bytes left, leaves it empty and the
    // hello still counts. A length of 6 gives 5 characters.
    if (length > 0 && length <= body.Left()) {
        const auto text = packet.last(body.Left()).first(length - 1);  // without its closing zero
        hello.text.assign(text.begin(), text.end());
    }
    return hello;
}

std::optional<SessionInfo> ReadSessionInfo(std::span<const uint8_t> packet) {
    // 24 of the header, 8 of the nonce, 4 of the address and 2 of the port.
    constexpr size_t kChecksumAt = 38;
    CPacketReader body = CommandBody(packet);
    // The braces evaluate in order, which makes the reads follow the layout of the packet.
    SessionInfo info{.nonce = body.U64(),
                     .address = body.U32(),
                     .port = body.U16(),
                     .session = ReadPacketHeader(packet).session};
    if (!body.Ok()) return {};
    if (body.Left() == 0) return info;  // protocol 2.1
    const uint32_t checksum = body.U32();
    info.protocol = body.U8();
    // The protocol byte and whatever follows it are under the checksum too, so info counts only
    // once this matches.
    if (!body.Ok() || checksum != Checksum({packet.begin(), packet.end()}, kChecksumAt)) return {};
    return info;
}

std::string AddressText(uint32_t address) {
    char text[16];
    // The lowest byte comes first: 0x0100007F gives 127.0.0.1. The longest text, 15 characters and
    // the closing zero, fills the 16 bytes.
    std::snprintf(text, sizeof text, "%u.%u.%u.%u", address & 0xFF, address >> 8 & 0xFF,
                  address >> 16 & 0xFF, address >> 24);
    return text;
}

HeartbeatReply ReadHeartbeatReply(std::span<const uint8_t> packet) {
    CPacketReader body = CommandBody(packet);
    HeartbeatReply reply;
    // A short reply is no error. A body of 9 bytes gives both times and the loss and leaves the
    // extra values at 0.
    if (body.Left() >= 4) reply.sentTime = body.U32();
    if (body.Left() >= 4) reply.serverTime = body.U32();
    if (body.Left() >= 1) reply.loss = body.U8();
    if (body.Left() >= 3) {
        reply.extraMs = body.U16();
        reply.extraLoss = body.U8();
    }
    return reply;
}

PacketBytes HelloCommand(uint32_t helloTime, uint64_t nonce, std::string_view clientType) {
    return Begin(CommandType::kSession, kCommandHello)
        .U64(kMagic)
        .U32(helloTime)
        .U64(nonce)
        .Text(clientType)
        .Take();
}

PacketBytes CreateSessionCommand(const ServerHello& hello, std::string_view clientType,
                                 uint8_t protocolSetting, std::span<const uint8_t> publicKey) {
    PacketBytes packet = Begin(CommandType::kSession, kCommandCreateSession)
                             .U32(hello.helloTime)
                             .U32(0)
                             .U32(hello.c)
                             .U64(hello.nonce)
                             .U64(hello.a)
                             .U32(hello.d)
                             .U64(0)
                             .Text(clientType)
                             .U32(0)  // the checksum
                             .U8(kProtocolCurrent)
                             .U8(protocolSetting)
                             .Blob(publicKey)
                             .Take();
    // From the checksum's start to the end lie its own 4 bytes, two of protocol, the key's length
    // of 2 and the key. With a key of 64 bytes in a packet of 200 the checksum is at 128.
    const size_t checksumAt = packet.size() - publicKey.size() - 8;
    WriteU32(&packet[checksumAt], Checksum(packet, checksumAt));
    return packet;
}

PacketBytes HeartbeatCommand(uint32_t now) {
    return Begin(CommandType::kSession, kCommandHeartbeat).U32(now).U32(0).Take();
}

PacketBytes HeartbeatEndCommand(const HeartbeatReply& reply, uint32_t now, uint8_t loss) {
    return Begin(CommandType::kSession, kCommandHeartbeatEnd)
        .U32(reply.sentTime.value_or(0))
        .U32(reply.serverTime)
        .U32(now)
        .U8(loss)
        .Take();
}

PacketBytes CloseSessionCommand(uint32_t now) {
    return Begin(CommandType::kSession, kCommandCloseSession).U32(now).U32(0).Text("bye").Take();
}

PacketBytes PublishCommand(const StreamTarget& target) {
    return BeginStreamRequest(kCommandPublish, target).Take();
}

PacketBytes PlayCommand(const StreamTarget& target) {
    return BeginStreamRequest(kCommandPlay, target).U8(0xFF).U8(0).U32(0).Take();
}

PacketBytes SinkAbilityCommand(uint8_t limit, uint8_t maximum) {
    return Begin(CommandType::kStream, kCommandSinkAbility).U8(limit).U8(maximum).Take();
}

PacketBytes MetadataCommand(uint32_t width, uint32_t height) {
    return Begin(CommandType::kStream, kCommandMetadata).U32(width).U32(height).U32(0).Take();
}

PacketBytes RequestPosterCommand() {
    return Begin(CommandType::kStream, kCommandRequestPoster).U8(1).Take();
}

PacketBytes ActiveVideoCommand(bool active, uint8_t layer) {
    return Begin(CommandType::kStream, kCommandActiveVideo).U8(active).U8(layer).Take();
}

PacketBytes ActiveAudioCommand(bool active) {
    return Begin(CommandType::kStream, kCommandActiveAudio).U8(active).Take();
}

PacketBytes AcknowledgementCommand(uint32_t number) {
    // The number is that of the server's command, so it is written here and CCSCmdSender must not
    // number the packet anew. The first zero of the body lies where OnAcknowledgement reads a
    // result, 0 for success.
    PacketBytes packet =
        Begin(CommandType::kAcknowledgement, kCommandAcknowledgement).U32(0).U32(0).U32(0).Take();
    WriteCommandNumber(packet, number);
    return packet;
}

std::optional<AuthRequest> ReadAuthRequest(std::span<const uint8_t> packet) {
    CPacketReader body = CommandBody(packet);
    AuthRequest request{.address = body.U32(), .port = body.U16()};
    if (!body.Ok()) return {};
    // The token is a span that owns no bytes, so the request has to be used while the packet
    // lives.
    request.token = body.Blob();
    return body.Ok() ? std::optional(request) : std::nullopt;
}

PacketBytes AuthReplyCommand(const AuthRequest& request, std::span<const uint8_t> signature) {
    // Repeats what the signature covers, though in another order: Answer signs the token first.
    return Begin(CommandType::kSession, kCommandAuthReply)
        .U32(request.address)
        .U16(request.port)
        .Blob(request.token)
        .Blob(signature)
        .Take();
}

}  // namespace AVE
