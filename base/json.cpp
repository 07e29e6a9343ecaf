#include "base/json.h"

#include <rapidjson/document.h>
#include <rapidjson/error/en.h>

#include <utility>
#include <vector>

#include "base/log.h"
#include "base/number_text.h"
#include "base/redact.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "VumoJson";

// Some 3 times what a room of 40,000 streams lists. More would cost seconds and gigabytes: a value
// of two bytes takes dozens in memory. A longer text is refused.
constexpr size_t kMaxValues = 2000000;

bool HasTooManyValues(const char* text) {
    size_t count = 1;
    bool isInText = false;
    for (; *text; ++text) {
        if (*text == '"') {
            isInText = !isInText;
        } else if (isInText) {
            if (*text == '\\' && text[1]) ++text;
        } else if (*text == ',' || *text == ':' || *text == '[' || *text == '{') {
            ++count;  // each has one behind it, unless the list is empty
        }
    }
    return count > kMaxValues;
}

// Copies a value of any depth without recursion: it may have come from outside.
void CopyValue(const rapidjson::Value& from, rapidjson::Document& to) {
    auto& memory = to.GetAllocator();
    std::vector<std::pair<const rapidjson::Value*, rapidjson::Value*>> open{{&from, &to}};
    while (!open.empty()) {
        const auto [source, target] = open.back();
        open.pop_back();
        if (source->IsObject()) {
            target->SetObject();
            for (const auto& member : source->GetObject())
                target->AddMember(rapidjson::Value(member.name, memory), rapidjson::Value(),
                                  memory);
            auto copy = target->MemberBegin();
            for (const auto& member : source->GetObject())
                open.emplace_back(&member.value, &(copy++)->value);
        } else if (source->IsArray()) {
            target->SetArray();
            for (rapidjson::SizeType i = 0; i < source->Size(); ++i)
                target->PushBack(rapidjson::Value(), memory);
            for (rapidjson::SizeType i = 0; i < source->Size(); ++i)
                open.emplace_back(&(*source)[i], &(*target)[i]);
        } else if (source->IsString()) {
            target->SetString(source->GetString(), source->GetStringLength(), memory);
        } else {
            target->CopyFrom(*source, memory);
        }
    }
}

}  // namespace

CVumoJson::CVumoJson(Document document, const rapidjson::Value* value)
    : m_document(std::move(document)), m_value(value) {}

bool CVumoJson::Parse(const char* text) {
    if (!text) return false;
    *this = CVumoJson();
    if (HasTooManyValues(text)) {
        TV_LOG(ESYSLOG_ERROR, "json has too many values");
        return false;
    }
    auto document = std::make_shared<rapidjson::Document>();
    // Not recursive: a text of nothing but "[" must not use up the stack.
    document->Parse<rapidjson::kParseIterativeFlag>(text);
    if (document->HasParseError()) {
        const auto error = document->GetParseError();
        TV_LOG(ESYSLOG_ERROR, "json parse error: %d, %s", error,
               rapidjson::GetParseError_En(error));
        TV_LOG(ESYSLOG_DEBUG, "content: %s", RedactSecrets(text).c_str());
        return false;
    }
    m_value = document.get();
    m_document = std::move(document);
    return true;
}

const rapidjson::Value* CVumoJson::Find(const char* name) const {
    if (!name || !m_value || !m_value->IsObject()) return nullptr;
    const auto member = m_value->FindMember(name);
    return member == m_value->MemberEnd() ? nullptr : &member->value;
}

bool CVumoJson::HasMember(const char* name) const {
    return Find(name) != nullptr;
}

CVumoJson CVumoJson::operator[](const char* name) const {
    const rapidjson::Value* value = Find(name);
    return value ? CVumoJson(m_document, value) : CVumoJson();
}

CVumoJson CVumoJson::operator[](unsigned int index) const {
    return index < GetArraySize() ? CVumoJson(m_document, &(*m_value)[index]) : CVumoJson();
}

bool CVumoJson::IsNull() const {
    return m_value && m_value->IsNull();
}

bool CVumoJson::IsArray() const {
    return m_value && m_value->IsArray();
}

unsigned int CVumoJson::GetArraySize() const {
    return IsArray() ? m_value->Size() : 0;
}

// The number parsers store what they could read even when they return false.
int CVumoJson::GetInt() const {
    int32_t number = 0;
    if (m_value && m_value->IsInt())
        number = m_value->GetInt();
    else if (m_value && m_value->IsString())
        vumo_text_to_int32(m_value->GetString(), &number);
    return number;
}

unsigned int CVumoJson::GetUInt() const {
    uint32_t number = 0;
    if (m_value && m_value->IsUint())
        number = m_value->GetUint();
    else if (m_value && m_value->IsString())
        vumo_text_to_uint32(m_value->GetString(), &number);
    return number;
}

uint64_t CVumoJson::GetUInt64() const {
    uint64_t number = 0;
    if (m_value && m_value->IsUint64())
        number = m_value->GetUint64();
    else if (m_value && m_value->IsString())
        vumo_text_to_uint64(m_value->GetString(), &number);
    return number;
}

double CVumoJson::GetDouble() const {
    return m_value && (m_value->IsDouble() || m_value->IsInt()) ? m_value->GetDouble() : 0;
}

vumo::strutf8 CVumoJson::GetString() const {
    return vumo::strutf8(GetStdString());
}

std::string CVumoJson::GetStdString() const {
    if (!m_value || !m_value->IsString()) return {};
    return {m_value->GetString(), m_value->GetStringLength()};
}

std::shared_ptr<vumo::strutf8> CVumoJson::GetSharedString() const {
    if (!m_value || !m_value->IsString()) return nullptr;
    return std::make_shared<vumo::strutf8>(GetString());
}

void CVumoJson::SetValue(const rapidjson::Value& value) {
    auto document = std::make_shared<rapidjson::Document>();
    CopyValue(value, *document);
    m_value = document.get();
    m_document = std::move(document);
}

}  // namespace VUMO::AV
