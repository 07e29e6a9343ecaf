#pragma once

#include <cstdint>

namespace AVE {

// The engine's clock: monotonic milliseconds. It wraps after 49.7 days of the machine's uptime,
// so two readings are only ever compared by their difference, see ElapsedMs.
uint32_t GetTickMs();

// Milliseconds from one reading to a later one, right across the wrap. Negative when "to" is
// the earlier one.
inline int32_t ElapsedMs(uint32_t from, uint32_t to) {
    return static_cast<int32_t>(to - from);
}

}  // namespace AVE
