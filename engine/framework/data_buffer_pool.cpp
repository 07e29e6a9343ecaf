/*
 * Gives each pooled frame a reference to the shared block pool; m_blocks must be declared before
 * m_buffers, whose factory copies it.
 */
#include "engine/framework/data_buffer_pool.h"

namespace AVE {

void CRefDataBuffer::OnRecycle() {
    Init();
}

CDataBufferPool::CDataBufferPool()
    : m_blocks(CDataBlockPool::Create()),
      m_buffers(CGenericRefObjAllocator<CRefDataBuffer>::Create(
          1, [blocks = m_blocks](CRefDataBuffer& buffer) { buffer.blockPool = blocks; })) {}

}  // namespace AVE
