// Builds the JSON documents of room requests. Names and texts are copied into the document.
#pragma once

#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <concepts>
#include <string>
#include <string_view>

namespace VUMO::ROOM {

inline void JsonAddStringMember(rapidjson::Document& document, std::string_view key,
                                std::string_view value) {
    auto& memory = document.GetAllocator();
    const auto copy = [&](std::string_view text) {
        return rapidjson::Value(text.data(), static_cast<rapidjson::SizeType>(text.size()), memory);
    };
    document.AddMember(copy(key), copy(value), memory);
}

// Most texts of a request are left out when empty.
inline void JsonAddTextIfAny(rapidjson::Document& document, std::string_view key,
                             std::string_view value) {
    if (!value.empty()) JsonAddStringMember(document, key, value);
}

// Written with the width and signedness of the value.
template <std::integral T>
void JsonAddIntMember(rapidjson::Document& document, std::string_view key, T value) {
    auto& memory = document.GetAllocator();
    rapidjson::Value name(key.data(), static_cast<rapidjson::SizeType>(key.size()), memory);
    document.AddMember(name, value, memory);
}

// Compact, members in the order in which they were added.
inline std::string SerializeJsonDocument(const rapidjson::Document& document) {
    rapidjson::StringBuffer buffer;
    rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
    document.Accept(writer);
    return {buffer.GetString(), buffer.GetSize()};
}

}  // namespace VUMO::ROOM
