#pragma once

#include <array>
#include <atomic>
#include <cstdint>

// Bounds how often each text is logged: a peer can cause some with every packet, message or
// connection, which would soon turn the whole log over. What comes too often is left out and
// counted. Usable before constructors run and on any thread.
class CLogFloodGate {
public:
    static constexpr uint32_t kMaxPerMinute = 300;
    static constexpr uint32_t kMaxWhileFlooding = 30;  // in the minutes after one with too many

    // leftOut: how many were missing when a new minute began.
    bool Admit(const char* format, uint32_t& leftOut);

private:
    struct Count {
        std::atomic<uint32_t> minute{0};
        std::atomic<uint32_t> lines{0};
        std::atomic<uint32_t> limit{kMaxPerMinute};
    };
    std::array<Count, 4096> m_counts;
};
