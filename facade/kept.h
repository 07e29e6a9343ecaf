// Copies of a callback's arguments, for a call that is made after the callback has returned:
// Keep() makes the copy, Given() the argument again. Texts may be null and stay so.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace VUMO::TIVORA {

using KeptText = std::optional<std::string>;

template <class Value>
Value Keep(const Value& value) {
    return value;
}
inline KeptText Keep(const char* text) {
    return text ? KeptText(text) : std::nullopt;
}

template <class Value>
const Value& Given(const Value& value) {
    return value;
}
inline const char* Given(const KeptText& text) {
    return text ? text->c_str() : nullptr;
}

// An array of a callback, which may be null.
template <class Record>
std::vector<Record> List(const Record* records, unsigned count) {
    return records ? std::vector<Record>(records, records + count) : std::vector<Record>();
}

}  // namespace VUMO::TIVORA
