// The room module: settings, rooms and the one push connection that they share.
//
// The exported functions reach it through GetRoomImpl(). They only queue work; everything else runs
// on the room task, which is the application's or the module's own.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/queue_runner.h"
#include "base/ref_ptr.h"
#include "base/signal.h"
#include "base/task_io.h"
#include "kernel/module/push/push_callback.h"
#include "kernel/module/push/push_client.h"
#include "kernel/module/push/setting.h"
#include "tivora/room.h"

namespace VUMO::ROOM {

class CVumoRoom;
class VumoRoomShow;

class VumoRoomImpl : public IVumoPushClientCallback, public has_slots {
public:
    // Null makes an own task, started by the first InitSDK().
    explicit VumoRoomImpl(CVUMOTaskIO* task);
    // On the room task, unless that doesn't run.
    ~VumoRoomImpl() override;
    // Destroys the module there and waits for it. Called from there, for example by a callback, it
    // stops everything at once, and the objects go when the caller's work has ended.
    static void Destroy(std::unique_ptr<VumoRoomImpl> module);

    bool InitSDK(unsigned appID, vumo::stream sign);
    bool UninitSDK();
    IVumoRoom* CreateInstance();
    void ReleaseInstance(IVumoRoom* room);

    void SetScene(VumoRoomScene scene);
    void SetUseTestEnv(bool test);
    void SetUseAlphaEnv(bool alpha);
    void SetToken(const std::string& token);
    void SetNetType(VUMONetType type);
    void UpdateDomainName(const std::string& main, const std::string& backup, bool useHttps);
    void UpdateRootCert(const std::string& cert);

    CVUMOTaskIO* GetTask() const { return m_task.get(); }
    Setting& GetSetting() { return m_setting; }

    // Numbers of requests that the application learns. Any thread.
    uint32_t NextSeq() { return ++m_seq; }
    std::string MakeRequestID();

    // The rooms that passed their HTTP login. With the last one the push connection ends. Only the
    // session that stands under the room's ID is removed.
    void UpdateRoomInfo(const std::string& roomID, VumoRoomShow* show);
    void RemoveRoom(const std::string& roomID, const VumoRoomShow* show, bool logout);
    // Whatever ID it stands under.
    void RemoveSession(const VumoRoomShow* show);
    // Starts or joins the push login; the session hears its end. False: there will be none.
    bool PushClientLogin(uint64_t uid, const std::vector<PushServer>& servers,
                         const std::string& key, const std::string& roomID,
                         const std::string& token);
    // The session's end if the kick-out is meant for it.
    void KickOut(VumoRoomShow& show, const std::string& userID, uint64_t sessionID,
                 const std::string& roomID, int reason);

    void OnPushLogin(bool ok) override;
    void OnPushLogout(bool) override {}
    void OnPushReconnecting() override;
    void OnPushReloginSuccess() override;
    void OnPushDisconnect() override;
    void OnDoPushInnerHandShake(bool ok) override;
    void OnDoPushInnerLogin(int error) override;
    void OnDoPushInnerConnect(bool ok, const std::string& address) override;

    void OnRecvRequestJoinMsg(const std::string& requestID, const std::string& fromUserID,
                              const std::string& fromUserName, const std::string& roomID) override;
    void OnRecvJoinLiveResultMsg(const std::string& requestID, const std::string& fromUserID,
                                 const std::string& fromUserName, bool accepted,
                                 const std::string& roomID) override;
    void OnRecvEndJoinLiveMsg(const std::string& requestID, const std::string& fromUserID,
                              const std::string& fromUserName, const std::string& roomID) override;
    void OnRecvInviteJoinMsg(const std::string& requestID, const std::string& fromUserID,
                             const std::string& fromUserName, const std::string& roomID) override;
    void OnRecvCustomCommandMsg(const std::string& requestID, const std::string& fromUserID,
                                const std::string& fromUserName, const std::string& roomID,
                                const std::string& content) override;
    void OnRecvStreamAddedMsg(const std::vector<StreamInfo>& streams, const std::string& roomID,
                              int streamSeq) override;
    void OnRecvStreamDeletedMsg(const std::vector<StreamInfo>& streams, const std::string& roomID,
                                int streamSeq) override;
    void OnRecvStreamUpdateMsg(const std::vector<StreamInfo>& streams, const std::string& roomID,
                               int streamSeq) override;
    void OnRecvUserInfoUpdateMsg(const std::vector<RoomUser>& users, const std::string& roomID,
                                 int userSeq) override;
    void OnRecvKickoutMsg(const std::string& userID, uint64_t sessionID, const std::string& roomID,
                          int reason) override;
    void OnRecvRoomMsg(const std::vector<RoomMessage>& messages, int lastMessageID,
                       int serverMessageID, const std::string& roomID) override;
    void OnRecvConversationMsg(const ConversationMessage& message, const std::string& roomID,
                               const std::string& conversationID) override;
    void OnRecvBigRoomMsg(const std::vector<BigRoomMessage>& messages,
                          const std::string& roomID) override;
    void OnRecvReliableMsg(const ReliableMessage& message, const std::string& roomID) override;

private:
    bool Post(std::function<void()> job);
    bool CheckThread() const;
    void Stop();
    void PreResolveBaseUrls() const;
    void HandleNetTypeDidChange(int type);

    VumoRoomShow* Find(const std::string& roomID) const;
    VumoRoomShow* GetVumoRoomShow(const std::string& roomID) const;  // logs a missing one
    // Calls every session, also when one of them removes others meanwhile.
    void ForEachSession(const std::function<void(const std::string&, VumoRoomShow&)>& call);
    // Hands a push to the session of its room.
    template <typename... Params, typename... Args>
    void Route(const char* name, const std::string& roomID, void (VumoRoomShow::*method)(Params...),
               const Args&... args);

    const bool m_ownsTask;
    const CRefPtr<CVUMOTaskIO> m_task;
    std::atomic<uint32_t> m_seq{0};
    Setting m_setting;
    VumoPushClient m_pushClient;

    std::map<std::string, VumoRoomShow*> m_sessions;  // by room ID
    std::vector<std::string> m_waiting;               // room IDs, for the end of the push login
    bool m_inited = false;

    // What stands between the network and the log reader.
    enum class NetState { Fresh = 3, PushLost = 1, NetChanged = 2 };
    NetState m_netState = NetState::Fresh;

    std::mutex m_roomsMutex;
    std::vector<std::unique_ptr<CVumoRoom>> m_rooms;  // the application's objects

    BASE::CVumoQueueRunner m_runner;
};

// Null outside InitPlatform() and DestroyPlatform().
VumoRoomImpl* GetRoomImpl();

}  // namespace VUMO::ROOM
