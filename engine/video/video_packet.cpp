/*
 * Turns the bytes of one packet into a VideoPacket: a fixed header first, then the descriptor that
 * VP8 and layered H.264 put before their data. ReadLayers has to run before IsSideInfo, which
 * needs its layer numbers and the payload without the descriptor. The payload is a view into the
 * caller's bytes, so these must outlive the packet.
 */
#include "engine/video/video_packet.h"

#include "engine/framework/log.h"
#include "engine/framework/media_format.h"

namespace AVE {
namespace {

constexpr size_t kHeader = 22;
enum PayloadFormat { kH264, kLayeredH264, kH265, kVp8 };

// The high byte comes first: 0x12, 0x34 give 0x1234. Callers make sure that both bytes are there.
uint16_t ReadNumber(const uint8_t* p) {
    return uint16_t(p[0] << 8 | p[1]);
}

int32_t CodecOf(int format) {
    switch (format) {
        case kLayeredH264:
            return kCodecH264Layered;
        case kH265:
            return kCodecH265;
        case kVp8:
            return kCodecVp8;
        // The header's four bits can hold values beyond the enumeration; they count as H.264, too.
        default:
            return kCodecH264;
    }
}

// The length of the descriptor in front of VP8 data. 0: it is damaged.
size_t Vp8DescriptorSize(std::span<const uint8_t> in) {
    constexpr int kMaxPartition = 8;
    if (in.empty() || (in[0] & 0x0F) > kMaxPartition) return 0;
    if (!(in[0] & 0x80)) return 1;
    if (in.size() < 2) return 0;
    const uint8_t extension = in[1];
    size_t size = 2;
    if (extension & 0x80) {  // picture identifier, one byte or two
        if (size >= in.size()) return 0;
        size += in[size] & 0x80 ? 2 : 1;
    }
    if (extension & 0x40) ++size;
    // Two flags share this one byte, so it is added once even if both are set.
    if (extension & 0x30) ++size;
    // An extension byte of 0xF0 with a two-byte identifier gives 2 + 2 + 1 + 1 = 6. ReadVp8 cuts
    // off that many bytes, so a size beyond the input must not get out.
    return size <= in.size() ? size : 0;
}

bool ReadVp8(VideoPacket& packet) {
    if (packet.sideInfo) return true;
    const size_t size = Vp8DescriptorSize(packet.payload);
    packet.payload = packet.payload.subspan(size);
    if (size == 0) Log("[Error] vdj -- parse VP8 rtp header failed\n");
    return size != 0;
}

bool ReadLayers(VideoPacket& packet) {
    const auto in = packet.payload;
    packet.layerCount = in.empty() ? 0 : (in[0] >> 4 & 3) + 1;
    // One byte and two for each layer have to be there: three layers need at least 7. Empty input
    // fails here too, before in[0] is read below.
    if (in.size() <= size_t(packet.layerCount) * 2) {
        Log("[Error] vdj -- error multilayer packet: %d.\n", int(in.size()));
        return false;
    }
    packet.layer = in[0] >> 6;
    packet.sentLayers = in[0] & 15;
    packet.layerNumbers[0] = packet.frameNumber;
    for (int i = 0; i < packet.layerCount; ++i)
        packet.layerNumbers[size_t(i) + 1] = ReadNumber(&in[1 + 2 * size_t(i)]);
    packet.payload = in.subspan(1 + 2 * size_t(packet.layerCount));
    return true;
}

// Small frames of one packet that hold a message and no picture.
bool IsSideInfo(const VideoPacket& packet) {
    if (packet.payload.size() <= 4) return false;
    if (packet.codec == kCodecH264 && !(packet.first && packet.last)) return false;
    if (packet.codec == kCodecH264Layered) {
        if (!packet.first && !packet.last) return false;
        // Each layer must be a single piece. The difference is cut to 16 bits, so the step from
        // 65535 to 0 counts as one.
        for (int i = 0; i < packet.layerCount; ++i)
            if (uint16_t(packet.layerNumbers[size_t(i) + 1] - packet.layerNumbers[size_t(i)]) != 1)
                return false;
    }
    constexpr size_t kLongestMessage = 15;
    const uint8_t nalu = packet.payload[4];
    // The low five bits are the NAL unit's type. Types 24 to 31 match at any length; the mask 0x1D
    // ignores one bit, so both 5 and 7 match, but only in payloads of up to 15 bytes.
    return (nalu & 0x1F) > 23 || (packet.payload.size() <= kLongestMessage && (nalu & 0x1D) == 5);
}

}  // namespace

std::optional<VideoPacket> ReadVideoPacket(std::span<const uint8_t> in) {
    if (in.size() < kHeader) return std::nullopt;
    constexpr int kPoster = 3;
    const int format = in[12] >> 2 & 15;
    const int flags = in[13] >> 4;
    VideoPacket packet{.poster = in[12] >> 6 == kPoster,
                       .codec = CodecOf(format),
                       .first = (flags & 1) != 0,
                       .last = (flags & 2) != 0,
                       .key = (flags & 4) != 0,
                       .sideInfo = (in[0] & 4) != 0,
                       .number = ReadNumber(&in[14]),
                       .frameNumber = ReadNumber(&in[20]),
                       .payload = in.subspan(kHeader),
                       .layerNeeded = uint8_t(in[12] & 3)};
    if (packet.codec == kCodecVp8 && !ReadVp8(packet)) return std::nullopt;
    if (packet.codec == kCodecH264Layered && !ReadLayers(packet)) return std::nullopt;
    // The content can add the mark but not remove the header's; for the other codecs the header
    // alone decides.
    if (packet.codec == kCodecH264 || packet.codec == kCodecH264Layered)
        packet.sideInfo = packet.sideInfo || IsSideInfo(packet);
    return packet;
}

}  // namespace AVE
