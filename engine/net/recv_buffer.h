#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace AVE {

// Bytes received and not used yet, in one piece. Readers take what is long in parts, so that a peer
// never makes it grow.
class CRecvBuffer {
public:
    // Holds the longest header and the longest packet that have to be read in one piece.
    static constexpr size_t kSize = 64 << 10;

    // Room for new bytes; empty when kSize bytes wait unused.
    std::span<uint8_t> Room() {
        if (m_begin > 0) {
            std::memmove(m_storage.data(), m_storage.data() + m_begin, m_end - m_begin);
            m_end -= m_begin;
            m_begin = 0;
        }
        return std::span(m_storage).subspan(m_end);
    }
    void Commit(size_t count) { m_end += count; }

    std::span<uint8_t> Data() { return std::span(m_storage).subspan(m_begin, m_end - m_begin); }
    void Consume(size_t count) { m_begin += count; }

private:
    std::vector<uint8_t> m_storage = std::vector<uint8_t>(kSize);
    size_t m_begin = 0;
    size_t m_end = 0;
};

}  // namespace AVE
