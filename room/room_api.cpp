// The exported functions: they log their call and hand it to the room module.
#include "base/log.h"
#include "room/room_impl.h"
#include "tivora/room.h"

#define LOG_NOTICE(...) vumolog_print(1, ESYSLOG_NOTICE, "RAPI", __LINE__, __VA_ARGS__)

namespace VUMO::ROOM {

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
    LOG_NOTICE("%s, level: %d, folder: %s, max size: %llu", "SetLogLevel", level,
               folder ? folder : "", maxSize);
    return true;
}

bool InitSDK(unsigned appID, unsigned char* sign, int signLength) {
    LOG_NOTICE("InitSDK, appID: %u", appID);
    vumo::stream signature;
    if (sign && signLength > 0) signature.assign(sign, signLength);
    return g_module && g_module->InitSDK(appID, std::move(signature));
}

bool UninitSDK() {
    LOG_NOTICE("UninitSDK");
    if (g_module) g_module->UninitSDK();
    return true;
}

int SetToken(const char* token) {
    LOG_NOTICE("SetToken");
    if (g_module && token) g_module->SetToken(token);
    return 0;
}

void SetRoomScene(VumoRoomScene scene) {
    LOG_NOTICE("[SetRoomScene], screen: %d", scene);
    if (g_module) g_module->SetScene(scene);
}

void SetNetType(VUMONetType type) {
    LOG_NOTICE("[SetNetType] %d", type);
    if (g_module) g_module->SetNetType(type);
}

void SetUseTestEnv(bool test) {
    LOG_NOTICE("[SetUseTestEnv] %d", test);
    if (g_module) g_module->SetUseTestEnv(test);
}

void SetUseAlphaEnv(bool alpha) {
    LOG_NOTICE("[SetUseAlphaEnv] %d", alpha);
    if (g_module) g_module->SetUseAlphaEnv(alpha);
}

void UpdateDomainName(const char* mainDomain, const char* backupDomain, bool https) {
    if (!mainDomain) return;
    if (!backupDomain) backupDomain = "";
    LOG_NOTICE("[UpdateDomainName] mainDomain: %s, backupDomain: %s", mainDomain, backupDomain);
    if (g_module) g_module->UpdateDomainName(mainDomain, backupDomain, https);
}

void UpdateRootCert(const char* cert) {
    if (!cert) return;
    const std::string text = cert;
    LOG_NOTICE("[UpdateRootCert] cert length %zu", text.size());
    if (g_module) g_module->UpdateRootCert(text);
}

IVumoRoom* CreateInstance() {
    LOG_NOTICE("[CreateInstance]");
    return g_module ? g_module->CreateInstance() : nullptr;
}

void ReleaseInstance(IVumoRoom* room) {
    LOG_NOTICE("[ReleaseInstance]");
    if (g_module) g_module->ReleaseInstance(room);
}

}  // namespace VUMO::ROOM
