#pragma once

#include <rapidjson/fwd.h>

#include <cstdint>
#include <memory>
#include <string>

#include "tivora/strutf8.h"

namespace VUMO::AV {

// Reads JSON that came from outside. Nothing here fails loudly: a missing member, a wrong type or
// an index beyond the end gives an empty wrapper, 0 or "".
//
// Members and elements share the parsed document and keep it alive, so taking one costs next to
// nothing and it outlives its parent. Nobody changes a document: threads may share it.
class CVumoJson {
public:
    CVumoJson() = default;
    explicit CVumoJson(const char* text) { Parse(text); }

    // False: no JSON or more than any answer needs, which is logged, and the wrapper is empty. A
    // null text changes nothing.
    bool Parse(const char* text);
    bool IsValid() const { return m_value != nullptr; }

    bool HasMember(const char* name) const;
    CVumoJson operator[](const char* name) const;
    CVumoJson operator[](unsigned int index) const;
    // So that a literal 0 is no null name.
    CVumoJson operator[](int index) const { return (*this)[static_cast<unsigned int>(index)]; }
    bool IsNull() const;  // the value null, which is not the same as a missing one
    bool IsArray() const;
    unsigned int GetArraySize() const;

    // A text value is read as a number: leading blanks, sign, "0x", up to the first other
    // character.
    int GetInt() const;
    unsigned int GetUInt() const;
    uint64_t GetUInt64() const;
    // Of a floating-point value, or of an integer that fits an int; no texts.
    double GetDouble() const;

    vumo::strutf8 GetString() const;
    std::string GetStdString() const;
    // Null when the value is no text.
    std::shared_ptr<vumo::strutf8> GetSharedString() const;

    // Makes this wrapper own a copy of the value.
    void SetValue(const rapidjson::Value& value);

private:
    using Document = std::shared_ptr<const rapidjson::Document>;
    CVumoJson(Document document, const rapidjson::Value* value);
    const rapidjson::Value* Find(const char* name) const;

    Document m_document;
    const rapidjson::Value* m_value = nullptr;
};

}  // namespace VUMO::AV
