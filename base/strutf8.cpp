#include "tivora/strutf8.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "base/charset.h"
#include "base/strutf16.h"

namespace vumo {
namespace {

constexpr int kFormatLimit = 512 * 1024;

uint32_t TextLength(const char* text, uint32_t length) {
    return text && length == 0 ? static_cast<uint32_t>(std::strlen(text)) : length;
}

char Lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}
char Upper(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
}
bool SameLetter(char a, char b) {
    return Upper(a) == Upper(b);
}

bool IsBlank(char c) {
    return c == ' ' || c == '\t' || c == '\r' || c == '\n';
}

}  // namespace

strutf8::strutf8() = default;
strutf8::strutf8(const char* text, uint32_t length) {
    assign(text, length);
}
strutf8::strutf8(const std::string& text) : strutf8(std::string_view(text)) {}
strutf8::strutf8(std::string_view text) {
    m_buffer.assign(text.data(), static_cast<uint32_t>(text.size()));
}
strutf8::strutf8(const char16_t* units, uint32_t count) {
    vumoconv_utf16_to_utf8(units, count ? count : utf16_length(units), *this);
}
strutf8::strutf8(const strutf16& text) {
    vumoconv_utf16_to_utf8(text.data(), text.length(), *this);
}
strutf8::strutf8(const strutf8& other) = default;
strutf8::strutf8(strutf8&& other) noexcept = default;
strutf8::~strutf8() = default;

strutf8& strutf8::operator=(const strutf8& other) = default;
strutf8& strutf8::operator=(strutf8&& other) noexcept = default;
strutf8& strutf8::operator=(const char* text) {
    assign(text);
    return *this;
}
strutf8& strutf8::operator=(const strutf16& text) {
    return *this = strutf8(text);
}

void strutf8::assign(const char* text, uint32_t length) {
    m_buffer.assign(text, TextLength(text, length));
}
void strutf8::clear() {
    m_buffer.clear();
}
void strutf8::resize(uint32_t length) {
    m_buffer.resize(length);
}
void strutf8::reserve(uint32_t length) {
    m_buffer.reserve(length);
}

strutf8& strutf8::append(const char* text, uint32_t length) {
    m_buffer.append(text, TextLength(text, length));
    return *this;
}
strutf8& strutf8::append(const strutf8& other, uint32_t pos, uint32_t count) {
    if (uint64_t{pos} + count > other.length()) return *this;
    return *this += other.substr(pos, count);
}
strutf8& strutf8::operator+=(const strutf8& other) {
    m_buffer.append(other.data(), other.length());
    return *this;
}

strutf8& strutf8::format(const char* format, ...) {
    // Into a new text: the arguments may point into this one.
    strutf8 result;
    result.resize(1023);
    for (int attempt = 0; attempt < 2; ++attempt) {
        va_list args;
        va_start(args, format);
        const int length = std::vsnprintf(result.data(), result.length() + 1, format, args);
        va_end(args);
        if (length < 0 || length >= kFormatLimit) {
            result.clear();
            break;
        }
        const bool complete = static_cast<uint32_t>(length) <= result.length();
        result.resize(static_cast<uint32_t>(length));
        if (complete) break;
    }
    return *this = std::move(result);
}

int strutf8::find(const char* pattern, uint32_t start, bool ignoreCase) const {
    if (!pattern || !*pattern || start >= length()) return -1;
    const std::string_view text = view();
    const std::string_view wanted = pattern;
    if (!ignoreCase) {
        const size_t at = text.find(wanted, start);
        return at == text.npos ? -1 : static_cast<int>(at);
    }
    const auto at =
        std::search(text.begin() + start, text.end(), wanted.begin(), wanted.end(), SameLetter);
    return at == text.end() ? -1 : static_cast<int>(at - text.begin());
}

int strutf8::rfind(const char* pattern, uint32_t offset, bool ignoreCase) const {
    if (!pattern || !*pattern || offset > length()) return -1;
    const std::string_view text = view().substr(0, length() - offset);
    const std::string_view wanted = pattern;
    if (!ignoreCase) {
        const size_t at = text.rfind(wanted);
        return at == text.npos ? -1 : static_cast<int>(at);
    }
    const auto at =
        std::find_end(text.begin(), text.end(), wanted.begin(), wanted.end(), SameLetter);
    return at == text.end() ? -1 : static_cast<int>(at - text.begin());
}

void strutf8::replace(uint32_t pos, uint32_t count, const char* text) {
    if (text) m_buffer.replace(pos, count, text, TextLength(text, 0));
}

strutf8 strutf8::substr(uint32_t pos, uint32_t count) const {
    if (pos > length()) return {};
    if (count == static_cast<uint32_t>(-1)) count = length() - pos;
    if (uint64_t{pos} + count > length()) return {};
    return strutf8(c_str() + pos, count);
}

int strutf8::compare(uint32_t pos, uint32_t count, const strutf8& other) const {
    if (uint64_t{pos} + count > length()) return -1;
    return std::strcmp(substr(pos, count).c_str(), other.c_str());
}

void strutf8::tolower() {
    std::transform(data(), data() + length(), data(), Lower);
}
void strutf8::toupper() {
    std::transform(data(), data() + length(), data(), Upper);
}

void strutf8::trim(bool right, bool left) {
    std::string_view rest = view();
    while (right && !rest.empty() && IsBlank(rest.back())) rest.remove_suffix(1);
    while (left && !rest.empty() && IsBlank(rest.front())) rest.remove_prefix(1);
    if (rest.empty()) return clear();
    const uint32_t begin = static_cast<uint32_t>(rest.data() - data());
    const uint32_t end = begin + static_cast<uint32_t>(rest.size());
    m_buffer.replace(end, length() - end, nullptr, 0);
    m_buffer.replace(0, begin, nullptr, 0);
}

strutf8 operator+(const strutf8& left, const char* right) {
    strutf8 sum = left;
    sum += right;
    return sum;
}
strutf8 operator+(const strutf8& left, const strutf8& right) {
    strutf8 sum = left;
    sum += right;
    return sum;
}

}  // namespace vumo
