// Cuts RTMP messages into chunks.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "engine/modules/net-src/rtmp-src/rtmp_message.h"

namespace AVE {

class CRtmpChunkWriter {
public:
    // Appends the message's chunks to `out`.
    void Write(const CRtmpMessage& message, std::vector<uint8_t>& out);

    void SetChunkSize(uint32_t size) { m_chunkSize = size; }

private:
    // The last message of a chunk stream: what the next header may leave out.
    struct Sent {
        RtmpType type{};
        uint32_t length = 0;
        uint32_t timeMs = 0;
        uint32_t timeField = 0;
    };

    uint32_t m_chunkSize = 128;
    std::map<uint32_t, Sent> m_sent;
};

}  // namespace AVE
