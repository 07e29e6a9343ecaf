// The JSON documents of room requests.
#pragma once

#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

namespace VUMO::ROOM {

struct JsonMember;
using JsonObject = std::vector<JsonMember>;  // in the order in which it is written

enum class JsonEmpty { kLeftOut, kWritten };

// {"key", 5}, {"key", "text"}, {"key", JsonObject{…}} or {"key", std::vector<JsonObject>{…}}.
// Empty texts are left out unless the member says otherwise.
struct JsonMember {
    std::string key;
    std::variant<std::string, int64_t, uint64_t, JsonObject, std::vector<JsonObject>> value;
    JsonEmpty empty = JsonEmpty::kLeftOut;

    JsonMember(std::string key, std::string text, JsonEmpty empty = JsonEmpty::kLeftOut)
        : key(std::move(key)), value(std::move(text)), empty(empty) {}
    JsonMember(std::string key, JsonObject object)
        : key(std::move(key)), value(std::move(object)) {}
    JsonMember(std::string key, std::vector<JsonObject> array)
        : key(std::move(key)), value(std::move(array)) {}
    template <typename T>
    requires(std::is_integral_v<T> || std::is_enum_v<T>) JsonMember(std::string key, T number)
        : key(std::move(key)) {
        if constexpr (std::is_unsigned_v<T>) {
            value = uint64_t(number);
        } else {
            value = int64_t(number);
        }
    }
};

// Names and texts are copied into the document.
inline void JsonAddMembers(rapidjson::Value& to, const JsonObject& members,
                           rapidjson::Document::AllocatorType& memory) {
    const auto copy = [&](const std::string& text) {
        return rapidjson::Value(text.data(), rapidjson::SizeType(text.size()), memory);
    };
    const auto object = [&](const JsonObject& inner) {
        rapidjson::Value value(rapidjson::kObjectType);
        JsonAddMembers(value, inner, memory);
        return value;
    };
    for (const JsonMember& member : members) {
        rapidjson::Value value;
        if (const auto* text = std::get_if<std::string>(&member.value)) {
            if (text->empty() && member.empty == JsonEmpty::kLeftOut) continue;
            value = copy(*text);
        } else if (const auto* number = std::get_if<int64_t>(&member.value)) {
            value.SetInt64(*number);
        } else if (const auto* big = std::get_if<uint64_t>(&member.value)) {
            value.SetUint64(*big);
        } else if (const auto* inner = std::get_if<JsonObject>(&member.value)) {
            value = object(*inner);
        } else {
            value.SetArray();
            for (const auto& item : std::get<std::vector<JsonObject>>(member.value))
                value.PushBack(object(item), memory);
        }
        to.AddMember(copy(member.key), value, memory);
    }
}

// Compact, members in the order in which they were added.
inline std::string SerializeJsonDocument(const rapidjson::Document& document) {
    rapidjson::StringBuffer buffer;
    rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
    document.Accept(writer);
    return {buffer.GetString(), buffer.GetSize()};
}

inline std::string JsonText(const JsonObject& members) {
    rapidjson::Document document(rapidjson::kObjectType);
    JsonAddMembers(document, members, document.GetAllocator());
    return SerializeJsonDocument(document);
}

}  // namespace VUMO::ROOM
