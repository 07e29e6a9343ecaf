/*
 * Walks, reads and writes values, each a marker byte followed by its content in big-endian order.
 * The reading functions compare lengths with the bytes that are left before they use them, and cut
 * what they took off the front of the span. CWalker recurses through objects and arrays and shares
 * Amf0NextProperty with callers that read an object themselves. Strings and names come back as
 * views into the message, so they live only as long as its bytes. The writer appends to the
 * caller's vector and relies on the caller to close each object or ECMA array with End.
 */
#include "engine/modules/net-src/rtmp-src/amf0.h"

#include <bit>

#include "engine/framework/log.h"
#include "engine/net/byte_order.h"

namespace AVE {
namespace {

enum Marker : uint8_t {
    kNumber = 0,
    kBoolean = 1,
    kString = 2,
    kObject = 3,
    kMovieClip = 4,
    kNull = 5,
    kUndefined = 6,
    kReference = 7,
    kEcmaArray = 8,
    kObjectEnd = 9,
    kStrictArray = 10,
    kDate = 11,
    kLongString = 12,
    kUnsupported = 13,
    kRecordSet = 14,
    kXmlDocument = 15,
    kTypedObject = 16,
    kAvmPlus = 17,
};

// Real servers nest two or three levels; a message of nothing but openings would need 4 bytes a
// level and end the stack.
constexpr int kMaxDepth = 32;

// Leaves the span as it is when too few bytes remain.
bool Take(ByteSpan& in, size_t count) {
    if (in.size() < count) return false;
    in = in.subspan(count);
    return true;
}

class CWalker {
public:
    bool Value(ByteSpan& in, int depth = 0) {
        if (in.empty() || depth > kMaxDepth) return false;
        switch (in[0]) {
            case kNumber:
                return Take(in, 9);
            case kBoolean:
                return Take(in, 2);
            case kDate:
                // Marker, eight bytes of time and two of time zone.
                return Take(in, 11);
            case kNull:
            case kUndefined:
            case kUnsupported:
                return Take(in, 1);
            case kString:
                // The marker and a two-byte length come before the text, so "abc" takes 6 bytes.
                // The size is tested first because the length itself may be cut off.
                return in.size() >= 3 && Take(in, size_t{3} + ReadU16(&in[1]));
            case kLongString:
                return in.size() >= 5 && Take(in, size_t{5} + ReadU32(&in[1]));
            case kObject:
                return Take(in, 1) && Properties(in, depth);
            case kEcmaArray:
                // The four bytes of the count are skipped unread: as in an object, the end marker
                // decides where the array stops.
                return Take(in, 5) && Properties(in, depth);
            case kStrictArray:
                return StrictArray(in, depth);
            // Amf0NextProperty consumes the marker that ends an object, so one that arrives here
            // stands where a value should. It counts as a value of one byte and the walk goes on.
            case kObjectEnd:
                // Once a message: one could hold millions.
                if (!m_warned) Log("[WARNING] SkipTypeValue -- Unexpected OBJECT_END !!!\n");
                m_warned = true;
                return Take(in, 1);
            case kMovieClip:
                return Refuse("AMF_MOVIECLIP");
            case kReference:
                return Refuse("AMF_REFERENCE");
            case kRecordSet:
                return Refuse("AMF_RECORDSET");
            case kXmlDocument:
                return Refuse("AMF_XML_DOC");
            case kTypedObject:
                return Refuse("AMF_TYPED_OBJECT");
            case kAvmPlus:
                return Refuse("AMF3");
        }
        Log("[ERROR] SkipTypeValue -- Property [%d] NOT supported !!!\n", in[0]);
        return false;
    }

private:
    static bool Refuse(const char* kind) {
        Log("[ERROR] SkipTypeValue -- %s NOT supported !!!\n", kind);
        return false;
    }

    bool Properties(ByteSpan& in, int depth) {
        std::string_view name;
        bool ok = true;
        while (Amf0NextProperty(in, name, ok))
            if (!Value(in, depth + 1)) return false;
        // The loop ends at the end marker as well as when the bytes run out; only the first leaves
        // ok true.
        return ok;
    }

    bool StrictArray(ByteSpan& in, int depth) {
        if (in.size() < 5) return false;
        const auto count = static_cast<int32_t>(ReadU32(&in[1]));
        in = in.subspan(5);
        // The elements have no names and no end marker, so the count alone ends the array. Value
        // fails on an empty span, which stops the loop when the bytes run out early.
        for (int32_t i = 0; i < count; ++i)
            if (!Value(in, depth + 1)) return false;
        return true;
    }

