#include "engine/record/mpegts_counter.h"

namespace AVE {

// A packet: 0x47, 3 flags and 13 bits of stream, then a byte whose bit 4 announces payload and
// whose low 4 bits count the packets that have some.
void CMpegTsCounter::Renumber(std::span<uint8_t> bytes) {
    constexpr int kPacket = 188;
    for (size_t i = 0; i < bytes.size();) {
        if (m_at > 3) {
            const size_t rest = size_t(kPacket - m_at);
            if (bytes.size() - i < rest) {
                m_at += int(bytes.size() - i);
                return;
            }
            i += rest;
            m_at = 0;
            continue;
        }
        uint8_t& byte = bytes[i++];
        if (m_at == 1) m_stream = (byte & 0x1F) << 8;
        if (m_at == 2) m_stream |= byte;
        if (m_at == 3) {
            uint8_t& counter = m_counters[size_t(m_stream)];
            if (byte & 0x10) counter = (counter + 1) & 0x0F;
            byte = uint8_t((byte & 0xF0) | counter);
        }
        ++m_at;
    }
}

}  // namespace AVE
