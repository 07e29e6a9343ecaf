// Reliable messages: the service keeps the newest one of each type, and every heartbeat tells its
// number. One that was missed is fetched and delivered as if it had been pushed.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>

#include "room/room_feature.h"

namespace VUMO::ROOM {

struct ReliableMessage {
    std::string type;
    std::string data;
    uint32_t seq = 0;
    std::string fromUserID;
    std::string fromUserName;
    uint64_t sendTime = 0;
};

class ReliableMessages final : public RoomFeature {
public:
    using RoomFeature::RoomFeature;

    void SendReliableMessage(const std::string& type, const std::string& data, int seq);
    void GetReliableMessage(const std::string& type, uint32_t localSeq, int seq);

    void OnLoginAnswer(const AV::CVumoJson& /*data*/) override { m_seqsBeforeLogin = m_seqs; }
    void OnHeartBeat(const AV::CVumoJson& data) override;
    bool OnPush(uint32_t command, const AV::CVumoJson& push) override;
    void Reset() override;

private:
    // Notes a message of the others. False: the application has it or a newer one of its type.
    bool RaiseTold(const ReliableMessage& message);
    // Notes a message. False: it or a newer one of its type was seen before.
    bool RaiseSeq(const std::string& type, uint32_t seq);
    // The first list after a login shows which types the service has begun to count anew. Their new
    // messages would pass for old ones.
    void ForgetRestarted(std::map<std::string, uint32_t> listed);
    RoomRequest MakeFetch(const std::string& type, uint32_t localSeq) const;
    void CatchUp(const std::string& type, uint32_t seq);
    void Deliver(const ReliableMessage& message);

    std::map<std::string, uint32_t> m_seqs;  // newest seen, by type
    std::map<std::string, uint32_t> m_told;  // newest that the application has, but for its own
    std::map<std::string, uint32_t> m_seqsBeforeLogin;  // until the service has told its own
    std::set<std::string> m_fetching;
};

}  // namespace VUMO::ROOM
