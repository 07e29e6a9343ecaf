#pragma once

#include <cstdint>
#include <string_view>

#include "tivora/unit_buffer.h"

namespace vumo {

class strutf8;

// Text in UTF-16, for charset conversion. Lengths and positions count 16-bit units; a count of 0
// means up to the zero unit. What cannot be converted from UTF-8 gives an empty text.
class strutf16 {
public:
    strutf16() = default;
    strutf16(const char16_t* units, uint32_t count = 0);
    explicit strutf16(const char* utf8, uint32_t length = 0);
    explicit strutf16(const strutf8& text);
    strutf16(const strutf16&) = default;
    strutf16(strutf16&&) = default;
    virtual ~strutf16() = default;

    strutf16& operator=(const strutf16&) = default;
    strutf16& operator=(strutf16&&) = default;
    strutf16& operator=(const char* utf8);
    strutf16& operator=(const strutf8& text);

    uint32_t capacity() const { return m_buffer.capacity(); }
    uint32_t length() const { return m_buffer.length(); }
    bool empty() const { return m_buffer.length() == 0; }
    const char16_t* data() const { return m_buffer.data(); }
    std::u16string_view view() const;

    void assign(const char16_t* units, uint32_t count = 0);
    void append(const char16_t* units, uint32_t count = 0);
    void clear() { m_buffer.clear(); }

    // Index of the first match at or after start, -1 when there is none.
    int find(const char16_t* units, uint32_t start = 0) const;
    // ASCII letters only.
    void tolower();
    void toupper();
    // Removes blanks, and only blanks.
    void trim(bool right = true, bool left = true);

private:
    void assign_utf8(const char* text, uint32_t length);

    unit_buffer<char16_t> m_buffer;
};

// Units before the zero unit; 0 for a null text.
uint32_t utf16_length(const char16_t* units);

}  // namespace vumo
