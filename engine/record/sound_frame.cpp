#include "engine/record/sound_frame.h"

#include "engine/codec/audio/aac_config.h"
#include "engine/framework/media_format.h"

namespace AVE {
namespace {

constexpr size_t kMaxFrame = kAdtsMaxPayload;  // above all that encoders make

// 12 bits set, one of version, 2 of layer: 0. No frame without a header begins like that.
bool HasAdtsSync(std::span<const uint8_t> frame) {
    return frame.size() >= 2 && frame[0] == 0xFF && (frame[1] & 0xF0) == 0xF0;
}

std::span<const uint8_t> WithoutAdtsHeader(std::span<const uint8_t> frame) {
    if (frame.size() < kAdtsHeaderSize || frame[1] & 0x06) return {};
    const size_t header = kAdtsHeaderSize + (frame[1] & 1 ? 0 : 2);  // with a checksum
    const size_t length = size_t(frame[3] & 3) << 11 | size_t(frame[4]) << 3 | frame[5] >> 5;
    const bool isSingle = (frame[6] & 3) == 0;
    if (!isSingle || length <= header || length > frame.size()) return {};
    return frame.subspan(header, length - header);
}

// 11 bits set, then version, layer, bit rate and sample rate, each with one value that means
// nothing.
bool HasMp3Header(std::span<const uint8_t> frame) {
    return frame.size() >= 4 && frame[0] == 0xFF && (frame[1] & 0xE0) == 0xE0 &&
           (frame[1] & 0x18) != 0x08 && (frame[1] & 0x06) != 0 && (frame[2] & 0xF0) != 0xF0 &&
           (frame[2] & 0x0C) != 0x0C;
}

}  // namespace

std::span<const uint8_t> PlainSoundFrame(int codec, std::span<const uint8_t> frame) {
    if (codec == kCodecAac && HasAdtsSync(frame)) {
        frame = WithoutAdtsHeader(frame);
        if (HasAdtsSync(frame)) return {};
    }
    if (codec == kCodecMp3 && !HasMp3Header(frame)) return {};
    return frame.size() <= kMaxFrame ? frame : std::span<const uint8_t>();
}

}  // namespace AVE
