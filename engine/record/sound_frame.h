#pragma once

#include <cstdint>
#include <span>

namespace AVE {

// What players can use of a frame that a stream calls AAC or MP3: all of it; AAC that came with an
// ADTS header, without that. Empty for anything else, which would spoil files, and of which
// libavformat would tell frame by frame on the application's stderr. No frame is above 8184 bytes.
std::span<const uint8_t> PlainSoundFrame(int codec, std::span<const uint8_t> frame);

}  // namespace AVE
