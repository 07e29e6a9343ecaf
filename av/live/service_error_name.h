#pragma once

#include <cstdint>

namespace VUMO::AV {

// What the live-stream service means by the code of an answer. "Unknown Error" for other codes.
const char* ServiceErrorName(uint32_t code);

}  // namespace VUMO::AV
