#pragma once

#include <cstdint>
#include <memory>

#include "engine/framework/ref_obj.h"
#include "engine/framework/ref_obj_allocator.h"

namespace AVE {

// Memory that media frames share by reference. It may be written only while its reference count
// is 1.
class IRefDataBlock : public CRefObj {
public:
    // Makes the block hold at least "size" bytes. 0, with memory and contents unchanged when they
    // suffice and aren't far too large, else with new memory; non-zero when the block can't be made
    // that large.
    virtual int Reserve(int32_t size) = 0;
    virtual uint8_t* Data() const = 0;
    virtual int32_t Capacity() const = 0;
};

// A heap block; keeps its memory while it waits in its pool.
class CDataBlock : public IRefDataBlock {
public:
    int Reserve(int32_t size) override;
    uint8_t* Data() const override { return m_data.get(); }
    int32_t Capacity() const override { return m_capacity; }

private:
    std::unique_ptr<uint8_t[]> m_data;
    int32_t m_capacity = 0;
};

using CDataBlockPool = CGenericRefObjAllocator<CDataBlock>;

}  // namespace AVE
