// The control commands of the transport, as packets: those that the client sends and the fields of
// those that it receives. A command number of 0 is filled in by the sender.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/modules/net-src/avertp-src/packet.h"

namespace AVE {

// Behind the packet header: type, command, number, and two fields that the client doesn't read.
constexpr size_t kCommandHeaderSize = 24;

enum class CommandType : uint8_t {
    kAcknowledgement = 0,
    kSession = 2,  // never acknowledged
    kStream = 3,   // always acknowledged
};

enum Command : uint32_t {
    kCommandHello = 11,
    kCommandServerHello = 21,
    kCommandCreateSession = 32,
    kCommandSessionInfo = 42,
    kCommandSessionFailed = 44,
    kCommandHeartbeat = 55,
    kCommandHeartbeatReply = 66,
    kCommandHeartbeatEnd = 77,
    kCommandCloseSession = 88,
    kCommandPublish = 101,
    kCommandPublishBegin = 102,
    kCommandPublishDenied = 103,
    kCommandPlay = 111,
    kCommandPlayBegin = 112,
    kCommandPlayDenied = 113,
    kCommandAcknowledgement = 200,
    kCommandStreamBegin = 601,
    kCommandStreamEnd = 602,
    kCommandStreamNotice = 603,
    kCommandSinkAbility = 701,
    kCommandRequestPoster = 703,
    kCommandMetadata = 704,
    kCommandStreamStatus = 750,
    kCommandActiveVideo = 751,
    kCommandActiveAudio = 752,
    kCommandAuthRequest = 760,
    kCommandAuthReply = 761,
};

struct CommandHeader {
    CommandType type = CommandType::kAcknowledgement;
    uint32_t command = 0;
    uint32_t number = 0;
};
// At least kCommandHeaderSize bytes.
CommandHeader ReadCommandHeader(std::span<const uint8_t> packet);
void WriteCommandNumber(std::span<uint8_t> packet, uint32_t number);
inline CPacketReader CommandBody(std::span<const uint8_t> packet) {
    return CPacketReader(packet.subspan(kCommandHeaderSize));
}

// What the server says of itself, for the commands that follow.
struct ServerHello {
    uint64_t a = 0;
    uint32_t c = 0;
    uint32_t d = 0;
    uint64_t nonce = 0;  // the client's, as the time
    uint32_t helloTime = 0;
    std::string text;
};
std::optional<ServerHello> ReadServerHello(std::span<const uint8_t> packet);

struct SessionInfo {
    uint64_t nonce = 0;    // the client's
    uint32_t address = 0;  // of the client as the server sees it
    uint16_t port = 0;
    uint8_t protocol = kProtocolOld;
    uint32_t session = 0;
};
// Nothing when it is damaged.
std::optional<SessionInfo> ReadSessionInfo(std::span<const uint8_t> packet);
std::string AddressText(uint32_t address);

struct HeartbeatReply {
    std::optional<uint32_t> sentTime;  // of the heartbeat
    uint32_t serverTime = 0;
    std::optional<uint8_t> loss;  // seen by the server
    uint16_t extraMs = 0;         // of the way behind the server
    uint8_t extraLoss = 0;
};
HeartbeatReply ReadHeartbeatReply(std::span<const uint8_t> packet);

PacketBytes HelloCommand(uint32_t helloTime, uint64_t nonce, std::string_view clientType);
PacketBytes CreateSessionCommand(const ServerHello& hello, std::string_view clientType,
                                 uint8_t protocolSetting, std::span<const uint8_t> publicKey);
PacketBytes HeartbeatCommand(uint32_t now);
PacketBytes HeartbeatEndCommand(const HeartbeatReply& reply, uint32_t now, uint8_t loss);
PacketBytes CloseSessionCommand(uint32_t now);

struct StreamTarget {
    std::string_view application;
    std::string_view stream;
    std::string_view query;
};
PacketBytes PublishCommand(const StreamTarget& target);
PacketBytes PlayCommand(const StreamTarget& target);
// How many packets a request for lost ones may name, now and at most.
PacketBytes SinkAbilityCommand(uint8_t limit, uint8_t maximum);
PacketBytes MetadataCommand(uint32_t width, uint32_t height);
PacketBytes RequestPosterCommand();
// Layer 0, 1, or 255 for any.
PacketBytes ActiveVideoCommand(bool active, uint8_t layer);
PacketBytes ActiveAudioCommand(bool active);
PacketBytes AcknowledgementCommand(uint32_t number);

struct AuthRequest {
    uint32_t address = 0;
    uint16_t port = 0;
    std::span<const uint8_t> token;
};
std::optional<AuthRequest> ReadAuthRequest(std::span<const uint8_t> packet);
PacketBytes AuthReplyCommand(const AuthRequest& request, std::span<const uint8_t> signature);

}  // namespace AVE
