#pragma once

#include <algorithm>
#include <cstddef>
#include <new>
#include <stdexcept>
#include <utility>
#include <vector>

#include "tivora/map.h"

namespace vumostl {

// A std::vector that starts with room for 5 items and says when it cannot grow.
template <class T>
class vector : public std::vector<T> {
    using Base = std::vector<T>;

public:
    using Base::Base;
    vector() = default;
    vector(const Base& items) : Base(items) {}
    vector(Base&& items) : Base(std::move(items)) {}

    // 0, or -1 when there is no memory; nothing has changed then.
    int reserve(size_t n) {
        if (Base::capacity() >= n) return 0;
        try {
            Base::reserve(std::max(n, Base::capacity() ? Base::capacity() * 2 : 5));
        } catch (const std::bad_alloc&) {
            return -1;
        } catch (const std::length_error&) {
            return -1;
        }
        return 0;
    }

    void push_back(T item) {
        reserve(Base::size() + 1);
        Base::push_back(std::move(item));
    }
};

}  // namespace vumostl
