#pragma once

#include "engine/framework/media_frame.h"

namespace AVE {

// A media frame that is itself shared by reference and comes from a CDataBufferPool.
class CRefDataBuffer : public CRefObj, public MediaFrame {
public:
    void OnRecycle();
};

// Hands out frames whose payload blocks come from a pool of their own. Any thread.
// Frames taken out stay good after the pool object is gone.
class CDataBufferPool {
public:
    CDataBufferPool();

    // An empty frame; null when memory is out.
    Ref<CRefDataBuffer> Alloc() { return m_buffers->Alloc(); }
    // For frames that are not reference-counted but share the payload memory.
    const Ref<CDataBlockPool>& Blocks() const { return m_blocks; }

private:
    Ref<CDataBlockPool> m_blocks;
    Ref<CGenericRefObjAllocator<CRefDataBuffer>> m_buffers;
};

}  // namespace AVE
