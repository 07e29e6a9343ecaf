#include "base/control_characters.h"

#include <cstdio>

namespace {

// How many bytes of a control character the text begins with; 0: none.
size_t ControlLength(std::string_view text) {
    const auto first = static_cast<unsigned char>(text[0]);
    if (first < 0x20 || first == 0x7f) return 1;
    return first == 0xc2 && text.size() > 1 && (text[1] & 0xe0) == 0x80 ? 2 : 0;
}

}  // namespace

bool HasControls(std::string_view text) {
    for (; !text.empty(); text.remove_prefix(1))
        if (ControlLength(text) != 0) return true;
    return false;
}

std::string EscapeControls(std::string_view text) {
    std::string escaped;
    while (!text.empty()) {
        const size_t count = ControlLength(text);
        if (count == 0) escaped += text[0];
        for (size_t i = 0; i < count; ++i) {
            char hex[5];
            snprintf(hex, sizeof hex, "\\x%02x", static_cast<unsigned char>(text[i]));
            escaped += hex;
        }
        text.remove_prefix(count == 0 ? 1 : count);
    }
    return escaped;
}
