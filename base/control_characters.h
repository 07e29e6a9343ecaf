// Names and answers of strangers must neither look like lines of their own nor steer the terminal
// of who reads them.
#pragma once

#include <string>
#include <string_view>

// Control characters as \xNN: those of ASCII, and U+0080 to U+009F, one of which begins terminal
// commands as ESC does.
std::string EscapeControls(std::string_view text);
bool HasControls(std::string_view text);
