/*
 * Hands out the bits of a NAL unit from one loaded byte at a time. All reads go through ReadBits,
 * which calls NextByte when that byte is used up, so emulation prevention is dealt with in one
 * place. A failed read may already have used bits up, and parsing can't resume from there.
 */
#include "engine/video/nal_bit_reader.h"

#include <algorithm>
#include <bit>

bool NalBitReader::Init(const uint8_t* data, int64_t size) {
    *this = {};
    if (size <= 0) return false;
    m_data = data;
    m_bytesLeft = size;
    return true;
}

bool NalBitReader::NextByte() {
    if (m_bytesLeft > 0 && *m_data == 3 && m_lastTwo == 0) {
        ++m_data;
        --m_bytesLeft;
        // Forgets the zeros before the dropped byte. In 0, 0, 3, 0, 3 the second 3 is data and
        // would be lost otherwise.
        m_lastTwo = 0xFFFF;
    }
    // Nor can a unit hold 0, 0, 2: decoders take what follows for something else.
    if (m_bytesLeft > 0 && *m_data == 2 && m_lastTwo == 0) m_bytesLeft = 0;
    if (m_bytesLeft <= 0) return false;
    m_byte = *m_data++;
    --m_bytesLeft;
    m_bitsInByte = 8;
    m_lastTwo = uint16_t(m_lastTwo << 8 | m_byte);
    return true;
}

bool NalBitReader::ReadBits(int count, int* out) {
    uint32_t value = 0;
    while (count > 0) {
        if (m_bitsInByte == 0 && !NextByte()) return false;
        const int take = std::min(count, m_bitsInByte);
        m_bitsInByte -= take;
        count -= take;
        value = value << take | (m_byte >> m_bitsInByte & ((1 << take) - 1));
    }
    *out = int(value);
    return true;
}

bool NalBitReader::ReadFlag(bool* out) {
    int bit;
    if (!ReadBits(1, &bit)) return false;
    *out = bit != 0;
    return true;
}

bool NalBitReader::ReadUe(int* out) {
    int zeros = 0;
    for (int bit = 0;; ++zeros) {
        if (!ReadBits(1, &bit)) return false;
        if (bit) break;
        if (zeros == 31) return false;
    }
    int rest = 0;
    if (zeros > 0 && !ReadBits(zeros, &rest)) return false;
    // With 31 zeros only a rest of 0 fits, giving 2147483647. A short case: 00101 has 2 zeros and
    // a rest of 1, so 3 + 1 = 4.
    if (zeros == 31 && rest != 0) return false;  // would not fit an int
    *out = int((1u << zeros) - 1 + uint32_t(rest));
    return true;
}

bool NalBitReader::ReadSe(int* out) {
    int code;
    if (!ReadUe(&code)) return false;
    *out = code % 2 ? code / 2 + 1 : -(code / 2);
    return true;
}

int64_t NalBitReader::DataBitsLeft() const {
    NalBitReader rest = *this;
    int64_t read = 0, count = 0;
    int bits, take = m_bitsInByte;
    for (; rest.ReadBits(take, &bits); take = 8) {
        read += take;
        // Bits before the last set one: for a single byte 10110000, 8 - 1 - 4 = 3. Zero bytes at
        // the end leave the count alone.
        if (bits != 0) count = read - 1 - std::countr_zero(unsigned(bits));
    }
    return count;
}
