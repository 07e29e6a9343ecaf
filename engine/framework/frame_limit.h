#pragma once

namespace AVE {

// The longest frame that a record takes. No stream that anybody uses has longer ones, and sources
// skip them.
inline constexpr int kMaxRecordedFrame = 10 << 20;

}  // namespace AVE
