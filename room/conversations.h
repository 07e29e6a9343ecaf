// Conversations: named groups of users in the room, with messages of their own.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "room/room_feature.h"

namespace VUMO::ROOM {

class Conversations final : public RoomFeature {
public:
    using RoomFeature::RoomFeature;

    using Members = std::vector<std::pair<std::string, std::string>>;  // user ID and name
    void SendCreateConversation(const std::string& name, const Members& members, int seq);
    void GetConversationInfo(const std::string& conversationID);
    void SendConversationMessage(const std::string& conversationID, VumoMessageType type,
                                 const std::string& content, int seq);

    bool OnPush(uint32_t command, const AV::CVumoJson& push) override;

private:
    void OnGetConversationInfo(const std::string& conversationID, const RoomAnswer& answer);
};

}  // namespace VUMO::ROOM
