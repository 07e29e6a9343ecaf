#include "base/charset.h"

#include <iconv.h>

#include <cstdlib>
#include <memory>

namespace {

struct Freed {
    void operator()(void* memory) const { std::free(memory); }
};

struct Converted {
    std::unique_ptr<char, Freed> bytes;  // with one zero byte behind them
    uint32_t length = 0;
};

// `room` has to suffice for every valid input.
Converted Convert(const char* target, const char* source, const void* in, size_t inBytes,
                  size_t room) {
    if (!in || inBytes == 0) return {};
    const iconv_t converter = iconv_open(target, source);
    if (converter == reinterpret_cast<iconv_t>(-1)) return {};

    Converted out{std::unique_ptr<char, Freed>(static_cast<char*>(std::malloc(room + 1)))};
    char* from = static_cast<char*>(const_cast<void*>(in));
    char* to = out.bytes.get();
    size_t left = room;
    const bool good =
        to && iconv(converter, &from, &inBytes, &to, &left) != static_cast<size_t>(-1);
    iconv_close(converter);
    if (!good || left == room) return {};
    *to = '\0';
    out.length = static_cast<uint32_t>(room - left);
    return out;
}

Converted ToUtf16(const char* source, const char* text, uint32_t n) {
    return Convert("UTF-16LE", source, text, n, size_t{n} * 2 + 2);
}
Converted ToUtf8(const char16_t* units, uint32_t n) {
    return Convert("UTF-8", "UTF-16LE", units, size_t{n} * 2, size_t{n} * 3 + 1);
}
Converted ToGbk(const char16_t* units, uint32_t n) {
    return Convert("GBK", "UTF-16LE", units, size_t{n} * 2, size_t{n} * 2 + 1);
}

bool Assign(const Converted& converted, vumo::strutf16& out) {
    if (!converted.bytes) return false;
    out.assign(reinterpret_cast<const char16_t*>(converted.bytes.get()), converted.length / 2);
    return true;
}
bool Assign(const Converted& converted, vumo::strutf8& out) {
    if (!converted.bytes) return false;
    out.assign(converted.bytes.get(), converted.length);
    return true;
}

template <class Unit>
uint32_t HandOver(Converted converted, Unit** out) {
    if (!converted.bytes) return 0;
    *out = reinterpret_cast<Unit*>(converted.bytes.release());
    return converted.length / sizeof(Unit);
}

}  // namespace

bool vumoconv_gbk_to_utf16(const char* text, uint32_t n, vumo::strutf16& out) {
    return Assign(ToUtf16("GBK", text, n), out);
}
bool vumoconv_utf8_to_utf16(const char* text, uint32_t n, vumo::strutf16& out) {
    return Assign(ToUtf16("UTF-8", text, n), out);
}
bool vumoconv_utf16_to_utf8(const char16_t* units, uint32_t n, vumo::strutf8& out) {
    return Assign(ToUtf8(units, n), out);
}
bool vumoconv_utf16_to_gbk(const char16_t* units, uint32_t n, vumo::strutf8& out) {
    return Assign(ToGbk(units, n), out);
}

uint32_t vumoconv_gbk_to_utf16_buf(const char* text, uint32_t n, char16_t** out) {
    return out ? HandOver(ToUtf16("GBK", text, n), out) : 0;
}
uint32_t vumoconv_utf8_to_utf16_buf(const char* text, uint32_t n, char16_t** out) {
    return out ? HandOver(ToUtf16("UTF-8", text, n), out) : 0;
}
uint32_t vumoconv_utf16_to_utf8_buf(const char16_t* units, uint32_t n, char** out) {
    return out ? HandOver(ToUtf8(units, n), out) : 0;
}
uint32_t vumoconv_utf16_to_gbk_buf(const char16_t* units, uint32_t n, char** out) {
    return out ? HandOver(ToGbk(units, n), out) : 0;
}
