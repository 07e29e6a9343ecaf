// Makes stream descriptions out of the service's answers and of the configuration's URL templates.
// Reads the settings; changes nothing.
#pragma once

#include <string>
#include <vector>

#include "av/dispatch/live_stream.h"
#include "base/json.h"

namespace VUMO::AV {

// One entry of a "play" list.
VumoLiveStream ParseLiveStream(const CVumoJson& entry);

// Appends the stream's URLs to its server lists, the preferred protocol first.
void BuildServerInfoLists(VumoLiveStream& stream);

// Fills the templates with the stream's name and appends those that could be filled; with
// `onePerProtocol` only the first of each protocol. False: nothing was appended.
bool ExpandUrlTemplates(const std::vector<ServerInfo>& templates, const std::string& streamId,
                        bool onePerProtocol, std::vector<ServerInfo>& out);

// The stream as the play templates describe it. False: without any address.
bool ConstructStreamInfo(const std::string& streamId, VumoLiveStream& out, bool onePerProtocol);

// The part of a publish login's answer that speaks about streams. Unresolved "publish_ips" are
// left out, see PublishHosts().
struct PublishAnswer {
    AnchorPublishInfo publish;
    std::string mixStreamAlias;
    std::vector<VumoLiveStream> streams;
};
PublishAnswer ParsePublishAnswer(const CVumoJson& data, const std::string& userId);
std::vector<std::string> PublishHosts(const CVumoJson& data);

// The query parameter that proves a low-latency publish URL.
std::string MakeStreamAuthParam(uint32_t appId, const std::string& streamId,
                                const std::string& userId);

}  // namespace VUMO::AV
