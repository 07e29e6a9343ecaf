#pragma once

#include <cstdint>

#include "base/strutf16.h"
#include "tivora/strutf8.h"

// Conversions between GBK, UTF-8 and UTF-16LE. Counts are bytes, or 16-bit units for UTF-16.
// False, and the target unchanged, for empty, invalid or cut-off input. Any thread.
bool vumoconv_gbk_to_utf16(const char* text, uint32_t n, vumo::strutf16& out);
bool vumoconv_utf8_to_utf16(const char* text, uint32_t n, vumo::strutf16& out);
bool vumoconv_utf16_to_utf8(const char16_t* units, uint32_t n, vumo::strutf8& out);
bool vumoconv_utf16_to_gbk(const char16_t* units, uint32_t n, vumo::strutf8& out);

// The same into a new buffer, which the caller free()s. The result is the count of units or bytes
// in it; 0, and no buffer, on failure. Only UTF-8 output is zero-terminated.
uint32_t vumoconv_gbk_to_utf16_buf(const char* text, uint32_t n, char16_t** out);
uint32_t vumoconv_utf8_to_utf16_buf(const char* text, uint32_t n, char16_t** out);
uint32_t vumoconv_utf16_to_utf8_buf(const char16_t* units, uint32_t n, char** out);
uint32_t vumoconv_utf16_to_gbk_buf(const char16_t* units, uint32_t n, char** out);
