// The video packets of the service's own transport, read from their bytes.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

namespace AVE {

// One piece of an encoded frame.
struct VideoPacket {
    static constexpr int kMaxLayers = 4;

    bool poster = false;  // of a still picture that the server sends before the stream
    int32_t codec = 0;    // a value of Codec
    bool first = false;   // piece of its frame
    bool last = false;
    bool key = false;
    bool sideInfo = false;     // the frame is no picture
    uint16_t number = 0;       // counts the stream's pieces
    uint16_t frameNumber = 0;  // of the frame's first piece
    std::span<const uint8_t> payload;
    int64_t arrivalMs = 0;  // that of its frame, see MediaFrameHeader; set by the receiver

    // A frame may come in layers, of which one is enough. Layer i has the pieces from
    // layerNumbers[i] up to layerNumbers[i + 1]; not every layer is sent.
    uint8_t layer = 0;
    uint8_t layerNeeded = 0;  // the frame can do without layers above
    int layerCount = 0;
    uint8_t sentLayers = 0;  // a bit for each
    std::array<uint16_t, kMaxLayers + 1> layerNumbers{};
};

// The whole packet. None: too short or damaged.
std::optional<VideoPacket> ReadVideoPacket(std::span<const uint8_t> packet);

}  // namespace AVE
