// What the client reports about the media it receives, as packets.
#pragma once

#include <cstdint>
#include <span>

#include "engine/modules/net-src/avertp-src/packet.h"
#include "engine/modules/net-src/avertp-src/retransmit_observer.h"

namespace AVE {

using ResendRequests = std::span<const CRetransmitObserver::Request>;

// "cls" is the medium's. At most 255 requests.
PacketBytes ResendPacket(PacketClass cls, ResendRequests requests, uint8_t loss);
// Protocol 2.1. "started": a packet that may be the first of a stream has come.
PacketBytes ResendPacketOld(PacketClass cls, ResendRequests requests, bool started);
// The numbers up to which everything arrived.
PacketBytes ReceiverReport(uint16_t audio, uint16_t video);

struct BandwidthEstimate {
    int32_t usage = 0;  // -1 under-used, 0 normal, 1 over-used
    int32_t kbps = 0;
    uint32_t packetMs = 0;  // the sender's clock in the packet that caused the report
    int32_t dropLevel = 0;  // not 0 when the rate broke down at once
};
PacketBytes BandwidthReport(const BandwidthEstimate& estimate);

}  // namespace AVE
