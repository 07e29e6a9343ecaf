// The one object behind the top-level interface: begins and ends the SDK, and owns the parts that
// turn the application's calls into operations of the room and of the AV layer, and what those two
// report into the application's callbacks.
//
// Operations may be called from any thread: they check and copy their arguments there, and work on
// "mt". The object lives until the process ends.
#pragma once

#include <atomic>
#include <string>

#include "av/settings/av_callback_center.h"
#include "av/settings/av_context.h"
#include "facade/av_reports.h"
#include "facade/chat_room.h"
#include "facade/messages.h"
#include "facade/room_reports.h"

namespace VUMO::TIVORA {

class VumoTivoraImpl {
public:
    // The process's object, made on first use.
    static VumoTivoraImpl& Get();

    bool InitSDK(unsigned appID, const unsigned char* sign, int signSize);
    bool UnInitSDK();
    void LogoutRoom();  // ends the plays and records too
    bool SetUser(const char* userID, const char* userName) { return m_user.Set(userID, userName); }
    std::string GetUserID() { return m_user.GetID(); }
    void SetBusinessType(int type) { m_businessType = type; }
    bool SetLogDirAndSize(const char* folder, unsigned long long size);
    template <class Interface>
    bool SetCallback(Interface* callback);
    // One that the AV layer calls straight away.
    template <class Interface, class Result>
    bool SetCallback(Result (*set)(Interface*), Interface* callback);
    bool SetChatRoomCallback(IChatRoomCallback* callback);
    bool SetMediaSideCallback(IMediaSideCallback* callback);

    // The parts, for the exported functions.
    MainTask& GetMain() { return m_main; }
    RoomLogin& GetLogin() { return m_login; }
    Plays& GetPlays() { return m_plays; }
    Records& GetRecords() { return m_records; }
    MixedRecord& GetMix() { return m_mix; }
    Snapshots& GetSnapshots() { return m_snapshots; }
    Publisher& GetPublisher() { return m_publisher; }
    Messages& GetMessages() { return m_messages; }
    JoinLive& GetJoinLive() { return m_joinLive; }
    ChatRoom& GetChatRoom() { return m_chatRoom; }

private:
    VumoTivoraImpl();

    // On "mt" from here on.
    void DoInitSDK(unsigned appID, const std::string& sign);
    void SetDelegates();
    void ClearDelegates();
    void StopAll();
    void DoUnInitSDK();

    // Any thread.
    MainTask m_main;
    CallbackCenter m_callbacks{m_main};
    CurrentUser m_user;
    std::atomic<bool> m_inited{false};  // from InitSDK() to UnInitSDK(), which only post the work
    std::atomic<int> m_businessType{0};

    RoomObject m_room;
    RoomLogin m_login{m_main, m_callbacks, m_user, m_room};
    Messages m_messages{m_main, m_room};
    JoinLive m_joinLive{m_main, m_callbacks, m_room};
    ChatRoom m_chatRoom{m_main, m_callbacks, m_user};
    Plays m_plays{m_main, m_callbacks};
    ExternalStreams m_external{m_callbacks};
    MixedRecord m_mix{m_main, m_callbacks, m_plays, m_external};
    Records m_records{m_main, m_callbacks, m_plays, m_external, m_mix};
    Snapshots m_snapshots{m_main, m_callbacks, m_plays, m_mix};
    Publisher m_publisher{m_main, m_callbacks, m_room, m_login};
    MediaRelay m_media{m_callbacks, m_plays, m_snapshots};
    RoomReports m_roomReports{m_callbacks, m_login, m_joinLive, m_publisher, m_snapshots};
    AVReports m_avReports{m_callbacks, m_plays, m_records, m_mix, m_external, m_publisher, m_media};
};

template <class Interface>
bool VumoTivoraImpl::SetCallback(Interface* callback) {
    constexpr char kTag[] = "Impl";
    const uint32_t seq = m_main.NextSeq();
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::SetCallbackInner] %p, task seq: %u",
           static_cast<void*>(callback), seq);
    m_main.Start();
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::SetCallbackInner] %p, add task to mt",
           static_cast<void*>(callback));
    auto& slot = m_callbacks.Slot<Interface>();
    if (!m_main.RunAndWait([&] { slot.Set(callback, seq); })) return false;
    if (!m_main.IsCurrent()) slot.WaitForFormer();
    return true;
}

// In the order of the calls, as InitSDK() sets the library's own. A callback may take back at once
// what it has set before, which then must not follow.
template <class Interface, class Result>
bool VumoTivoraImpl::SetCallback(Result (*set)(Interface*), Interface* callback) {
    static std::atomic<uint32_t> newest;
    const uint32_t seq = newest = m_main.NextSeq();
    const auto job = [set, callback, seq] {
        if (seq == newest) set(callback);
    };
    if (callback && m_main.IsCurrent())
        m_main.Post(job);
    else if (m_main.RunAndWait(job))
        AV::GetCallbackCenter().WaitForFormer();
    else
        job();  // a media thread, which can't wait
    return true;
}

}  // namespace VUMO::TIVORA
