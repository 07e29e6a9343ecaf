// Copies of a callback's arguments, for a call that is made after the callback has returned:
// Keep() makes the copy, Given() the argument again. What was null stays null.
#pragma once

#include <optional>
#include <string>
#include <tuple>
#include <vector>

namespace VUMO::TIVORA {

using KeptText = std::optional<std::string>;

inline const char* TextOf(const KeptText& text) {
    return text ? text->c_str() : nullptr;
}

// An array and its length, two arguments in one.
template <class Record>
std::vector<Record> List(const Record* records, unsigned count) {
    return records ? std::vector<Record>(records, records + count) : std::vector<Record>();
}

template <class Value>
Value Keep(const Value& value) {
    return value;
}
inline KeptText Keep(const char* text) {
    return text ? KeptText(text) : std::nullopt;
}
template <class Record>
std::optional<Record> Keep(const Record* record) {
    return record ? std::optional<Record>(*record) : std::nullopt;
}

template <class Value>
std::tuple<const Value&> Given(const Value& value) {
    return value;
}
inline std::tuple<const char*> Given(const KeptText& text) {
    return TextOf(text);
}
template <class Record>
std::tuple<const Record*> Given(const std::optional<Record>& record) {
    return record ? &*record : nullptr;
}
template <class Record>
std::tuple<const Record*, unsigned> Given(const std::vector<Record>& records) {
    return {records.empty() ? nullptr : records.data(), unsigned(records.size())};
}

// Calls with all the arguments that were kept.
template <class Call, class... Kept>
void CallWith(Call&& call, const std::tuple<Kept...>& kept) {
    std::apply(
        call, std::apply([](const auto&... each) { return std::tuple_cat(Given(each)...); }, kept));
}

}  // namespace VUMO::TIVORA
