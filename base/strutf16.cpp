#include "base/strutf16.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "base/charset.h"
#include "tivora/strutf8.h"

namespace vumo {

uint32_t utf16_length(const char16_t* units) {
    return units ? static_cast<uint32_t>(std::char_traits<char16_t>::length(units)) : 0;
}

strutf16::strutf16(const char16_t* units, uint32_t count) {
    assign(units, count);
}
strutf16::strutf16(const char* utf8, uint32_t length) {
    assign_utf8(utf8, length);
}
strutf16::strutf16(const strutf8& text) {
    assign_utf8(text.data(), text.length());
}

strutf16& strutf16::operator=(const char* utf8) {
    assign_utf8(utf8, 0);
    return *this;
}
strutf16& strutf16::operator=(const strutf8& text) {
    assign_utf8(text.data(), text.length());
    return *this;
}

void strutf16::assign_utf8(const char* text, uint32_t length) {
    clear();
    if (text && length == 0) length = static_cast<uint32_t>(std::strlen(text));
    vumoconv_utf8_to_utf16(text, length, *this);
}

std::u16string_view strutf16::view() const {
    return {data(), length()};
}

void strutf16::assign(const char16_t* units, uint32_t count) {
    m_buffer.assign(units, count ? count : utf16_length(units));
}
void strutf16::append(const char16_t* units, uint32_t count) {
    m_buffer.append(units, count ? count : utf16_length(units));
}

int strutf16::find(const char16_t* units, uint32_t start) const {
    if (!units || !*units) return -1;
    const size_t at = view().find(units, start);
    return at == std::u16string_view::npos ? -1 : static_cast<int>(at);
}

void strutf16::tolower() {
    for (char16_t* c = m_buffer.data(); c != m_buffer.data() + length(); ++c)
        if (*c >= u'A' && *c <= u'Z') *c += 32;
}
void strutf16::toupper() {
    for (char16_t* c = m_buffer.data(); c != m_buffer.data() + length(); ++c)
        if (*c >= u'a' && *c <= u'z') *c -= 32;
}

void strutf16::trim(bool right, bool left) {
    std::u16string_view rest = view();
    while (right && !rest.empty() && rest.back() == u' ') rest.remove_suffix(1);
    while (left && !rest.empty() && rest.front() == u' ') rest.remove_prefix(1);
    m_buffer.assign(rest.data(), static_cast<uint32_t>(rest.size()));
}

}  // namespace vumo
