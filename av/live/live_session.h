// What the live-stream service knows of us: the channel that the user has joined, as audience or as
// anchor, and the streams there. Shared by the parts of the stream manager, on "mt".
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "av/dispatch/live_stream.h"

namespace VUMO::AV {

struct LiveSession {
    static constexpr int kAudience = 1, kAnchor = 2;  // bits of a login type

    int loginType = 0;
    std::string channelID;
    std::vector<VumoLiveStream> streams;
    uint32_t liveID = 0;        // of the list; may be another anchor's. 0: none known
    uint32_t anchorLiveID = 0;  // of our own login as anchor
    std::string publishStreamID;
    std::string serviceStreamID;  // survives a reset
};

}  // namespace VUMO::AV
