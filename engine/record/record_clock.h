#pragma once

#include <atomic>
#include <cstdint>

namespace AVE {

// Where a record stands in time. Written by the muxer's thread, read by others, for whom a value
// one frame old is good enough.
struct RecordClock {
    static constexpr int64_t kUnset = INT64_MAX;

    std::atomic<int64_t> firstTs{kUnset};  // stream time (100 ns) at the record's begin
    std::atomic<int64_t> firstWallMs{0};   // monotonic time when that was known
    std::atomic<bool> audioStarted{false};
};

}  // namespace AVE
