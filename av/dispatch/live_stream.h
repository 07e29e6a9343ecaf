// What the service, or the application, says about a stream: the records that the stream manager
// hands to the play and publish channels. Plain values.
#pragma once

#include <string>
#include <vector>

#include "av/settings/media_server.h"

namespace VUMO::AV {

enum StreamKind : int {
    kStreamSingle = 0,
    kStreamMix = 1,
    kStreamLocalFile = 2,
    kStreamExtra = 3,  // made from the application's own URLs
};

struct VumoLiveStream {
    std::string id;           // the service's number of the stream
    std::string streamAlias;  // the application's name of it; may carry parameters after a "?"
    std::string userId;
    std::string userName;
    std::string title;
    int kind = kStreamSingle;
    std::vector<std::string> rtmpUrls;
    std::vector<std::string> hlsUrls;
    std::vector<std::string> flvUrls;
    std::vector<std::string> ultraUrls;  // low-latency pull URLs

    // What a play uses; made of the URLs above or of the configuration's templates.
    std::vector<ServerInfo> ultraServers;
    std::vector<ServerInfo> cdnServers;

    bool isDoubted = false;  // a play from there has failed
};

// The answer to a login that publishes.
struct AnchorPublishInfo {
    std::string streamId;
    std::vector<ServerInfo> cdnServers;
    std::vector<ServerInfo> ultraServers;
    std::vector<std::string> serverIps;
    std::vector<std::string> serverPorts;
    VumoLiveStream play;  // the published stream as others play it
};

}  // namespace VUMO::AV
