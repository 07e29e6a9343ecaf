// One RTMP message, whole.
#pragma once

#include <cstdint>
#include <vector>

namespace AVE {

enum class RtmpType : uint8_t {
    SetChunkSize = 1,
    Acknowledgement = 3,
    UserControl = 4,
    WindowAckSize = 5,
    SetPeerBandwidth = 6,
    Audio = 8,
    Video = 9,
    Data = 18,
    Command = 20,
};

// How much of the chunk header a sender may leave out, compared with the chunk stream's last
// message. The message stream id is not compared: use Full where it changes.
enum class RtmpHeaderPolicy : uint8_t {
    Full = 0,        // always the whole header
    SameStream = 1,  // leave out what repeats
    SameShape = 2,   // length and type are known to repeat
    Repeat = 3,      // everything repeats, the time step too
};

struct CRtmpMessage {
    RtmpType type = RtmpType::Command;
    uint32_t chunkStream = 0;
    uint32_t timeMs = 0;
    uint32_t streamId = 0;
    RtmpHeaderPolicy policy = RtmpHeaderPolicy::Full;  // for sending only
    std::vector<uint8_t> payload;
};

}  // namespace AVE
