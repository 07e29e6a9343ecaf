#pragma once

#include <optional>
#include <string_view>

#include "engine/record/record_types.h"

namespace AVE {

// The container of a single-stream record, named by the end of its path in any letter case.
// None: no container that can be recorded.
std::optional<MuxType> ContainerOfPath(std::string_view path);
// The same for a mixed record.
std::optional<MuxType> ContainerOfMixedPath(std::string_view path);

}  // namespace AVE
