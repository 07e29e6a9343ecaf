// Packets as the push server, or whoever sits on the line, sends them.
#include <cstddef>
#include <cstdint>

#include "kernel/module/push/push_handshake.h"
#include "kernel/module/push/push_packet.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace VUMO::ROOM;
    std::string_view bytes(reinterpret_cast<const char*>(data), size);
    // Ends at the first packet that isn't whole. Until then each turn must shorten the view: a
    // whole packet needs a size above zero and no greater than what is left, as remove_prefix
    // demands.
    for (;;) {
        const PushPacket packet = ReadPushPacket(bytes);
        if (packet.status != PushPacket::Status::kWhole) return 0;
        // Starts anew for each packet, so no result depends on an earlier one.
        PushHandshake handshake;
        handshake.SetKey("0123456789abcdef", "");
        if (handshake.TakeHandShake(packet.body)) handshake.MakeLogin({});
        proto_vpush::CmdLoginRsp login;
        if (login.ParseFromArray(packet.body.data(), int(packet.body.size())))
            handshake.Check(login);
        proto_vpush::CmdMergePushReq push;
        push.ParseFromArray(packet.body.data(), int(packet.body.size()));
        bytes.remove_prefix(packet.size);
    }
}
