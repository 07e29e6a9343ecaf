// Public root certificates built into the library, as PEM text.
#pragma once

#include <string_view>

namespace VUMO::BASE {

enum class CABundle {
    Service,  // the few roots that the service's own hosts need
    Full,     // every public root
};

std::string_view GetBuiltInCACerts(CABundle bundle);

}  // namespace VUMO::BASE
