#pragma once

#include <atomic>

#include "tivora/ref_count.h"

// A CRefCount whose references may be taken and released on any thread.
class CRefCountSafe : public CRefCount {
public:
    int AddRef() override;
    int Release() override;
};

// Stands in for an object that posted work is meant for. The object creates its holder (with one
// reference) and posts work with it; dying, it calls Clear() and then Release(). The holder lives
// on until the last posted job has let go of it, and jobs that find it invalid are dropped. An
// owner that only wants to guard its posts can simply have a VUMO::BASE::CVumoQueueRunner member.
template <class T>
class CScopeHolder : public CRefCountSafe {
public:
    explicit CScopeHolder(T* object) : m_object(object) {}

    void Clear() { m_object = nullptr; }
    T* Get() const { return m_object; }

    CRefCount* SafeInstance() override { return nullptr; }
    bool IsValid() override { return m_object != nullptr; }

private:
    std::atomic<T*> m_object;
};
