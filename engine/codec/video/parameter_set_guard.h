#pragma once

#include <cstdint>
#include <span>

namespace AVE {

// Finds the parameter sets that must not reach libavcodec: those of larger pictures than
// kMaxDecodedPixels, and those with errors that it writes to the application's stderr, whatever
// log level its context has. It refuses them too, so no picture is lost.
//
// One for each decoder, as what a picture parameter set holds depends on the sequences before it.
class ParameterSetGuard {
public:
    // Of a unit that had a start code before it.
    bool IsRefused(std::span<const uint8_t> nalu, bool h265);
    // The frame, with start codes, leaves 4:4:4. Its scaling lists would be refused as too few,
    // since the decoder may keep the former sequence: it needs a new decoder, and a new guard.
    bool NeedsNewDecoder(std::span<const uint8_t> frame) const;

private:
    bool IsH264SpsRefused(std::span<const uint8_t> nalu);
    bool IsH264PpsRefused(std::span<const uint8_t> nalu) const;

    // Of any H.264 sequence so far. Which of them the decoder holds isn't known for certain.
    bool m_mayPpsHaveScaling = false;
    bool m_has444 = false;
};

}  // namespace AVE
