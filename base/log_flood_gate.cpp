/*
 * Counts log lines per text and minute in atomic slots, which are picked by hashing the format
 * pointer, and refuses those above the slot's limit.
 */
#include "base/log_flood_gate.h"

#include <chrono>
#include <functional>

bool CLogFloodGate::Admit(const char* format, uint32_t& leftOut) {
    using namespace std::chrono;
    // Texts that share a place share its limit as well.
    Count& count = m_counts[std::hash<const char*>()(format) % m_counts.size()];
    const auto minute = static_cast<uint32_t>(
        duration_cast<minutes>(steady_clock::now().time_since_epoch()).count());
    const uint32_t former = count.minute.exchange(minute);
    if (former != minute) {
        const uint32_t lines = count.lines.exchange(0);
        const uint32_t limit = count.limit;
        // Written only when a new minute begins, so the caller sets leftOut beforehand. 340 lines
        // against a limit of 300 give 40, and the minute right after admits 30.
        leftOut = lines > limit ? lines - limit : 0;
        const bool goesOn = lines > kMaxPerMinute && minute - former == 1;
        count.limit = goesOn ? kMaxWhileFlooding : kMaxPerMinute;
    }
    return count.lines++ < count.limit;
}
