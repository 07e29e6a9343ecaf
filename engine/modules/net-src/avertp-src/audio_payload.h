#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "engine/framework/log_limit.h"
#include "engine/framework/module_base.h"
#include "engine/modules/net-src/avertp-src/packet.h"

namespace AVE {

// Takes audio packets apart into frames, and tells the next module the format before the first
// frame and whenever it changes.
class CAudioPayload {
public:
    void SetOutputPin(const ModulePin& pin) { m_pin = pin; }
    // The next frame is preceded by its format.
    void RepeatFormat();
    // The same for another stream: the codec's configuration is forgotten.
    void Reset();

    // At least kMediaHeaderSize bytes; `timeMs` is the header's time without its wrap. Frames
    // before a damaged one are handed on.
    void OnPacket(std::span<uint8_t> packet, int64_t timeMs);

private:
    bool SendFormat();
    bool SendFrame(std::span<uint8_t> frame);
    void SetConfig(std::span<const uint8_t> config);

    ModulePin m_pin;
    CRateLimit m_formats{20, 60000};      // changes: codecs are opened for each
    std::optional<AudioHeader> m_header;  // of the last packet
    std::vector<uint8_t> m_config;        // of the codec, for AAC
    MediaFormat m_format;                 // the last one sent
    bool m_isFormatCurrent = false;       // it is that of the header and the configuration
    bool m_repeatsFormat = false;
    int m_frameMs = 20;
    int64_t m_time = 0;  // of the next frame, in units of 100 ns
    uint16_t m_number = 0;
    bool m_silence = false;
    CLogLimit m_refusals;
};

}  // namespace AVE
