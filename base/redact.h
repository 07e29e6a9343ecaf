#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

// A JSON text as it may stand in a log: the values of its keys, tokens and signatures are left out,
// the queries of its URLs, and what follows 16 KB. Works on damaged texts too.
// So are the values of further members.
std::string RedactSecrets(std::string_view text,
                          std::initializer_list<std::string_view> members = {});
