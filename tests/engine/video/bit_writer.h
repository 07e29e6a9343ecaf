#pragma once

#include <cstdint>
#include <vector>

// Writes bits, most significant first, as the parsers read them. No emulation prevention.
class BitWriter {
public:
    BitWriter& Bits(int count, uint32_t value) {
        for (int i = count - 1; i >= 0; --i) {
            if (m_free == 0) {
                m_bytes.push_back(0);
                m_free = 8;
            }
            m_bytes.back() |= (value >> i & 1) << --m_free;
        }
        return *this;
    }
    BitWriter& Ue(uint32_t value) {
        int length = 0;
        while ((value + 1) >> (length + 1)) ++length;
        return Bits(length, 0).Bits(length + 1, value + 1);
    }
    // The bytes so far, closed with a stop bit.
    std::vector<uint8_t> Bytes() {
        Bits(1, 1);
        return m_bytes;
    }

private:
    std::vector<uint8_t> m_bytes;
    int m_free = 0;
};
