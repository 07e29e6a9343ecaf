#include "base/ref_count.h"

CRefCount::~CRefCount() = default;

int CRefCount::AddRef() {
    return ++m_refs;
}

int CRefCount::Release() {
    if (--m_refs != 0) return 0;
    delete this;
    return 1;
}

CRefCount* CRefCount::SafeInstance() {
    return this;
}

bool CRefCount::IsValid() {
    return true;
}

int CRefCountSafe::AddRef() {
    return std::atomic_ref(m_refs).fetch_add(1) + 1;
}

int CRefCountSafe::Release() {
    if (std::atomic_ref(m_refs).fetch_sub(1) != 1) return 0;
    delete this;
    return 1;
}
