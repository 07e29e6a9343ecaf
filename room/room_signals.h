// Signals from user to user: joining the live show, custom commands, and video talk, which is made
// of custom commands.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "room/room_feature.h"

namespace VUMO::ROOM {

class RoomSignals final : public RoomFeature {
public:
    using RoomFeature::RoomFeature;

    // To the room's anchor.
    void RequestJoinLive(const std::string& requestID);
    void InviteJoinLive(const std::string& toUserID, const std::string& requestID);
    void EndJoinLive(const std::string& toUserID, const std::string& requestID);
    void JoinLiveResult(const std::string& requestID, const std::string& toUserID, bool accept);

    using UserIDs = std::vector<std::string>;
    void SendCustomCommand(const UserIDs& userIDs, const std::string& content,
                           const std::string& requestID);
    void RequestVideoTalk(const UserIDs& userIDs, const std::string& content,
                          const std::string& requestID);
    void CancelVideoTalk(const UserIDs& userIDs, const std::string& requestID);
    void RespondRequestVideoTalk(const std::string& requestID, const std::string& toUserID,
                                 bool accept);

    bool OnPush(uint32_t command, const AV::CVumoJson& push) override;

private:
    // Of the callback centre: tells how sending went.
    using Report = void (CallbackCenter::*)(const int&, const char* const&, const char* const&);
    struct Signal;

    void Send(const Signal& signal);
    void OnCustomCommand(const std::string& requestID, const std::string& userID,
                         const std::string& userName, const std::string& roomID,
                         const std::string& content);
};

}  // namespace VUMO::ROOM
