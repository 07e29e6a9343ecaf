// When a play that doesn't arrive is tried again: every wait and limit. Pure functions.
#pragma once

#include <cstdint>

#include "av/dispatch/stream_info.h"

namespace VUMO::AV {

inline constexpr uint32_t kBrokenPlayDelayMs = 100;
inline constexpr uint32_t kStreamMissingDelayMs = 500;  // the media server knows no such stream
inline constexpr uint32_t kNoAddressDelayMs = 10000;
// Between two searches for the stream's servers: all channels may ask, and the service takes few
// requests.
inline constexpr int64_t kSearchAgainSec = 60;

// The engine could not begin: each line is tried at once, then the waits grow. `failedStarts`: the
// earlier ones since the last play begin.
uint32_t DelayAfterFailedStart(const StreamInfo& stream, uint32_t failedStarts);

// Media servers sent the play elsewhere `denials` times without letting it run. Up to `most` it
// goes there at once, then the waits grow: they may lead round in a ring.
uint32_t DelayAfterDenial(uint32_t denials, uint32_t most);

enum class LineRetry { None, SameLine, NextLine };

// What to do about a line in a monitor cycle without data.
LineRetry GetLineRetryStrategy(const LineInfo& line, int64_t nowSec);

}  // namespace VUMO::AV
