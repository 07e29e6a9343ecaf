#pragma once

#include <cstdint>
#include <span>

namespace AVE {

// Opus stands in for SILK and EVS. It would take their real packets for its own and make loud noise
// of them, so what the stand-ins encode begins with a mark, and nothing else is decoded.
inline constexpr uint8_t kStandInMark[] = {0xF7, 'O', 'p', 0x9D};
inline constexpr int kStandInMarkSize = sizeof(kStandInMark);

void WriteStandInMark(uint8_t* out);

// A decoder's memory of whose packets it gets.
class CStandInPackets {
public:
    explicit CStandInPackets(const char* codec) : m_codec(codec) {}

    // What Opus encoded. Empty for a foreign packet, the first of which is logged.
    std::span<const uint8_t> Open(const uint8_t* packet, int size);
    // One of our own has come, so that lost ones can be concealed.
    bool AnyOpened() const { return m_opened; }

private:
    const char* m_codec;
    bool m_opened = false;
    bool m_logged = false;
};

}  // namespace AVE
