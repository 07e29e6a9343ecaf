#pragma once

#include <string>
#include <string_view>

// A JSON text as it may stand in a log: the values of its keys, tokens and signatures are left out,
// the queries of its URLs, and what follows 16 KB. Works on damaged texts too.
std::string RedactSecrets(std::string_view text);
