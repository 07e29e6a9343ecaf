// The room object that the application holds: the border between its threads and the room task.
//
// Operations may be called from any thread. They check and copy their arguments there, and the
// session does the work on the room task.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "base/queue_runner.h"
#include "room/room_show.h"
#include "room/room_show_callback.h"
#include "tivora/room.h"

namespace VUMO::ROOM {

class VumoRoomImpl;

class CVumoRoom final : public IVumoRoom, public IVumoRoomShowCallback {
public:
    // The module owns the room.
    explicit CVumoRoom(VumoRoomImpl& module);
    ~CVumoRoom() override;  // on the room task

    VumoRoomShow& GetShow() { return m_show; }

    bool SetCallback(IVumoRoomCallback* callback) override;
    void SetRoomConfig(bool audienceCreateRoom, bool userStateUpdate) override;
    void SetCustomToken(const char* token) override;
    bool LoginRoom(const char* userID, const char* userName, VumoRoomRole role, const char* roomID,
                   const char* roomName) override;
    bool LogoutRoom() override;
    bool RequestJoinLive(char* requestID, unsigned size) override;
    bool JoinLiveResult(const char* requestID, const char* toUserID, bool accept) override;
    bool InviteJoinLive(const char* toUserID, char* requestID, unsigned size) override;
    bool EndJoinLive(const char* toUserID, char* requestID, unsigned size) override;
    bool RequestVideoTalk(const char** userIDs, unsigned count, const char* content,
                          char* requestID, unsigned size) override;
    bool CancelVideoTalk(const char* requestID, const char** userIDs, unsigned count) override;
    bool RespondVideoTalk(const char* requestID, const char* userID, bool accept) override;
    bool SendCustomCommand(const char** userIDs, unsigned count, const char* content,
                           char* requestID, unsigned size) override;
    bool GetCurrentStreamList() override;
    int UpdateStreamInfo(VumoStreamUpdateType type, const char* streamID, const char* extraInfo,
                         const char* title) override;
    int UpdateStreamExtraInfo(const char* streamID, const char* extraInfo) override;
    bool GetUserList() override;
    bool GetLatestUserList() override;
    bool SendRoomMessage(int seq, VumoMessageType type, VumoMessageCategory category,
                         VumoMessagePriority priority, const char* content) override;
    bool GetRoomMessage(VumoMessagePriority priority, bool ascending, int messageID,
                        int count) override;
    bool CreateConversation(int seq, const char* name, const VumoUser* members,
                            unsigned count) override;
    bool GetConversationInfo(const char* conversationID) override;
    bool SendConversationMessage(int seq, const char* conversationID, VumoMessageType type,
                                 const char* content) override;
    bool SendBigRoomMessage(int seq, VumoMessageType type, VumoMessageCategory category,
                            const char* content) override;
    bool Relay(int seq, VumoRelayType type, const char* data) override;
    bool SendReliableMessage(int seq, const char* type, const char* content) override;
    bool GetReliableMessage(int seq, const char* type, unsigned latestSeq) override;

    bool OnLoginRoomShowResult(uint64_t uid, const std::vector<PushServer>& servers,
                               const std::string& key, const std::string& roomID,
                               const std::string& token) override;
    bool OnHeartBeatError(int error, const std::string& roomID) override;
    bool OnSessionError(const std::string& roomID, uint64_t sessionID,
                        const std::string& userID) override;
    bool OnLogoutRoom(const std::string& roomID) override;

private:
    bool Post(std::function<void()> job);
    // Queues an operation of one of the session's features, with copies of the arguments.
    template <typename Feature, typename... Params, typename... Args>
    bool Do(Feature VumoRoomShow::*feature, void (Feature::*operation)(Params...), Args... args) {
        return Post([=, this] { ((m_show.*feature).*operation)(args...); });
    }
    // A new request ID, also written into the caller's buffer if it fits there.
    std::string NewRequestID(char* buffer, unsigned size);

    VumoRoomImpl& m_module;
    VumoRoomShow m_show;
    std::string m_roomID;  // that passed the last HTTP login
    BASE::CVumoQueueRunner m_runner;
};

}  // namespace VUMO::ROOM
