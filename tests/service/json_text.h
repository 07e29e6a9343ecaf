// JSON texts, written member by member.
#pragma once

#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <cstdint>
#include <string>

namespace standin {

using JsonWriter = rapidjson::Writer<rapidjson::StringBuffer>;

// A JSON text from a function that writes it.
template <typename Write>
std::string Json(Write write) {
    // The outer braces are set here, so write adds only members, a key and then its value.
    rapidjson::StringBuffer buffer;
    JsonWriter writer(buffer);
    writer.StartObject();
    write(writer);
    writer.EndObject();
    return {buffer.GetString(), buffer.GetSize()};
}

inline void Add(JsonWriter& json, const char* key, const std::string& value) {
    json.Key(key);
    // The length goes along, so a zero byte inside the value is escaped instead of ending it.
    json.String(value.c_str(), rapidjson::SizeType(value.size()));
}

inline void Add(JsonWriter& json, const char* key, int64_t value) {
    json.Key(key);
    json.Int64(value);
}

// write gets the item but not the writer, so it must hold the writer itself. No items give an
// empty array.
template <typename Items, typename Write>
void AddArray(JsonWriter& json, const char* key, const Items& items, Write write) {
    json.Key(key);
    json.StartArray();
    for (const auto& item : items) {
        json.StartObject();
        write(item);
        json.EndObject();
    }
    json.EndArray();
}

}  // namespace standin