    bool m_warned = false;
};

std::string_view Text(ByteSpan bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

}  // namespace

bool Amf0SkipValue(ByteSpan& in) {
    return CWalker().Value(in);
}

void Amf0SkipAll(ByteSpan in) {
    // One walker for all values, so that its warning is given once for the whole message.
    CWalker walker;
    while (!in.empty() && walker.Value(in)) {
    }
}

std::optional<double> Amf0ReadNumber(ByteSpan& in) {
    if (in.size() < 9 || in[0] != kNumber) return std::nullopt;
    // The high half comes first: 1.0 is stored as 3F F0 and six zero bytes.
    const uint64_t bits = uint64_t{ReadU32(&in[1])} << 32 | ReadU32(&in[5]);
    in = in.subspan(9);
    return std::bit_cast<double>(bits);
}

std::optional<std::string_view> Amf0ReadString(ByteSpan& in) {
    // The shortest string is an empty short one: the marker and two zero bytes.
    if (in.size() < 3) return std::nullopt;
    size_t header = 3, length = ReadU16(&in[1]);
    // A long string without its full length fails this test and is turned down by the next one, as
    // its marker is not kString.
    if (in[0] == kLongString && in.size() >= 5) {
        header = 5;
        length = ReadU32(&in[1]);
    } else if (in[0] != kString) {
        return std::nullopt;
    }
    // The size is at least the header in both cases, so the subtraction can't wrap.
    if (in.size() - header < length) return std::nullopt;
    const auto text = Text(in.subspan(header, length));
    in = in.subspan(header + length);
    return text;
}

bool Amf0EnterObject(ByteSpan& in) {
    if (in.empty() || in[0] != kObject) return false;
    in = in.subspan(1);
    return true;
}

bool Amf0NextProperty(ByteSpan& in, std::string_view& name, bool& ok) {
    ok = false;
    if (in.size() < 2) return false;
    const size_t length = ReadU16(in.data());
    // An object's usual end, 00 00 09, just passes: 3 - 2 = 1 is more than the name's length of 0.
    if (in.size() - 2 <= length) return false;  // the value's marker must be there too
    name = Text(in.subspan(2, length));
    in = in.subspan(2 + length);
    // Set before the marker is tested, so a regular end returns false with ok true.
    ok = true;
    if (in[0] != kObjectEnd) return true;
    in = in.subspan(1);
    return false;
}

// Writes the lowest bytes of the value, highest first: 0x0102 in two bytes gives 01, then 02.
void CAmf0Writer::BigEndian(uint64_t value, int bytes) {
    while (bytes-- > 0) m_out.push_back(static_cast<uint8_t>(value >> (8 * bytes)));
}

CAmf0Writer& CAmf0Writer::String(std::string_view text) {
    // The short form has a 16-bit length, so 65535 bytes is the most it can hold.
    const bool isLong = text.size() >= 65536;
    m_out.push_back(isLong ? kLongString : kString);
    BigEndian(text.size(), isLong ? 4 : 2);
    m_out.insert(m_out.end(), text.begin(), text.end());
    return *this;
}

CAmf0Writer& CAmf0Writer::Number(double value) {
    m_out.push_back(kNumber);
    BigEndian(std::bit_cast<uint64_t>(value), 8);
    return *this;
}

CAmf0Writer& CAmf0Writer::Boolean(bool value) {
    m_out.push_back(kBoolean);
    m_out.push_back(value);
    return *this;
}

CAmf0Writer& CAmf0Writer::Null() {
    m_out.push_back(kNull);
    return *this;
}

CAmf0Writer& CAmf0Writer::BeginObject() {
    m_out.push_back(kObject);
    return *this;
}

CAmf0Writer& CAmf0Writer::BeginEcmaArray(uint32_t count) {
    m_out.push_back(kEcmaArray);
    BigEndian(count, 4);
    return *this;
}

// A name has no marker, only a two-byte length, so it may have at most 65535 bytes.
CAmf0Writer& CAmf0Writer::Name(std::string_view name) {
    BigEndian(name.size(), 2);
    m_out.insert(m_out.end(), name.begin(), name.end());
    return *this;
}

CAmf0Writer& CAmf0Writer::End() {
    // Gives 00 00 09: an empty name, then the end marker in the place of a value.
    BigEndian(kObjectEnd, 3);
    return *this;
}

}  // namespace AVE
