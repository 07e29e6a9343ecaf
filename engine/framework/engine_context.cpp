/*
 * Passes each tick on to the registered delegates and looks services up by name.
 */
#include "engine/framework/engine_context.h"

namespace AVE {

void CEngineContext::VideoTick(int64_t clock) {
    // From 100 ns units to seconds: 200000, one 20 ms tick, becomes 0.02.
    for (const auto& sink : m_videoSinks) sink(static_cast<double>(clock) / 10000000);
    if (m_videoMix) m_videoMix(clock);
}

void CEngineContext::AudioTick() {
    for (const auto& sink : m_sinks) sink();
    if (m_mix) m_mix();
}

void CEngineContext::AddService(Ref<IService> service) {
    if (m_services.size() < kMaxServices) m_services.push_back(std::move(service));
}

// The pointer is borrowed from m_services. Of two services with one name, the first added is
// found.
IService* CEngineContext::FindService(std::string_view name) const {
    for (const auto& service : m_services)
        if (name == service->GetName()) return service.get();
    return nullptr;
}

int CEngineContext::Stop() {
    m_sinks.clear();
    m_videoSinks.clear();
    m_mix = nullptr;
    m_videoMix = nullptr;
    return 0;
}

}  // namespace AVE
