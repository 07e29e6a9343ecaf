#pragma once

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

namespace vumo {

// The buffer inside strutf8, strutf16 and stream: a length, and room for a power of two of units
// plus a terminating zero, which always follows the content.
// An empty value normally owns no memory. Units may come from the buffer itself (s = s + 3).
// Throws std::bad_alloc when memory ends or a length passes 2^30 units.
template <class Unit>
class unit_buffer {
public:
    unit_buffer() = default;
    unit_buffer(const unit_buffer& other) { assign(other.m_data, other.m_length); }
    unit_buffer(unit_buffer&& other) noexcept { swap(other); }
    unit_buffer& operator=(const unit_buffer& other) {
        if (this != &other) assign(other.m_data, other.m_length);
        return *this;
    }
    unit_buffer& operator=(unit_buffer&& other) noexcept {
        unit_buffer taken(std::move(other));
        swap(taken);
        return *this;
    }
    ~unit_buffer() { std::free(m_data); }

    uint32_t capacity() const { return m_capacity; }
    uint32_t length() const { return m_length; }
    Unit* data() const { return m_data; }

    void clear() {
        std::free(m_data);
        m_data = nullptr;
        m_capacity = m_length = 0;
    }

    void assign(const Unit* units, uint32_t count) {
        if (!units || count == 0) return clear();
        if (owns(units)) {
            unit_buffer copy;
            copy.assign(units, count);
            return swap(copy);
        }
        resize(count);
        std::memcpy(m_data, units, count * sizeof(Unit));
    }

    // Units beyond the old length are not initialised. Shrinks the buffer below half its use.
    void resize(uint32_t length) {
        if (length == 0) return clear();
        if (length + uint64_t{1} < m_capacity / 2 || length >= m_capacity)
            reallocate(target_capacity(length));
        set_length(length);
    }

    void reserve(uint32_t units) {
        if (m_capacity >= units) return;
        reallocate(target_capacity(units));
        set_length(m_length);
    }

    // Adds units that the caller fills; never shrinks. Returns the first of them.
    Unit* extend(uint32_t count) {
        const uint64_t length = uint64_t{m_length} + count;
        if (length != 0 && length >= m_capacity) reallocate(target_capacity(length));
        Unit* added = m_data + m_length;
        if (m_data) set_length(static_cast<uint32_t>(length));
        return added;
    }

    void append(const Unit* units, uint32_t count) {
        if (!units || count == 0) return;
        if (owns(units)) {
            const unit_buffer copy(units, count);
            std::memcpy(extend(count), copy.m_data, count * sizeof(Unit));
            return;
        }
        std::memcpy(extend(count), units, count * sizeof(Unit));
    }

    // No change when the range [pos, pos + removed) passes the end.
    void replace(uint32_t pos, uint32_t removed, const Unit* units, uint32_t count) {
        if (uint64_t{pos} + removed > m_length || (removed == 0 && count == 0)) return;
        if (count != 0 && owns(units)) {
            const unit_buffer copy(units, count);
            return replace(pos, removed, copy.m_data, count);
        }
        const uint32_t tail = m_length - pos - removed;
        if (count > removed) extend(count - removed);
        std::memmove(m_data + pos + count, m_data + pos + removed, tail * sizeof(Unit));
        if (count != 0) std::memcpy(m_data + pos, units, count * sizeof(Unit));
        set_length(pos + count + tail);
    }

    // Takes over a malloc()ed buffer of that many units.
    void attach(Unit* units, uint32_t count) {
        clear();
        m_data = units;
        if (!units || count == 0) return clear();
        reallocate(count);  // one unit more than the caller had, for the zero
        set_length(count);
    }

    // Hands the buffer to the caller, who free()s it.
    Unit* detach() {
        m_capacity = m_length = 0;
        return std::exchange(m_data, nullptr);
    }

    void swap(unit_buffer& other) noexcept {
        std::swap(m_capacity, other.m_capacity);
        std::swap(m_length, other.m_length);
        std::swap(m_data, other.m_data);
    }

private:
    unit_buffer(const Unit* units, uint32_t count) { assign(units, count); }

    bool owns(const Unit* units) const {
        const auto at = reinterpret_cast<uintptr_t>(units);
        const auto begin = reinterpret_cast<uintptr_t>(m_data);
        return m_data && at >= begin && at <= begin + m_capacity * sizeof(Unit);
    }

    // The smallest power of two above the content and its terminator.
    static uint32_t target_capacity(uint64_t length) {
        if (length >= uint64_t{1} << 30) throw std::bad_alloc();
        uint32_t capacity = 2;
        while (capacity <= length + 1) capacity *= 2;
        return capacity;
    }

    void reallocate(uint32_t capacity) {
        void* data = std::realloc(m_data, (size_t{capacity} + 1) * sizeof(Unit));
        if (!data) throw std::bad_alloc();
        m_data = static_cast<Unit*>(data);
        m_capacity = capacity;
    }

    void set_length(uint32_t length) {
        m_length = length;
        m_data[length] = Unit{};
    }

    uint32_t m_capacity = 0;
    uint32_t m_length = 0;
    Unit* m_data = nullptr;
};

}  // namespace vumo
