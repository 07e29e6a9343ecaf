// One published stream. Publishing itself is not part of this build: a channel only takes part in
// logging out and in the plays' choice of servers. On "mt".
#pragma once

#include "av/dispatch/stream_info.h"
#include "av/live/stream_addresses.h"

namespace VUMO::AV {

class PublishChannel {
public:
    explicit PublishChannel(int channelIndex) : m_info(channelIndex) {}

    void Reset() { m_info.Reset(); }
    void Logout() { Reset(); }
    // The servers that this channel's speed test found, as a hint for plays.
    StreamAddresses::Servers GetSpeedUpIPInfo() const {
        return {m_info.publishInfo.serverIps, m_info.publishInfo.serverPorts};
    }

private:
    PublishStreamInfo m_info;
};

}  // namespace VUMO::AV
