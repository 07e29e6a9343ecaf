/*
 * Creates and destroys the engine behind its interface and answers questions that need no engine,
 * such as channel limits and what can be played or recorded where.
 */
#include "engine/control/engine.h"

#include "engine/control/engine_impl.h"
#include "engine/control/record_container.h"
#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"

namespace AVE {

CEngine* CreateEngine() {
    auto* engine = new CEngineImpl;
    Log("[INFO] engine -- CreateEngine (%s): [%p]\n", GetEngineVersion(),
        static_cast<void*>(engine));
    return engine;
}

void DestroyEngine(CEngine* engine) {
    Log("[INFO] engine -- DestroyEngine (%s): [%p]\n", GetEngineVersion(),
        static_cast<void*>(engine));
    // CEngine's destructor is protected; only this friend can delete through the interface.
    delete engine;
}

int GetMaxChannels() {
    return GetEngineConfig().Get(config::kMaxChannels);
}
int GetExternalChannelCount() {
    return 3;
}
bool CanPlay(const char* url) {
    return url && CNetSrcProxy::CanOpen(url);
}
bool CanGoToSink(int channel, const RecordSettings& settings) {
    // The mixed record, channel -1, passes this test; external channels, numbered from
    // GetMaxChannels() on, don't.
    return channel < GetMaxChannels() && settings.separateAudio == SeparateAudio::No &&
           ContainerOfPath(settings.path) != MuxType::Hls;
}
const char* GetEngineVersion() {
    return "0601-3090-g6b3b22a02";
}
const char* GetEngineBuildTime() {
    return "211222_155004";
}

}  // namespace AVE
