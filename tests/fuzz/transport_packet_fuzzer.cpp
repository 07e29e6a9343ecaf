// Whatever comes over a session of the service's own transport, media first of all.
#include <algorithm>

#include "engine/framework/log.h"
#include "engine/modules/net-src/avertp-src/channel.h"
#include "engine/modules/net-src/avertp-src/media_receiver.h"
#include "split_input.h"

namespace {

// Stands in for the connection with fixed results: each send reports 1 and the loss is always 20,
// so only the input and the clock it drives vary.
struct Link final : AVE::CMediaReceiver::ILink {
    int Send(AVE::PacketBytes) override { return 1; }
    const AVE::CRoundTrip& RoundTrip() const override { return roundTrip; }
    uint8_t Loss() const override { return 20; }
    AVE::CRoundTrip roundTrip;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace AVE;
    SetLogCallback([](int, const char*) {});
    if (size < 1) return 0;
    const uint8_t protocol = data[0] & 1 ? kProtocolOld : kProtocolCurrent;
    // Starts 256 below the 32-bit overflow, so the clock soon wraps: a packet whose byte 4 is 20
    // adds 400 and brings it to 144.
    uint32_t now = 0xFFFFFF00;
    Link link;
    NetSourceStatus status;
    CMediaReceiver receiver(link, status);
    receiver.SetProtocol(protocol);
    // Its media callback refers to the receiver, which is therefore declared first and outlives
    // the channel.
    CCSChannel channel({.send = [](auto) { return 1; },
                        .command = [](auto) {},
                        .acknowledgement = [](auto) {},
                        .media = [&](auto packet) { receiver.OnPacket(packet, now, now); }},
                       [&] { return now; });
    channel.SetProtocol(protocol);
    channel.SetSession(0);
    ForEachPacket(data + 1, size - 1, [&](std::vector<uint8_t> packet) {
        // The byte that no receiver reads moves the clock.
        now += packet.size() > 4 ? packet[4] * packet[4] : 1;
        // Bytes 5 to 7 become zero to agree with session 0 set above. Packets shorter than a
        // header go in unchanged.
        if (packet.size() >= kPacketHeaderSize) std::fill_n(&packet[5], 3, uint8_t{0});
        channel.OnPacket(packet, 0, 0);
    });
    return 0;
}
