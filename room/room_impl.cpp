#include "room/room_impl.h"

#include <algorithm>
#include <utility>

#include "av/dispatch/vumo_dns.h"
#include "base/callback_slot.h"
#include "base/log.h"
#include "base/url.h"
#include "room/pending_logouts.h"
#include "room/room.h"

namespace VUMO::ROOM {

static constexpr char kTag[] = "RoomImpl";
static constexpr std::chrono::milliseconds kLogoutWait{1000};

VumoRoomImpl::VumoRoomImpl(CVUMOTaskIO* task)
    : m_ownsTask(!task),
      m_task(task ? CRefPtr<CVUMOTaskIO>(task) : MakeRef<CVUMOTaskIO>("rmt", 10, 1)),
      m_sessions(m_setting) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::VumoRoomImpl] enter");
}

VumoRoomImpl::~VumoRoomImpl() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::~VumoRoomImpl] enter");
    m_rooms.clear();
    m_sessions.Clear();
    if (!m_http) return;
    m_http.reset();
    if (!BASE::GetHttpCenter()) BASE::RootCertLoader = nullptr;
}

void VumoRoomImpl::Destroy(std::unique_ptr<VumoRoomImpl> module) {
    const CRefPtr<CVUMOTaskIO> task = module->m_task;
    const bool ownsTask = module->m_ownsTask;
    if (!task->IsRunning()) {
        module.reset();
        if (ownsTask) task->Stop();
        return;
    }
    // The room's end waits for callbacks on other threads, so these can't wait for it.
    const bool mayWait = !task->IsCurrent() && BASE::CallbackDepth() == 0;
    if (task->IsCurrent()) {
        module->Stop();
    } else if (!mayWait) {
        std::lock_guard lock(module->m_roomsMutex);
        for (const auto& room : module->m_rooms) room->SetCallback(nullptr);
    }
    // The last job, after all that is queued. A task that takes no more drops it, and with it the
    // module, here.
    auto job = [task, stops = ownsTask && !mayWait,
                held = std::shared_ptr<VumoRoomImpl>(std::move(module))]() mutable {
        held.reset();
        if (stops) task->Stop();
    };
    CRefCount* const always = nullptr;
    if (!mayWait) {
        BASE::CVumoQueueRunner::PostTask(always, std::move(job), task.get());
        return;
    }
    BASE::CVumoQueueRunner::PostAndWait(always, std::move(job), task.get());
    if (ownsTask) task->Stop();
}

void VumoRoomImpl::Stop() {
    std::lock_guard lock(m_roomsMutex);
    for (const auto& room : m_rooms) room->GetShow().Uninit();
    m_sessions.Clear();
}

bool VumoRoomImpl::Post(std::function<void()> job) {
    return BASE::CVumoQueueRunner::PostTask(&m_runner, std::move(job), m_task.get()) != 0;
}

bool VumoRoomImpl::InitSDK(unsigned appID, vumo::stream sign) {
    if (!m_task->IsRunning()) m_task->Start();
    return Post([this, appID, sign = std::move(sign)] {
        if (m_inited) {
            TV_LOG(ESYSLOG_ERROR, "[VumoRoomImpl::InitSDK] room already inited");
            return;
        }
        TV_LOG(ESYSLOG_NOTICE, "ROOM Version: %s", Setting::kVersionText);
        m_setting.Init(appID, sign);
        m_sessions.Init();
        m_setting.NetTypeDidChange.connect(this, &VumoRoomImpl::HandleNetTypeDidChange);
        m_inited = true;
        PreResolveBaseUrls();
    });
}

bool VumoRoomImpl::UninitSDK() {
    if (!m_task->IsCurrent() && !GetPendingLogouts().Wait(kLogoutWait))
        TV_LOG(ESYSLOG_WARNING, "[VumoRoomImpl::UninitSDK] a logout was not answered");
    return Post([this] {
        m_setting.Uninit();
        m_sessions.Uninit();
        m_setting.NetTypeDidChange.disconnect(this);
        m_inited = false;
    });
}

BASE::CVumoHttpCenter* VumoRoomImpl::GetHttpCenter() {
    if (BASE::CVumoHttpCenter* const center = BASE::GetHttpCenter()) return center;
    if (!m_http) {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::GetHttpCenter] there is no AV layer");
        m_http = std::make_unique<BASE::CVumoHttpCenter>();
        m_http->Init(nullptr, m_task.get());
        BASE::RootCertLoader = [this](std::string& pem) {
            pem = m_setting.GetRootCert();
            return !pem.empty();
        };
    }
    return m_http.get();
}

IVumoRoom* VumoRoomImpl::CreateInstance() {
    auto room = std::make_unique<CVumoRoom>(*this);
    CVumoRoom* const handle = room.get();
    std::lock_guard lock(m_roomsMutex);
    m_rooms.push_back(std::move(room));
    return handle;
}

void VumoRoomImpl::ReleaseInstance(IVumoRoom* room) {
    if (!room) return;
    Post([this, room] {
        std::unique_ptr<CVumoRoom> released;  // ends outside the lock
        std::lock_guard lock(m_roomsMutex);
        const auto found = std::find_if(m_rooms.begin(), m_rooms.end(),
                                        [room](const auto& held) { return held.get() == room; });
        if (found == m_rooms.end()) return;
        released = std::move(*found);
        m_rooms.erase(found);
    });
}

void VumoRoomImpl::SetScene(VumoRoomScene scene) {
    Post([this, scene] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::SetScene] scene %d", scene);
        m_setting.SetRoomScene(scene);
    });
}

void VumoRoomImpl::SetUseTestEnv(bool test) {
    Post([this, test] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::SetUseTestEnv] bTestEnv %d", test);
        m_setting.SetUseTestEnv(test);
    });
}

void VumoRoomImpl::SetUseAlphaEnv(bool alpha) {
    Post([this, alpha] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::SetUseAlphaEnv] bAlphaEnv %d", alpha);
        m_setting.SetUseAlphaEnv(alpha);
    });
}

void VumoRoomImpl::SetToken(const std::string& token) {
    const auto set = [this, token] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::SetToken]");
        m_setting.SetToken(token);
    };
    if (m_task->IsCurrent()) return set();
    Post(set);
}

void VumoRoomImpl::SetNetType(VUMONetType type) {
    Post([this, type] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::SetNetType] type: %d", type);
        m_setting.SetNetType(type);
    });
}

void VumoRoomImpl::UpdateDomainName(const std::string& main, const std::string& backup,
                                    bool useHttps) {
    Post([this, main, backup, useHttps] {
        TV_LOG(ESYSLOG_NOTICE,
               "[VumoRoomImpl::UpdateDomainName] mainDomain %s, backDomain %s, useHttps %d",
               main.c_str(), backup.c_str(), useHttps);
        m_setting.SetDomainName(main, backup, useHttps);
        PreResolveBaseUrls();
    });
}

void VumoRoomImpl::UpdateRootCert(const std::string& cert) {
    Post([this, cert] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoRoomImpl::UpdateRootCert]");
        m_setting.SetRootCert(cert);
    });
}

void VumoRoomImpl::PreResolveBaseUrls() const {
    for (const std::string& url : m_setting.GetBaseUrls())
        if (const std::string host = GetBaseUrl(url).str(); !host.empty())
            AV::GetVumoDNS().PreResolve(host);
}

std::string VumoRoomImpl::MakeRequestID() {
    return m_setting.GetUserID() + "-" + std::to_string(NextSeq());
}

}  // namespace VUMO::ROOM
