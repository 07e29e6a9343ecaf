#include "engine/framework/data_block.h"

#include <new>

namespace AVE {
namespace {

// A pool's blocks hold small frames and, now and then, a large one. All would grow to its size.
constexpr int32_t kAlwaysKept = 16384;
constexpr int32_t kMostWaste = 4;  // times the size asked for

}  // namespace

int CDataBlock::Reserve(int32_t size) {
    const bool isWasteful = m_capacity > kAlwaysKept && m_capacity / kMostWaste > size;
    if (m_data && m_capacity >= size && !isWasteful) return 0;
    m_data.reset();  // first, so that old and new memory never add up
    m_capacity = 0;
    if (size <= 0) return 0;
    m_data.reset(new (std::nothrow) uint8_t[size]);
    if (!m_data) return -1;
    m_capacity = size;
    return 0;
}

}  // namespace AVE
