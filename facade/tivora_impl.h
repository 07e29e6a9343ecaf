// The one object behind the top-level interface. It turns the application's calls into operations
// of the room and of the AV layer, and what those two report into the application's callbacks.
//
// Operations may be called from any thread: they check and copy their arguments there, and work on
// "mt". The object's state belongs to "mt", except where a member says otherwise. It lives until
// the process ends.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "av/live/extra_play_info.h"
#include "av/live/fragile_resource_setter.h"
#include "facade/callback_center.h"
#include "facade/play_table.h"
#include "tivora/av_callbacks.h"
#include "tivora/av_control_types.h"
#include "tivora/room.h"

class CVUMOTaskBase;

namespace VUMO::TIVORA {

class VumoTivoraImpl final : public AV::IVumoLiveCallback2,
                             public AV::IVumoLiveEventCallback,
                             public AV::IVumoVideoRenderCallback,
                             public AV::IVumoAudioRecordCallback,
                             public ROOM::IVumoRoomCallback {
public:
    using Job = std::function<void()>;

    // The process's object, made on first use.
    static VumoTivoraImpl& Get();

    // --- tivora_impl.cpp ---

    bool InitSDK(unsigned appID, const unsigned char* sign, int signSize);
    bool UnInitSDK();
    bool SetUser(const char* userID, const char* userName);
    std::string GetUserID();
    void SetBusinessType(int type) { m_businessType = type; }
    void SetUseChatRoom(bool use);
    bool SetLogDirAndSize(const char* folder, unsigned long long size);
    template <class Interface>
    bool SetCallback(Interface* callback);
    bool SetChatRoomCallback(IChatRoomCallback* callback);
    bool SetMediaSideCallback(IMediaSideCallback* callback);

    // At once when called on "mt" with no record waiting to start, else posted: calls keep their
    // order.
    void RunOnMain(Job job);
    // False, and nothing ran, when the caller's thread may not wait.
    bool RunOnMainAndWait(Job job);

    // --- tivora_room.cpp ---

    bool LoginRoom(const char* roomID, ROOM::VumoRoomRole role, const char* roomName);
    bool LogoutRoom();
    void SetRoomConfig(bool audienceCreateRoom, bool userStateUpdate);
    void SetCustomToken(const char* token);

    // --- tivora_play.cpp ---

    bool StartPlayingStream(const char* streamID, void* view, VumoStreamExtraPlayInfo* extra);
    bool StopPlayingStream(const char* streamID);
    bool UpdatePlayingView(void* view, const char* streamID);
    bool SetPlayVolume(int volume, const char* streamID);
    // Runs the job with the stream's play channel, if it has one by then. False: no stream ID.
    bool DoWithChannel(const char* function, const char* streamID, std::function<void(int)> job);

    // --- tivora_record.cpp ---

    bool StartRecordSingleStream(const char* streamID, const char* path, int type,
                                 int fragmentSeconds, const VumoRecordSingleStreamConfig* config);
    bool StopRecordSingleStream(const char* streamID);
    bool GetRecordStatus(const char* streamID, VumoRecordStatus& status);
    unsigned GetRecordLastMediaSideTime(const char* streamID);

private:
    struct Login {
        enum class State { None, LoggingIn, LoggedIn };
        State state = State::None;
        std::string roomID;  // also set while the login is held
        std::string roomName;
        ROOM::VumoRoomRole role{};
    };
    struct User {
        std::string id;
        std::string name;
    };
    // What the service's initialisation data said last. A room login needs them.
    struct InitConfig {
        bool isDone = false;
        int error = 0;
    };
    struct RecordRequest {
        std::string streamID;
        std::string path;
        int type = 0;
        int fragmentSeconds = 0;
        VumoRecordSingleStreamConfig config;
    };
    struct RecordID {
        std::string streamID;
        std::string path;
        bool operator==(const RecordID&) const = default;
    };

    VumoTivoraImpl();
    ~VumoTivoraImpl() override = default;

    uint32_t GetNextSeq() { return m_nextSeq++; }  // from 1
    void StartMainTask();
    bool IsOnMain() const;
    // Always posted.
    void Post(Job job);

    // On "mt" from here on.
    void DoInitSDK(unsigned appID, const std::string& sign);
    void SetDelegates();
    void ClearDelegates();
    void DoUnInitSDK();
    void ResetAllStates();
    bool CheckRoomExist() const;
    User UserOrMadeUp();

    void DoLoginRoom(const std::string& roomID, ROOM::VumoRoomRole role,
                     const std::string& roomName);
    void LoginRoomInner();
    void OnInitConfigDone(int error);
    void DoLogoutRoom();

    void DoStartPlaying(const std::string& streamID, void* view, VumoStreamExtraPlayInfo extra);
    // Takes a channel and plays. Null, after logging why, when that was refused.
    PlayState* BeginPlay(const std::string& streamID, VumoStreamExtraPlayInfo extra);
    // Ends the play, and its record with the given reason.
    void StopPlay(PlayState& play, int recordReason = 0);
    void StopAllPlayRecord();
    void HandlePlayState(const std::string& streamID, AV::VumoAVAPIState state);
    void SetView(void* view, int channel);

    void DoStartRecord(const RecordRequest& request);
    void RecordPlay(PlayState& play, const RecordRequest& request);
    void StopRecord(PlayState& play, int reason);
    void RefuseRecord(const RecordRequest& request, int reason);

    // What the AV layer reports. On "mt" unless marked; see tivora/av_callbacks.h.
    void OnInitSDK(int error) override;
    void OnPlayStateUpdate(const char* userID, const char* channelID, AV::VumoAVAPIState state,
                           const char* streamID) override;
    void OnPlayQulityUpdate(const char* streamID, AV::PlayQuality quality) override;
    void OnRecordBegin(const char* streamID, const char* path) override;
    void OnRecordEnd(const char* streamID, const char* path, int reason) override;
    void OnRecordVideoSizeChanged(const char* streamID, int width, int height) override;
    void OnRecordRemoteMicOperation(const char* streamID, int operation, int reason) override;
    void OnRecordFilePath(const char* streamID, const char* path, int kind, unsigned first,
                          unsigned second) override;
    void OnAVEngineStop() override;
    void OnOrbexEvent(int event, AV::EventInfo* info) override;
    // On media threads.
    void OnRecordData(const char* streamID, const void* data, unsigned length) override;
    void OnRecordSeek(const char* streamID, long long offset, int whence) override;
    void OnVideoDataCallback(const uint8_t* data, int length, int channel, int width, int height,
                             int format) override;
    void OnVideoDataCallback2(uint8_t** planes, int* lengths, int channel, int width, int height,
                              int* strides, int format) override;
    void OnChannelAudioData(int channel, const AVE::ChannelAudioFrame* frame) override;
    void OnMediaSideInfo(int channel, const unsigned char* data, int length);
    // The stream ID for the application; nothing for a channel that plays none.
    std::optional<std::string> PictureSource(int channel) const;
    // Of publishing. Any thread.
    void OnPublishQualityUpdate(const char* streamID, AV::PublishQuality quality, int seq,
                                AV::PublishChannelIndex index) override;
    void OnCaptureVideoSizeChanged(int width, int height, AV::PublishChannelIndex index) override;
    void OnMixStream(const AV::VumoMixStreamResult& result, const char* mixStreamID,
                     int seq) override;
    void OnChannelNotify(void* value, AV::PublishChannelIndex index) override;
    void OnPassThroughNotify(void* a, void* b, void* c, void* d) override;

    // What the room reports, on "mt".
    void OnLoginRoom(int error, const char* roomID, const ROOM::VumoStreamInfo* streams,
                     unsigned count) override;
    void OnLogoutRoom(int error, const char* roomID) override;
    void OnKickOut(const char* roomID, unsigned reason) override;
    void OnConnectState(ROOM::VumoConnectState state, int error, const char* roomID) override;
    void OnUserUpdate(const ROOM::VumoUserInfo* users, unsigned count, const char* roomID,
                      ROOM::VumoUserUpdateType type) override;
    void OnUpdateOnlineCount(int count, const char* roomID) override;
    void OnRecvStreamUpdated(ROOM::VumoStreamUpdateType type, const ROOM::VumoStreamInfo* streams,
                             unsigned count, const char* roomID) override;
    void OnRecvStreamInfoUpdated(const ROOM::VumoStreamInfo* streams, unsigned count,
                                 const char* roomID) override;

    // Any thread.
    CVUMOTaskBase* m_mt = nullptr;
    CallbackCenter m_callbacks;
    std::atomic<uint32_t> m_nextSeq{1};
    std::atomic<bool> m_inited{false};  // from InitSDK() to UnInitSDK(), which only post the work
    std::atomic<int> m_businessType{0};
    std::atomic<bool> m_useChatRoom{false};
    std::mutex m_userMutex;
    User m_user;

    unsigned m_appID = 0;
    std::atomic<int> m_queuedStarts{0};  // of records
    bool m_isEnding = false;             // between the two steps of UnInitSDK()
    ROOM::IVumoRoom* m_room = nullptr;   // while the SDK is initialised
    bool m_userStateUpdate = false;
    InitConfig m_initConfig;
    Login m_login;
    PlayTable m_plays;
    PRIVATE::FragileResourceSetter m_views;
    std::vector<RecordID> m_endingRecords;  // stopped, their ends not reported yet
};

template <class Interface>
bool VumoTivoraImpl::SetCallback(Interface* callback) {
    constexpr char kTag[] = "Impl";
    const uint32_t seq = GetNextSeq();
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::SetCallbackInner] %p, task seq: %u",
           static_cast<void*>(callback), seq);
    StartMainTask();
    auto& slot = m_callbacks.Slot<Interface>();
    if (!RunOnMainAndWait([&] { slot.Set(callback, seq); })) return false;
    if (!IsOnMain()) slot.WaitForFormer();
    return true;
}

}  // namespace VUMO::TIVORA
