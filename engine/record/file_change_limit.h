#pragma once

#include <algorithm>
#include <cstdint>

namespace AVE {

// How often a record may go on in another file because its stream has changed. Whoever publishes
// decides how often that is, and could fill the disk with files: some changes are free, and each
// hour allows a few more, so that a record may still run for months.
class CFileChangeLimit {
public:
    static constexpr int kAtOnce = 50;
    static constexpr int64_t kOneMoreMs = 10 * 60 * 1000;

    // False: too many. `nowMs` is monotonic.
    bool Take(int64_t nowMs) {
        m_spentUntilMs = std::max(m_spentUntilMs, nowMs) + kOneMoreMs;
        return m_spentUntilMs <= nowMs + kAtOnce * kOneMoreMs;
    }

private:
    int64_t m_spentUntilMs = 0;  // when all changes will be free again
};

}  // namespace AVE
