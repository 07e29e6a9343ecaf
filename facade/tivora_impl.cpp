/*
 * Brings the AV layer and the room up and down together, and passes between them what one must
 * tell the other. InitSDK() and LogoutRoom() check and copy on the caller's thread, then post the
 * real work to "mt", so their result says nothing of the outcome there. UnInitSDK() does wait,
 * unless it is called on "mt" itself. m_inited is switched by the callers' threads, and
 * DoInitSDK() takes it back when the AV layer refuses. Delegates lead the AV layer's notices to
 * the login and the room, and must be in place before AV::InitSDK() and gone before
 * AV::UninitSDK().
 */
#include "facade/tivora_impl.h"

#include "av/live/av_records.h"
#include "av/live/delegates.h"
#include "av/settings/task_runner.h"
#include "av/settings/version.h"
#include "base/task_io.h"
#include "facade/log.h"
#include "room/pending_logouts.h"
#include "tivora/av.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";
// The longest that UnInitSDK() holds its caller for logouts still under way; when they finish
// sooner, it needn't last that long.
constexpr std::chrono::seconds kLogoutTime(2);

}  // namespace

VumoTivoraImpl& VumoTivoraImpl::Get() {
    // Held by a pointer and never deleted, so no destructor runs at process exit while other
    // threads may still call in. The language makes the first call construct it once, even when
    // several threads arrive together.
    static VumoTivoraImpl* const impl = new VumoTivoraImpl;
    return *impl;
}

// The comma operator fixes the order: the AV API object is created first, and only then is the
// main task fetched and handed to m_main.
VumoTivoraImpl::VumoTivoraImpl() : m_main((AV::CreateAVApiImpl(), PRIVATE::GetMainTask())) {
    ROOM::InitPlatform(PRIVATE::GetMainTask());
    m_login.SetOnLoggedIn([this] { m_publisher.OnRoomLoggedIn(); });
}

// --- Begin and end ---

bool VumoTivoraImpl::InitSDK(unsigned appID, const unsigned char* sign, int signSize) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::InitSDKInner] appid: %u", appID);
    if (appID == 0 && !m_inited) {
        TV_LOG(ESYSLOG_ERROR,
               "[VumoTivoraImpl::InitSDK] INIT ORBEX FAILED. The application ID is 0");
        return true;
    }
    // exchange() lets one of several simultaneous callers through; the others see true and leave.
    // The flag is up before the work has run, so a second call made meanwhile doesn't queue a
    // second start.
    if (m_inited.exchange(true)) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::InitSDKInner] is already inited!");
        return true;
    }
    if (!m_main.GetTask()->IsRunning())
        TV_LOG(ESYSLOG_NOTICE,
               "[VumoTivoraImpl::InitSDKInner], main task not started yeah, going to start");
    m_main.Start();
    // Copied because the job runs after this call may have returned, when the caller's buffer can
    // be gone. A null pointer or a size of 0 or less gives an empty signature; 32 bytes give a
    // string of 32, zero bytes included.
    std::string signature;
    if (sign && signSize > 0)
        signature.assign(reinterpret_cast<const char*>(sign), size_t(signSize));
    m_main.Post([this, appID, signature] { DoInitSDK(appID, signature); });
    return true;
}

void VumoTivoraImpl::DoInitSDK(unsigned appID, const std::string& sign) {
    m_login.Begin(appID);
    // Set ahead of AV::InitSDK(), so that a notice given during the start finds its receiver.
    SetDelegates();
    // Read once, so that the AV layer and the room get the same type even if SetBusinessType() is
    // called in between.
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
    // The room knows two scenes here: kSceneRtv is passed on, and whatever other number the
    // application has set becomes kSceneDefault.
    ROOM::SetRoomScene(businessType == ROOM::kSceneRtv ? ROOM::kSceneRtv : ROOM::kSceneDefault);
    if (!ROOM::InitSDK(appID, bytes, size))
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::InitSDK] INIT ROOM FAILED.");
    m_room.Create(&m_roomReports);
    m_chatRoom.Begin(appID);
    m_messages.ForgetTime();
    m_avReports.Register();
    m_plays.Open();
}

bool VumoTivoraImpl::UnInitSDK() {
    // Makes the waiting below possible even if InitSDK() was never called.
    m_main.Start();
    // A logout that was asked for gets some time to reach the service. On "mt" its answer couldn't
    // come meanwhile.
    if (!m_main.RunAndWait([] {})) return false;
    // On "mt" a wait would block the very thread that has to do the awaited work, so there the end
    // is only posted and the call returns true at once.
    const bool waits = !m_main.IsCurrent();
    if (waits) {
        ROOM::GetPendingLogouts().Wait(kLogoutTime);
        // The same goes for disks: "mt" tells of the files that are closed meanwhile.
        m_main.RunAndWait([this] { StopAll(); });
        AV::AvRecords::WaitForFiles();
    }
    m_main.Post([this] { DoUnInitSDK(); });
    // Lowered after the post: an InitSDK() that gets through from now on queues its work behind
    // DoUnInitSDK(), not ahead of it, where the teardown would undo it.
    m_inited = false;
    if (!waits) return true;
    // First for the end, then for what came up during it, such as the report of a picture.
    m_main.RunAndWait([] {});
    return m_main.RunAndWait([] {});
}

