// The exported functions: they log their call and hand it to the room module.
#include "base/log.h"
#include "room/room_impl.h"
#include "tivora/room.h"

namespace VUMO::ROOM {

static constexpr char kTag[] = "RAPI";

// Not destroyed at exit: a process that ends without DestroyPlatform() keeps its threads till then.
static VumoRoomImpl* g_module = nullptr;

VumoRoomImpl* GetRoomImpl() {
    return g_module;
}

bool InitPlatform(void* task) {
    if (!g_module) g_module = new VumoRoomImpl(static_cast<CVUMOTaskIO*>(task));
    return true;
}

void DestroyPlatform() {
    if (auto* const module = std::exchange(g_module, nullptr))
        VumoRoomImpl::Destroy(std::unique_ptr<VumoRoomImpl>(module));
}

bool SetLogLevel(VumoLogLevel level, const char* folder, unsigned long long maxSize) {
    TV_LOG(ESYSLOG_NOTICE, "%s, level: %d, folder: %s, max size: %llu", "SetLogLevel", level,
           folder ? folder : "", maxSize);
    return true;
}

bool InitSDK(unsigned appID, unsigned char* sign, int signLength) {
    TV_LOG(ESYSLOG_NOTICE, "InitSDK, appID: %u", appID);
    vumo::stream signature;
    if (sign && signLength > 0) signature.assign(sign, signLength);
    return g_module && g_module->InitSDK(appID, std::move(signature));
}

bool UninitSDK() {
    TV_LOG(ESYSLOG_NOTICE, "UninitSDK");
    if (g_module) g_module->UninitSDK();
    return true;
}

int SetToken(const char* token) {
    TV_LOG(ESYSLOG_NOTICE, "SetToken");
    if (g_module && token) g_module->SetToken(token);
    return 0;
}

void SetRoomScene(VumoRoomScene scene) {
    TV_LOG(ESYSLOG_NOTICE, "[SetRoomScene], screen: %d", scene);
    if (g_module) g_module->SetScene(scene);
}

void SetNetType(VUMONetType type) {
    TV_LOG(ESYSLOG_NOTICE, "[SetNetType] %d", type);
    if (g_module) g_module->SetNetType(type);
}

void SetUseTestEnv(bool test) {
    TV_LOG(ESYSLOG_NOTICE, "[SetUseTestEnv] %d", test);
    if (g_module) g_module->SetUseTestEnv(test);
}

void SetUseAlphaEnv(bool alpha) {
    TV_LOG(ESYSLOG_NOTICE, "[SetUseAlphaEnv] %d", alpha);
    if (g_module) g_module->SetUseAlphaEnv(alpha);
}

void UpdateDomainName(const char* mainDomain, const char* backupDomain, bool https) {
    if (!mainDomain) return;
    if (!backupDomain) backupDomain = "";
    TV_LOG(ESYSLOG_NOTICE, "[UpdateDomainName] mainDomain: %s, backupDomain: %s", mainDomain,
           backupDomain);
    if (g_module) g_module->UpdateDomainName(mainDomain, backupDomain, https);
}

void UpdateRootCert(const char* cert) {
    if (!cert) return;
    const std::string text = cert;
    TV_LOG(ESYSLOG_NOTICE, "[UpdateRootCert] cert length %zu", text.size());
    if (g_module) g_module->UpdateRootCert(text);
}

IVumoRoom* CreateInstance() {
    TV_LOG(ESYSLOG_NOTICE, "[CreateInstance]");
    return g_module ? g_module->CreateInstance() : nullptr;
}

void ReleaseInstance(IVumoRoom* room) {
    TV_LOG(ESYSLOG_NOTICE, "[ReleaseInstance]");
    if (g_module) g_module->ReleaseInstance(room);
}

}  // namespace VUMO::ROOM
