#pragma once

#include <cstdint>
#include <string>

// Numbers from text: blanks around, one sign (unsigned forms: only +), 0x for hexadecimal.
// False when the text is empty, too large or goes on after the digits; the value read so far is
// stored all the same, so "12a" gives false and 12.

bool vumo_text_to_int32(const char* text, int32_t* value);
bool vumo_text_to_uint32(const char* text, uint32_t* value);
bool vumo_text_to_int64(const char* text, int64_t* value);
bool vumo_text_to_uint64(const char* text, uint64_t* value);

std::string vumo_u64_to_text(uint64_t value);
// True when every character is a digit, also for an empty text.
bool vumo_is_digits(const char* text);
