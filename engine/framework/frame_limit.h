#pragma once

namespace AVE {

// The longest frame that a record takes. No stream that anybody uses has longer ones, and sources
// skip them.
inline constexpr int kMaxRecordedFrame = 10 << 20;

// Sources leave out longer frames of encoded sound. It is what an ADTS header can tell, and above
// all that encoders make: AAC has at most 768 bytes a channel.
inline constexpr int kMaxSoundFrame = 8191;

}  // namespace AVE
