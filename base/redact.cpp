#include "base/redact.h"

#include <algorithm>

namespace {

constexpr std::string_view kSecrets[] = {
    "token_key", "tv_key",      "vp_key",       "session_secret", "signature",
    "AppSecret", "third_token", "custom_token", "liteSign",
};

constexpr size_t kMaxShown = 16 << 10;
constexpr auto kEnd = std::string_view::npos;

// Where the value of the member begins whose name ends before at; kEnd when no member does.
size_t FindValue(std::string_view text, size_t at) {
    // A text inside a text has its quotes escaped.
    at = text.find_first_not_of('\\', at);
    if (at == kEnd || text[at] != '"') return kEnd;
    at = text.find_first_not_of(" \t\r\n", at + 1);
    if (at == kEnd || text[at] != ':') return kEnd;
    return text.find_first_not_of(" \t\r\n\\", at + 1);
}

size_t FindValueEnd(std::string_view text, size_t begin) {
    if (text[begin] != '"') return std::min(text.find_first_of(",}]", begin), text.size());
    const bool nested = text[begin - 1] == '\\';
    for (size_t i = begin + 1; i < text.size(); ++i) {
        if (text[i] == '"') return i;
        if (text[i] == '\\' && !nested) ++i;
    }
    return text.size();
}

void RedactMember(std::string& text, std::string_view name) {
    for (size_t at = text.find(name); at != kEnd; at = text.find(name, at)) {
        at += name.size();
        const size_t begin = FindValue(text, at);
        if (begin == kEnd) continue;
        const size_t first = text[begin] == '"' ? begin + 1 : begin;
        text.erase(first, FindValueEnd(text, begin) - first);
    }
}

// "...?token=x" in URLs, and in the names of streams that are published with parameters.
void RedactQueries(std::string& text) {
    size_t end = 0;
    for (size_t at = text.find('?'); at != kEnd; at = text.find('?', end)) {
        end = std::min(text.find_first_of("\"\\ \t\r\n", at), text.size());
        if (std::string_view(text).substr(at, end - at).find('=') == kEnd) continue;
        text.erase(at + 1, end - at - 1);
        end = at + 1;
    }
}

}  // namespace

std::string RedactSecrets(std::string_view text, std::initializer_list<std::string_view> members) {
    std::string shown(text.substr(0, kMaxShown));
    for (const std::string_view name : kSecrets) RedactMember(shown, name);
    for (const std::string_view name : members) RedactMember(shown, name);
    RedactQueries(shown);
    return shown;
}
