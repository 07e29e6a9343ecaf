// AMF0, the value format of RTMP commands and data messages.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace AVE {

using ByteSpan = std::span<const uint8_t>;

// Walks one value of any kind and moves `in` behind it. False: the value does not fit, nests too
// deeply or is of a kind that no command uses.
bool Amf0SkipValue(ByteSpan& in);

// Walks values until the bytes end or one of them fails.
void Amf0SkipAll(ByteSpan in);

// A number or a string (short or long). Empty, with `in` unmoved, when something else stands there.
std::optional<double> Amf0ReadNumber(ByteSpan& in);
std::optional<std::string_view> Amf0ReadString(ByteSpan& in);

// Enters an object: true when one begins here.
bool Amf0EnterObject(ByteSpan& in);
// The next property's name, with `in` at its value. False at the object's end, which is then
// consumed, and when the bytes end early; `ok` tells the two apart.
bool Amf0NextProperty(ByteSpan& in, std::string_view& name, bool& ok);

// Appends values to a message's payload.
class CAmf0Writer {
public:
    explicit CAmf0Writer(std::vector<uint8_t>& out) : m_out(out) {}

    CAmf0Writer& String(std::string_view text);
    CAmf0Writer& Number(double value);
    CAmf0Writer& Boolean(bool value);
    CAmf0Writer& Null();
    CAmf0Writer& BeginObject();
    CAmf0Writer& BeginEcmaArray(uint32_t count);
    // A property's name; its value follows.
    CAmf0Writer& Name(std::string_view name);
    CAmf0Writer& End();

private:
    void BigEndian(uint64_t value, int bytes);

    std::vector<uint8_t>& m_out;
};

}  // namespace AVE
