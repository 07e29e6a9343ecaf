#include "tivora/stream.h"

#include <algorithm>
#include <cstring>

#include "base/strutf16.h"
#include "tivora/strutf8.h"

namespace vumo {

stream::stream() = default;
stream::stream(const uint8_t* bytes, uint32_t count) {
    assign(bytes, count);
}
stream::stream(const char* text, uint32_t length) {
    assign(text, text && length == 0 ? static_cast<uint32_t>(std::strlen(text)) : length);
}
stream::stream(const char16_t* units, uint32_t count) {
    assign(units, (count ? count : utf16_length(units)) * 2);
}
stream::stream(const stream& other) = default;
stream::stream(stream&& other) noexcept = default;
stream::~stream() = default;

stream& stream::operator=(const stream& other) = default;
stream& stream::operator=(stream&& other) noexcept = default;
stream& stream::operator=(const char* text) {
    assign(text, text ? static_cast<uint32_t>(std::strlen(text)) : 0);
    return *this;
}
stream& stream::operator=(const strutf8& text) {
    assign(text.data(), text.length());
    return *this;
}
stream& stream::operator=(const strutf16& text) {
    assign(text.data(), text.length() * 2);
    return *this;
}

std::string_view stream::view() const {
    return {reinterpret_cast<const char*>(data()), length()};
}

void stream::assign(const void* bytes, uint32_t count) {
    m_buffer.assign(static_cast<const uint8_t*>(bytes), count);
}
void stream::clear() {
    m_buffer.clear();
}
void stream::resize(uint32_t length) {
    m_buffer.resize(length);
}
void stream::append(const void* bytes, uint32_t count) {
    m_buffer.append(static_cast<const uint8_t*>(bytes), count);
}
void stream::replace(uint32_t pos, uint32_t count, const void* bytes, uint32_t n) {
    m_buffer.replace(pos, count, static_cast<const uint8_t*>(bytes), bytes ? n : 0);
}

void stream::grow(uint32_t length) {
    const uint32_t added = length - m_buffer.length();
    std::memset(m_buffer.extend(added), 0, added);
}

bool stream::getbit(uint32_t index) const {
    return index / 8 < length() && (data()[index / 8] & (0x80 >> index % 8));
}

void stream::setbit(uint32_t index, bool on) {
    if (index / 8 >= length()) grow(index / 8 + 1);
    const uint8_t bit = static_cast<uint8_t>(0x80 >> index % 8);
    uint8_t& byte = data()[index / 8];
    byte = static_cast<uint8_t>(on ? byte | bit : byte & ~bit);
}

stream& stream::operator&=(const stream& other) {
    const uint32_t common = std::min(length(), other.length());
    for (uint32_t i = 0; i < common; ++i) data()[i] &= other.data()[i];
    return *this;
}

stream& stream::operator|=(const stream& other) {
    if (other.length() > length()) grow(other.length());
    for (uint32_t i = 0; i < other.length(); ++i) data()[i] |= other.data()[i];
    return *this;
}

void stream::attach(uint8_t* buffer, uint32_t n) {
    m_buffer.attach(buffer, n);
}
uint8_t* stream::detach() {
    return m_buffer.detach();
}

}  // namespace vumo
