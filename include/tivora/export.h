#pragma once

// Marks what applications may link against. Everything else in the library is hidden.
#define TIVORA_API __attribute__((visibility("default")))
