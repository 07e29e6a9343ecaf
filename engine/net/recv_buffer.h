#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "engine/framework/log.h"

namespace AVE {

// Bytes received and not used yet, in one piece. Grows as long as its reader needs more to go on.
class CRecvBuffer {
public:
    static constexpr size_t kMaxSize = 64 << 20;

    // Room for new bytes; empty when kMaxSize bytes wait unused.
    std::span<uint8_t> Room() {
        if (m_end == m_storage.size()) MakeRoom();
        return std::span(m_storage).subspan(m_end);
    }
    void Commit(size_t count) { m_end += count; }

    std::span<uint8_t> Data() { return std::span(m_storage).subspan(m_begin, m_end - m_begin); }
    void Consume(size_t count) {
        m_begin += count;
        if (m_begin == m_end) m_begin = m_end = 0;
    }

private:
    void MakeRoom() {
        if (m_begin > 0) {
            std::memmove(m_storage.data(), m_storage.data() + m_begin, m_end - m_begin);
            m_end -= m_begin;
            m_begin = 0;
        } else if (m_storage.size() < kMaxSize) {
            if (!m_storage.empty()) Log("[INFO] tcp-conn: expand buffer\n");
            m_storage.resize(m_storage.empty() ? 64 << 10 : m_storage.size() * 2);
        }
    }

    std::vector<uint8_t> m_storage;
    size_t m_begin = 0;
    size_t m_end = 0;
};

}  // namespace AVE
