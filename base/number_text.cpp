/*
 * Converts integers from and to text. The four parsers share Parse(), which takes blanks, sign,
 * prefix, digits and blanks in this order and stores a result even when it returns false.
 * vumo_is_digits() stands apart and, unlike the parsers, needs a text that isn't null.
 */
#include "base/number_text.h"

#include <limits>
#include <type_traits>

namespace {

bool IsBlank(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

// The digit's value, or one that no base has.
unsigned DigitValue(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return 99;
}

template <class Number>
bool Parse(const char* text, Number* out) {
    using Unsigned = std::make_unsigned_t<Number>;
    constexpr auto kMax = static_cast<Unsigned>(std::numeric_limits<Number>::max());
    *out = 0;
    if (!text) return false;

    while (IsBlank(*text)) ++text;
    // An unsigned form leaves the minus where it is, finds no digit there and returns false with
    // 0.
    const bool negative = std::is_signed_v<Number> && *text == '-';
    if (negative || *text == '+') ++text;
    unsigned base = 10;
    if (text[0] == '0' && (text[1] == 'x' || text[1] == 'X')) {
        base = 16;
        text += 2;
    }

    Unsigned value = 0;
    bool overflow = false;
    const char* const digits = text;
    for (; DigitValue(*text) < base; ++text) {
        const unsigned digit = DigitValue(*text);
        // Tests before multiplying whether the new value would pass kMax. For uint32_t, 429496729
        // followed by 5 just fits, as (kMax - 5) / 10 is 429496729; followed by 6 it is too large.
        overflow |= value > (kMax - digit) / base;
        value = value * base + digit;
    }
    *out = static_cast<Number>(negative ? Unsigned{0} - value : value);
    // Also catches a bare "0x".
    if (text == digits) return false;
    while (IsBlank(*text)) ++text;
    return !overflow && *text == '\0';
}

}  // namespace

bool vumo_text_to_int32(const char* text, int32_t* value) {
    return Parse(text, value);
}
bool vumo_text_to_uint32(const char* text, uint32_t* value) {
    return Parse(text, value);
}
bool vumo_text_to_int64(const char* text, int64_t* value) {
    return Parse(text, value);
}
bool vumo_text_to_uint64(const char* text, uint64_t* value) {
    return Parse(text, value);
}

std::string vumo_u64_to_text(uint64_t value) {
    return std::to_string(value);
}

bool vumo_is_digits(const char* text) {
    while (*text >= '0' && *text <= '9') ++text;
    return *text == '\0';
}