// Ends what the application has running but leaves both layers up. Plays.Close() is the
// counterpart of the Open() at the end of DoInitSDK().
void VumoTivoraImpl::StopAll() {
    m_plays.StopAll();
    m_publisher.Forget();
    m_login.End();
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::ResetAllStates] done");
    m_plays.Close();
}

void VumoTivoraImpl::DoUnInitSDK() {
    // For a caller that waited this is the second run, and catches what was started since the
    // first; for a caller on "mt" it is the only one.
    StopAll();
    ClearDelegates();
    AV::UninitSDK();
    m_records.Forget();
    m_mix.Forget();
    // From here on m_room tests false, which turns away domain and certificate jobs that were
    // queued before the delegates were cleared.
    m_room.Release();
    m_chatRoom.End();
    m_joinLive.Forget();
    ROOM::UninitSDK();
}

void VumoTivoraImpl::LogoutRoom() {
    TV_LOG(ESYSLOG_NOTICE, "KEY_LOGIN [VumoTivoraImpl::LogoutRoom]");
    // Unlike StopAll(), this calls Logout() instead of End() and doesn't close m_plays, as the SDK
    // stays up. Plays and publishing go before the login they ran under.
    m_main.Post([this] {
        m_plays.StopAll();
        m_publisher.Forget();
        m_joinLive.Forget();
        m_login.Logout();
        TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::ResetAllStates] done");
    });
}

// --- Notices of the AV layer for the room, which come on any thread. ---

void VumoTivoraImpl::SetDelegates() {
    PRIVATE::SetOnInitDoneDelegate([this](int error) {
        TV_LOG(ESYSLOG_NOTICE, "[OnInitConfigDone] errorCode %d", error);
        AV::RunOnMainTask([this, error] { m_login.OnInitConfigDone(error); });
    });
    PRIVATE::SetOnDomainNameUpdatedDelegate(
        [this](std::string main, std::string backup, bool https) {
            TV_LOG(ESYSLOG_NOTICE, "[OnUpdateDomainName] mainDomain %s, backupDomain %s",
                   main.c_str(), backup.c_str());
            AV::RunOnMainTask([this, main, backup, https] {
                // Tested inside the job and not in the delegate, since the end of the SDK may run
                // between the two. The texts are captured by value for the same delay.
                if (m_room) return ROOM::UpdateDomainName(main.c_str(), backup.c_str(), https);
                TV_LOG(ESYSLOG_NOTICE, "[OnUpdateDomainName] already uninited");
            });
        });
    PRIVATE::SetOnCACertUpdatedDelegate([this](std::string certificate) {
        TV_LOG(ESYSLOG_NOTICE, "[OnUpdateCACert] cert size %zu", certificate.size());
        AV::RunOnMainTask([this, certificate] {
            if (m_room) return ROOM::UpdateRootCert(certificate.c_str());
            TV_LOG(ESYSLOG_NOTICE, "[OnUpdateCACert] already uninited");
        });
    });
    // Passed on at once on the thread it comes on: it is a plain number and touches no member of
    // this object.
    PRIVATE::SetOnNetTypeChangedDelegate(
        [](int type) { ROOM::SetNetType(ROOM::VUMONetType(type)); });
}

void VumoTivoraImpl::ClearDelegates() {
    PRIVATE::SetOnInitDoneDelegate(nullptr);
    PRIVATE::SetOnDomainNameUpdatedDelegate(nullptr);
    PRIVATE::SetOnCACertUpdatedDelegate(nullptr);
    PRIVATE::SetOnNetTypeChangedDelegate(nullptr);
}

// --- Settings ---

bool VumoTivoraImpl::SetLogDirAndSize(const char* folder, unsigned long long size) {
    // Both results are taken before they are combined, so the room gets its log settings even when
    // the AV layer refuses them.
    const bool av = AV::SetLogLevel(AV::kLogDebug, folder, size);
    const bool room = ROOM::SetLogLevel(ROOM::kLogDebug, folder, size);
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::SetLogDirAndSize] Tivora Version: %s [%x]",
           AV::GetSDKVersion(), GetSDKBuildTime());
    return av && room;
}

bool VumoTivoraImpl::SetChatRoomCallback(IChatRoomCallback* callback) {
    // Holds for null as well: without SetUseChatRoom even taking a callback back is refused.
    if (!m_chatRoom.IsUsed()) {
        TV_LOG(ESYSLOG_WARNING, "[SetChatRoomCallback] refused: call SetUseChatRoom first");
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[SetChatRoomCallback] config use chatroom");
    return SetCallback(callback);
}

bool VumoTivoraImpl::SetMediaSideCallback(IMediaSideCallback* callback) {
    if (!SetCallback(callback)) return false;
    // The slot already holds the new callback by now. The job needs to know only whether there is
    // one, since the AV layer is given the relay and not the application's object.
    m_main.Post([this, isSet = callback != nullptr] {
        if (!isSet) return AV::SetMediaSideCallback(nullptr, nullptr);
        // A plain function pointer can't capture anything, so m_media travels as the context and
        // is cast back. It lives as long as the process, so the AV layer may keep the pointer.
        AV::SetMediaSideCallback(
            &m_media, [](void* media, int channel, const unsigned char* data, int length) {
                static_cast<MediaRelay*>(media)->OnSideInfo(channel, data, length);
            });
    });
    return true;
}

}  // namespace VUMO::TIVORA
