#pragma once

#include <cstdint>

#include "tivora/stream.h"
#include "tivora/strutf8.h"

// Hexadecimal, Base64 and hashes. Any thread; nothing is kept.

// Lower-case, two digits a byte. Null data leaves out unchanged.
void HexEncode(const void* data, uint32_t length, vumo::strutf8& out);
vumo::strutf8 HexEncodeToString(const void* data, uint32_t length);
// Takes both cases. A character that is no digit counts as 0; an odd last digit is dropped.
vumo::stream HexDecode(const vumo::strutf8& text);

// RFC 4648, the standard alphabet with "=" padding and no line breaks.
vumo::strutf8 Base64Encode(const void* data, uint32_t count);
// Reads up to the first "=". The input is not validated.
vumo::stream Base64Decode(const vumo::strutf8& text);

// 64 lower-case hexadecimal digits.
vumo::strutf8 Sha256Hex(const vumo::strutf8& data);

// MurmurHash2, its 64-bit variant for 64-bit machines.
uint64_t MurmurHash64A(const void* data, uint32_t length, uint32_t seed);
