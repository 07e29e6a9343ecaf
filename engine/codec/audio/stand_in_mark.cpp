#include "engine/codec/audio/stand_in_mark.h"

#include <algorithm>
#include <utility>

#include "engine/framework/log.h"

namespace AVE {

void WriteStandInMark(uint8_t* out) {
    std::ranges::copy(kStandInMark, out);
}

std::span<const uint8_t> CStandInPackets::Open(const uint8_t* packet, int size) {
    // A packet that holds nothing behind its mark is refused too.
    if (packet && size > kStandInMarkSize &&
        std::equal(std::begin(kStandInMark), std::end(kStandInMark), packet)) {
        m_opened = true;
        return {packet + kStandInMarkSize, size_t(size - kStandInMarkSize)};
    }
    if (!std::exchange(m_logged, true))
        LogError("[ERROR] AudioDecoder -- there is no decoder for %s: its packets are refused.\n",
                 m_codec);
    return {};
}

}  // namespace AVE
