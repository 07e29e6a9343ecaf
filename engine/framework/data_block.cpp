#include "engine/framework/data_block.h"

#include <new>

namespace AVE {

int CDataBlock::Reserve(int32_t size) {
    if (m_data && m_capacity >= size) return 0;
    m_data.reset();  // first, so that old and new memory never add up
    m_capacity = 0;
    if (size <= 0) return 0;
    m_data.reset(new (std::nothrow) uint8_t[size]);
    if (!m_data) return -1;
    m_capacity = size;
    return 0;
}

}  // namespace AVE
