#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

namespace AVE {

// Counts how evenly the pictures of a stream leave its jitter buffer.
// The clock's thread tells what happens, in units of 100 ns; any thread reads.
class CPictureFlow {
public:
    void Clear();
    // What comes next has nothing to do with what was before.
    void Restart();

    void OnReleased(int64_t now);
    // A picture is overdue, and can't be had.
    void OnMissing(int64_t now);

    int Released() const { return m_released; }
    // Gaps of more than 600 ms between two pictures.
    int Stalls() const { return m_stalls; }
    // Times that a picture was missing when it had to leave, one a second at most.
    int Freezes() const { return m_freezes; }

private:
    std::atomic<int> m_released{0};
    std::atomic<int> m_stalls{0};
    std::atomic<int> m_freezes{0};
    std::optional<int64_t> m_lastRelease;
    std::optional<int64_t> m_lastFreeze;
    bool m_isMissing = false;
};

}  // namespace AVE
