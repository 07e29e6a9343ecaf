/*
 * Splits bytes into tagged fields in one pass, with a shared position that the two readers move
 * on. Bytes that end early or have an unsupported kind make the whole read fail; empty input gives
 * an empty message.
 */
#include "service/wire_message.h"

namespace standin {

std::optional<WireMessage> WireMessage::Read(const std::string& bytes) {
    size_t at = 0;
    const auto varint = [&]() -> std::optional<uint64_t> {
        uint64_t value = 0;
        // Seven bits a byte, lowest first: AC 02 is 44 + (2 << 7) = 300. Ten bytes are the limit.
        for (int shift = 0; shift < 64 && at < bytes.size(); shift += 7) {
            const auto byte = uint8_t(bytes[at++]);
            value |= uint64_t(byte & 127) << shift;
            if (byte < 128) return value;
        }
        return std::nullopt;
    };
    const auto fixed = [&](size_t size) -> std::optional<uint64_t> {
        if (bytes.size() - at < size) return std::nullopt;
        uint64_t value = 0;
        for (size_t i = 0; i < size; ++i) value |= uint64_t(uint8_t(bytes[at++])) << (8 * i);
        return value;
    };

    WireMessage message;
    while (at < bytes.size()) {
        const auto tag = varint();
        if (!tag) return std::nullopt;
        // Tag 18 is field 2, kind 2.
        const auto field = uint32_t(*tag >> 3);
        const auto kind = *tag & 7;
        if (kind == 2) {
            const auto length = varint();
            // Compared with what is left, as adding a huge length to the position could overflow.
            if (!length || *length > bytes.size() - at) return std::nullopt;
            message.texts[field] = bytes.substr(at, *length);
            at += *length;
            continue;
        }
        const auto value = kind == 0   ? varint()
                           : kind == 1 ? fixed(8)
                           : kind == 5 ? fixed(4)
                                       : std::nullopt;
        if (!value) return std::nullopt;
        message.numbers[field] = *value;
    }
    return message;
}

}  // namespace standin
