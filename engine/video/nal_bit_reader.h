#pragma once

#include <cstdint>

// Reads the bits of one NAL unit, most significant first, and leaves out the emulation-prevention
// bytes on the way. Reads in place: the unit must outlive the reader.
class NalBitReader {
public:
    // False for a size of 0 or less.
    bool Init(const uint8_t* data, int64_t size);

    // 1 to 32 bits. False when the data ends first.
    bool ReadBits(int count, int* out);
    bool ReadFlag(bool* out);

    // Exp-Golomb codes (H.264 clause 9.1). False also for a code of more than 32 bits.
    bool ReadUe(int* out);
    bool ReadSe(int* out);

    // Counts the emulation-prevention bytes that still lie ahead.
    int64_t BitsLeft() const { return m_bytesLeft * 8 + m_bitsInByte; }
    // What is left up to the last bit that is set, which only ends the unit. Looks at all of it.
    int64_t DataBitsLeft() const;

private:
    bool NextByte();

    const uint8_t* m_data = nullptr;
    int64_t m_bytesLeft = 0;
    int m_byte = 0;
    int m_bitsInByte = 0;
    uint16_t m_lastTwo = 0xFFFF;
};
