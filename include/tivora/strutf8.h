#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "tivora/export.h"
#include "tivora/unit_buffer.h"

namespace vumo {

class strutf16;

// Text in UTF-8, or any 8-bit text; it may hold zero bytes when built with an explicit length.
// Wherever a text comes with a length, a length of 0 means "up to the terminator".
// data() of an empty text is null; c_str() never is. Not to be shared between threads unlocked.
class TIVORA_API strutf8 {
public:
    strutf8();
    strutf8(const char* text, uint32_t length = 0);
    strutf8(const std::string& text);
    explicit strutf8(std::string_view text);
    // From UTF-16, a count of 0 meaning up to the zero unit. Empty when the conversion fails.
    strutf8(const char16_t* units, uint32_t count);
    explicit strutf8(const strutf16& text);
    strutf8(const strutf8& other);
    strutf8(strutf8&& other) noexcept;
    virtual ~strutf8();

    strutf8& operator=(const strutf8& other);
    strutf8& operator=(strutf8&& other) noexcept;
    strutf8& operator=(const char* text);
    strutf8& operator=(const strutf16& text);

    uint32_t capacity() const { return m_buffer.capacity(); }
    uint32_t length() const { return m_buffer.length(); }
    uint32_t size() const { return m_buffer.length(); }
    bool empty() const { return m_buffer.length() == 0; }
    char* data() { return m_buffer.data(); }
    const char* data() const { return m_buffer.data(); }
    const char* c_str() const { return m_buffer.data() ? m_buffer.data() : ""; }
    char& operator[](uint32_t index) { return m_buffer.data()[index]; }
    char operator[](uint32_t index) const { return m_buffer.data()[index]; }
    operator std::string_view() const { return {c_str(), length()}; }
    std::string str() const { return {c_str(), length()}; }

    void assign(const char* text, uint32_t length = 0);
    void clear();
    // The bytes between the old and the new length are not initialised.
    void resize(uint32_t length);
    void reserve(uint32_t length);

    strutf8& append(const char* text, uint32_t length = 0);
    // Adds other.substr(pos, count); no change when that range passes the other's end.
    strutf8& append(const strutf8& other, uint32_t pos, uint32_t count);
    strutf8& operator+=(const char* text) { return append(text); }
    strutf8& operator+=(const strutf8& other);

    // printf into this text. A result of 512 KB or more leaves it empty.
    strutf8& format(const char* format, ...) __attribute__((format(printf, 2, 3)));

    // Index of the first match at or after start, -1 when there is none.
    // ignoreCase folds the ASCII letters only, here and in rfind().
    int find(const char* pattern, uint32_t start = 0, bool ignoreCase = false) const;
    // Index of the last match that ends at least `offset` bytes before the end, -1 without one.
    int rfind(const char* pattern, uint32_t offset = 0, bool ignoreCase = false) const;

    // No change when the range passes the end or text is null; an empty text erases.
    void replace(uint32_t pos, uint32_t count, const char* text);
    // count -1 or 0: up to the end. Empty when the range passes the end.
    strutf8 substr(uint32_t pos, uint32_t count = static_cast<uint32_t>(-1)) const;
    // Like strcmp of substr(pos, count) and other; -1 when the range passes the end.
    int compare(uint32_t pos, uint32_t count, const strutf8& other) const;

    // ASCII letters only.
    void tolower();
    void toupper();
    // Removes blanks, tabs, carriage returns and line feeds. Mind the order: right, then left.
    void trim(bool right = true, bool left = true);

    // Equal means the same length and bytes; the order is that of the bytes, unsigned.
    friend bool operator==(const strutf8& a, const strutf8& b) { return a.view() == b.view(); }
    friend bool operator!=(const strutf8& a, const strutf8& b) { return a.view() != b.view(); }
    friend bool operator<(const strutf8& a, const strutf8& b) { return a.view() < b.view(); }
    friend bool operator>(const strutf8& a, const strutf8& b) { return a.view() > b.view(); }
    friend bool operator<=(const strutf8& a, const strutf8& b) { return a.view() <= b.view(); }
    friend bool operator>=(const strutf8& a, const strutf8& b) { return a.view() >= b.view(); }

private:
    std::string_view view() const { return *this; }

    unit_buffer<char> m_buffer;
};

TIVORA_API strutf8 operator+(const strutf8& left, const char* right);
TIVORA_API strutf8 operator+(const strutf8& left, const strutf8& right);

}  // namespace vumo
