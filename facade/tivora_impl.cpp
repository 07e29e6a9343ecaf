#include "facade/tivora_impl.h"

#include <cstring>

#include "av/live/delegates.h"
#include "av/settings/task_runner.h"
#include "av/settings/version.h"
#include "base/task_io.h"
#include "tivora/av.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";

}  // namespace

VumoTivoraImpl& VumoTivoraImpl::Get() {
    static VumoTivoraImpl* const impl = new VumoTivoraImpl;
    return *impl;
}

VumoTivoraImpl::VumoTivoraImpl()
    : m_mt((AV::CreateAVApiImpl(), PRIVATE::GetMainTask())),
      m_plays(AV::GetMaxPlayChannelCount()),
      m_views(m_mt, [this] { return GetNextSeq(); }) {
    ROOM::InitPlatform(PRIVATE::GetMainTask());
}

// --- The ways to "mt" ---

void VumoTivoraImpl::StartMainTask() {
    if (!m_mt->IsRunning()) m_mt->Start();
}

bool VumoTivoraImpl::IsOnMain() const {
    return AV::IsOnTask(m_mt);
}

void VumoTivoraImpl::RunOnMain(Job job) {
    // What a callback asks for after UnInitSDK() comes after the rest of the teardown.
    if (IsOnMain() && !m_isEnding && m_queuedStarts == 0) return job();
    Post(std::move(job));
}

bool VumoTivoraImpl::RunOnMainAndWait(Job job) {
    return AV::RunOnMainTaskAndWait(std::move(job));
}

void VumoTivoraImpl::Post(Job job) {
    AV::PostToMainTask(std::move(job));
}

// --- Begin and end ---

bool VumoTivoraImpl::InitSDK(unsigned appID, const unsigned char* sign, int signSize) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::InitSDKInner] appid: %u", appID);
    if (appID == 0 && !m_inited) {
        TV_LOG(ESYSLOG_ERROR,
               "[VumoTivoraImpl::InitSDK] INIT ORBEX FAILED. The application ID is 0");
        return true;
    }
    if (m_inited.exchange(true)) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::InitSDKInner] is already inited!");
        return true;
    }
    StartMainTask();
    std::string signature;
    if (sign && signSize > 0)
        signature.assign(reinterpret_cast<const char*>(sign), size_t(signSize));
    RunOnMain([this, appID, signature] { DoInitSDK(appID, signature); });
    return true;
}

void VumoTivoraImpl::DoInitSDK(unsigned appID, const std::string& sign) {
    m_appID = appID;
    m_initConfig = {};
    SetDelegates();
    const int businessType = m_businessType;
    AV::SetBusinessType(businessType);
    std::string signature = sign;
    auto* const bytes = reinterpret_cast<unsigned char*>(signature.data());
    const int size = int(signature.size());
    if (!AV::InitSDK(appID, bytes, size)) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::InitSDK] INIT ORBEX FAILED.");
        ClearDelegates();
        m_inited = false;  // the right call may follow
        return;
    }
    ROOM::SetRoomScene(businessType == ROOM::kSceneRtv ? ROOM::kSceneRtv : ROOM::kSceneDefault);
    if (!ROOM::InitSDK(appID, bytes, size))
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::InitSDK] INIT ROOM FAILED.");
    if (!m_room) {
        m_room = ROOM::CreateInstance();
        m_room->SetRoomConfig(true, false);
        m_userStateUpdate = false;
    }
    m_room->SetCallback(this);
    AV::SetExternalRenderCallback(this);
    AV::SetCallback2(this);
    AV::SetLiveEventCallback(this);
    AV::SetAudioRecordCallback(this);
}

// In two steps: the ends of the records that the first one stops are reported between them.
bool VumoTivoraImpl::UnInitSDK() {
    StartMainTask();
    const bool isStopped = RunOnMainAndWait([this] {
        if (m_isEnding) return;
        StopAllPlayRecord();
        ResetAllStates();
        m_isEnding = true;
        m_inited = false;
        Post([this] { DoUnInitSDK(); });
    });
    // Inside a callback on "mt" this returns at once, and the second step follows the callback.
    return isStopped && RunOnMainAndWait([] {});
}

void VumoTivoraImpl::DoUnInitSDK() {
    ClearDelegates();
    AV::UninitSDK();
    if (m_room) {
        m_room->SetCallback(nullptr);
        ROOM::ReleaseInstance(std::exchange(m_room, nullptr));
    }
    ROOM::UninitSDK();
    m_initConfig = {};
    m_endingRecords.clear();
    m_isEnding = false;
}

