#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace AVE {

// Counts the MPEG-TS packets of each stream on through the segments of a playlist. libavformat
// begins anew with every file, which players take for lost packets.
class CMpegTsCounter {
public:
    // Whole packets or pieces of them, in the order in which they are written.
    void Renumber(std::span<uint8_t> bytes);

private:
    std::array<uint8_t, 8192> m_counters{};  // by stream
    int m_at = 0;                            // within the packet
    int m_stream = 0;
};

}  // namespace AVE
