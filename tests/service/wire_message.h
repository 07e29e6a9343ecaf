// Protocol buffers by hand: enough to write and read the push server's flat messages.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

namespace standin {

class WireWriter {
public:
    WireWriter& Number(uint32_t field, uint64_t value) {
        Varint(field << 3);
        Varint(value);
        return *this;
    }
    WireWriter& Bytes(uint32_t field, const std::string& value) {
        Varint(field << 3 | 2);
        Varint(value.size());
        m_text += value;
        return *this;
    }
    const std::string& Text() const { return m_text; }

private:
    void Varint(uint64_t value) {
        for (; value > 127; value >>= 7) m_text += char(value | 128);
        m_text += char(value);
    }
    std::string m_text;
};

// The last value of each field. Fixed numbers count as numbers.
struct WireMessage {
    std::map<uint32_t, uint64_t> numbers;
    std::map<uint32_t, std::string> texts;

    bool Has(uint32_t field) const { return numbers.count(field) || texts.count(field); }
    uint64_t Number(uint32_t field) const {
        const auto found = numbers.find(field);
        return found == numbers.end() ? 0 : found->second;
    }
    std::string Text(uint32_t field) const {
        const auto found = texts.find(field);
        return found == texts.end() ? "" : found->second;
    }

    static std::optional<WireMessage> Read(const std::string& bytes);
};

}  // namespace standin
