#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/video/media_side_info.h"

namespace AVE {

// Takes side information out of received video. The buffers it fills go to the application: the
// kind as a 32-bit big-endian number, then the data.
class CMediaSideInfoReceiver : public CMediaSideInfo {
public:
    // Reads the setting "unregister_sei_filter": of the SEI messages of type 5 only those that
    // begin with its first 16 bytes are delivered. Empty delivers all.
    CMediaSideInfoReceiver();

    void SetChannelIndex(int index) { m_channelIndex = index; }
    // False: nothing to deliver.
    bool ParseSei(std::span<const uint8_t> nalu, std::vector<uint8_t>* out);
    bool ParseSeiFiltered(std::span<const uint8_t> nalu, bool h265, std::vector<uint8_t>* out);
    void PrintStats() const;

private:
    uint32_t m_count = 0;
    std::string m_filter;
    int m_channelIndex = -1;
};

}  // namespace AVE
