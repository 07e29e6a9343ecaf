#pragma once

#include "tivora/export.h"

// Base of objects that live as long as somebody holds a reference. A new object has one
// reference, its creator's. These counts are for one thread at a time; objects shared between
// threads count atomically in their own class.
class TIVORA_API CRefCount {
public:
    CRefCount() = default;
    CRefCount(const CRefCount&) = delete;
    CRefCount& operator=(const CRefCount&) = delete;
    virtual ~CRefCount();

    // The new count.
    virtual int AddRef();
    // 1 when this was the last reference and the object is gone, else 0.
    virtual int Release();
    // The object that posted work may use; null for objects that only stand in for another.
    virtual CRefCount* SafeInstance();
    // False once whatever the object stands for is gone.
    virtual bool IsValid();

protected:
    int m_refs = 1;
};
