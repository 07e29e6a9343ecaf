#pragma once

#include <cstdint>
#include <string_view>

#include "tivora/export.h"
#include "tivora/unit_buffer.h"

namespace vumo {

class strutf8;
class strutf16;

// Bytes, zeros included; one more zero byte always follows the content.
// data() of an empty stream is null. Not to be shared between threads unlocked.
class TIVORA_API stream {
public:
    stream();
    stream(const uint8_t* bytes, uint32_t count);
    // A length of 0 means up to the terminator.
    stream(const char* text, uint32_t length = 0);
    // The raw units, 2 bytes each; a count of 0 means up to the zero unit.
    stream(const char16_t* units, uint32_t count);
    stream(const stream& other);
    stream(stream&& other) noexcept;
    virtual ~stream();

    stream& operator=(const stream& other);
    stream& operator=(stream&& other) noexcept;
    stream& operator=(const char* text);
    stream& operator=(const strutf8& text);
    stream& operator=(const strutf16& text);

    uint32_t capacity() const { return m_buffer.capacity(); }
    uint32_t length() const { return m_buffer.length(); }
    uint32_t size() const { return m_buffer.length(); }
    bool empty() const { return m_buffer.length() == 0; }
    uint8_t* data() { return m_buffer.data(); }
    const uint8_t* data() const { return m_buffer.data(); }
    uint8_t& operator[](uint32_t index) { return m_buffer.data()[index]; }
    uint8_t operator[](uint32_t index) const { return m_buffer.data()[index]; }
    std::string_view view() const;

    void assign(const void* bytes, uint32_t count);
    void clear();
    // The bytes between the old and the new length are not initialised.
    void resize(uint32_t length);
    void append(const void* bytes, uint32_t count);
    // No change when the range passes the end; null bytes or n = 0 erase.
    void replace(uint32_t pos, uint32_t count, const void* bytes, uint32_t n);

    // Bit 0 is the highest bit of the first byte. Bits beyond the content read as 0; setting one
    // grows the stream with zeros.
    bool getbit(uint32_t index) const;
    void setbit(uint32_t index, bool on);

    // AND over the shorter of the two lengths; the length stays.
    stream& operator&=(const stream& other);
    // OR over the other's length; grows with zeros to it first.
    stream& operator|=(const stream& other);

    // Takes over a malloc()ed buffer of n bytes.
    void attach(uint8_t* buffer, uint32_t n);
    // Hands the buffer to the caller, who free()s it, and leaves the stream empty.
    uint8_t* detach();

    friend bool operator==(const stream& a, const stream& b) { return a.view() == b.view(); }
    friend bool operator!=(const stream& a, const stream& b) { return a.view() != b.view(); }

private:
    void grow(uint32_t length);

    unit_buffer<uint8_t> m_buffer;
};

}  // namespace vumo
