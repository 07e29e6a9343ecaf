#pragma once

#include <cstddef>
#include <utility>

// Holds one reference on an object with AddRef() and Release().
// MakeRef<T>(...) creates an object and owns its first reference; CRefPtr(p) adds one to an object
// that others hold; CRefPtr<T>::Adopt(p) takes over a reference that the caller owns.
template <class T>
class CRefPtr {
public:
    CRefPtr() = default;
    CRefPtr(std::nullptr_t) {}
    explicit CRefPtr(T* object) : m_object(object) {
        if (m_object) m_object->AddRef();
    }
    CRefPtr(const CRefPtr& other) : CRefPtr(other.m_object) {}
    CRefPtr(CRefPtr&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    template <class U>
    CRefPtr(const CRefPtr<U>& other) : CRefPtr(other.get()) {}
    ~CRefPtr() { reset(); }

    CRefPtr& operator=(CRefPtr other) noexcept {
        std::swap(m_object, other.m_object);
        return *this;
    }

    static CRefPtr Adopt(T* object) {
        CRefPtr p;
        p.m_object = object;
        return p;
    }

    // The pointer is null before the object may be destroyed.
    void reset() {
        if (T* object = std::exchange(m_object, nullptr)) object->Release();
    }
    T* get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    friend bool operator==(const CRefPtr& a, const CRefPtr& b) { return a.m_object == b.m_object; }

private:
    T* m_object = nullptr;
};

template <class T, class... Args>
CRefPtr<T> MakeRef(Args&&... args) {
    return CRefPtr<T>::Adopt(new T(std::forward<Args>(args)...));
}