void VumoTivoraImpl::ResetAllStates() {
    for (PlayState& play : m_plays.All()) m_plays.Free(play);
    m_login = {};
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::ResetAllStates] done");
}

// --- Notices of the AV layer for the room. They are posted, since a delegate cannot be cleared
// while it runs, and the application may end the SDK when it hears of one. ---

void VumoTivoraImpl::SetDelegates() {
    PRIVATE::SetOnInitDoneDelegate([this](int error) {
        TV_LOG(ESYSLOG_NOTICE, "[OnInitConfigDone] errorCode %d", error);
        Post([this, error] { OnInitConfigDone(error); });
    });
    PRIVATE::SetOnDomainNameUpdatedDelegate(
        [this](std::string main, std::string backup, bool https) {
            TV_LOG(ESYSLOG_NOTICE, "[OnUpdateDomainName] mainDomain %s, backupDomain %s",
                   main.c_str(), backup.c_str());
            Post([this, main, backup, https] {
                if (m_room) return ROOM::UpdateDomainName(main.c_str(), backup.c_str(), https);
                TV_LOG(ESYSLOG_NOTICE, "[OnUpdateDomainName] already uninited");
            });
        });
    PRIVATE::SetOnCACertUpdatedDelegate([this](std::string certificate) {
        TV_LOG(ESYSLOG_NOTICE, "[OnUpdateCACert] cert size %zu", certificate.size());
        Post([this, certificate] {
            if (m_room) return ROOM::UpdateRootCert(certificate.c_str());
            TV_LOG(ESYSLOG_NOTICE, "[OnUpdateCACert] already uninited");
        });
    });
    PRIVATE::SetOnNetTypeChangedDelegate(
        [](int type) { ROOM::SetNetType(ROOM::VUMONetType(type)); });
}

void VumoTivoraImpl::ClearDelegates() {
    PRIVATE::SetOnInitDoneDelegate(nullptr);
    PRIVATE::SetOnDomainNameUpdatedDelegate(nullptr);
    PRIVATE::SetOnCACertUpdatedDelegate(nullptr);
    PRIVATE::SetOnNetTypeChangedDelegate(nullptr);
}

void VumoTivoraImpl::OnInitSDK(int error) {
    Post([this, error] { m_callbacks.OnInitSDK(error); });
}

// --- Settings ---

bool VumoTivoraImpl::SetUser(const char* userID, const char* userName) {
    if (!userID || !userName) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::SetUser] userID or userName is null");
        return false;
    }
    if (strchr(userID, ' ')) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::SetUser] userID contain empty character");
        return false;
    }
    if (strlen(userID) >= sizeof(ROOM::VumoUser::userID) ||
        strlen(userName) >= sizeof(ROOM::VumoUser::userName)) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::SetUser] userID or userName is too long");
        return false;
    }
    std::lock_guard lock(m_userMutex);
    m_user = {userID, userName};
    return true;
}

std::string VumoTivoraImpl::GetUserID() {
    std::lock_guard lock(m_userMutex);
    return m_user.id;
}

void VumoTivoraImpl::SetUseChatRoom(bool use) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::SetUseChatRoom] %d", use);
    m_useChatRoom = use;
}

bool VumoTivoraImpl::SetLogDirAndSize(const char* folder, unsigned long long size) {
    const bool av = AV::SetLogLevel(AV::kLogDebug, folder, size);
    const bool room = ROOM::SetLogLevel(ROOM::kLogDebug, folder, size);
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::SetLogDirAndSize] Tivora Version: %s [%x]",
           AV::GetSDKVersion(), GetSDKBuildTime());
    return av && room;
}

bool VumoTivoraImpl::SetChatRoomCallback(IChatRoomCallback* callback) {
    if (!m_useChatRoom) {
        TV_LOG(ESYSLOG_WARNING, "[SetChatRoomCallback] refused: call SetUseChatRoom first");
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[SetChatRoomCallback] config use chatroom");
    return SetCallback(callback);
}

bool VumoTivoraImpl::SetMediaSideCallback(IMediaSideCallback* callback) {
    if (!SetCallback(callback)) return false;
    Post([this, isSet = callback != nullptr] {
        if (!isSet) return AV::SetMediaSideCallback(nullptr, nullptr);
        AV::SetMediaSideCallback(
            this, [](void* self, int channel, const unsigned char* data, int length) {
                static_cast<VumoTivoraImpl*>(self)->OnMediaSideInfo(channel, data, length);
            });
    });
    return true;
}

}  // namespace VUMO::TIVORA
