#pragma once

#include <list>

namespace vumostl {

template <class T>
using list = std::list<T>;

}  // namespace vumostl
