// Media packets and the error correction for them. The first byte says of which medium.
#include "engine/framework/log.h"
#include "engine/modules/net-src/avertp-src/fec_decoder.h"
#include "split_input.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace AVE;
    SetLogCallback([](int, const char*) {});
    if (size < 1) return 0;
    FECDecoder decoder(data[0] & 1 ? FECDecoder::Kind::kAudio : FECDecoder::Kind::kVideo);
    ForEachPacket(data + 1, size - 1, [&](const std::vector<uint8_t>& packet) {
        const bool fec =
            packet.size() > kPacketHeaderSize && ReadPayloadType(packet) == PayloadType::kFec;
        fec ? decoder.AddFecPacket(packet) : decoder.AddMediaPacket(packet);
    });
    return 0;
}
