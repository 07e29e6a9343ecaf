#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace AVE {

// Base of the engine's shared objects: an atomic reference count inside the object.
// A new object stands at 0 and its first holder takes the first reference, so hold it in a
// Ref<T> from the start. The release that reaches 0 deletes it, or returns it to its pool.
// References may be taken and released on any thread.
class CRefObj {
public:
    CRefObj() = default;
    CRefObj(const CRefObj&) = delete;
    CRefObj& operator=(const CRefObj&) = delete;

    // Both return the new count.
    int32_t AddRef() { return m_refs.fetch_add(1, std::memory_order_relaxed) + 1; }
    int32_t Release() {
        const int32_t left = m_refs.fetch_sub(1, std::memory_order_acq_rel) - 1;
        if (left == 0) OnUnreferenced();
        return left;
    }
    // 1 means that the caller's own reference is the only one.
    int32_t RefCount() const { return m_refs.load(std::memory_order_acquire); }

protected:
    virtual ~CRefObj() = default;
    virtual void OnUnreferenced() { delete this; }

private:
    std::atomic<int32_t> m_refs{0};
};

// Holds one reference on a CRefObj.
template <class T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    explicit Ref(T* object) : m_object(object) {
        if (m_object) m_object->AddRef();
    }
    Ref(const Ref& other) : Ref(other.m_object) {}
    Ref(Ref&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    template <class U>
    Ref(const Ref<U>& other) : Ref(static_cast<T*>(other.get())) {}
    ~Ref() {
        if (m_object) m_object->Release();
    }
    Ref& operator=(Ref other) noexcept {
        std::swap(m_object, other.m_object);
        return *this;
    }

    T* get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    friend bool operator==(const Ref& a, const Ref& b) { return a.m_object == b.m_object; }

private:
    T* m_object = nullptr;
};

template <class T, class... Args>
Ref<T> MakeRef(Args&&... args) {
    return Ref<T>(new T(std::forward<Args>(args)...));
}

// A shared object that modules find in the engine context by its name.
class IService : public CRefObj {
public:
    virtual const char* GetName() const = 0;
};

}  // namespace AVE
