/*
 * Creates and destroys the engine under the exclusive lock, so that Ask(), which holds the shared
 * one during its call, can't be working on an engine that goes away.
 */
#include "av/live/engine_owner.h"

#include "base/log.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Impl";

EngineOwner::Factory& TheFactory() {
    static EngineOwner::Factory factory;
    return factory;
}

}  // namespace

void EngineOwner::SetFactory(Factory factory) {
    TheFactory() = std::move(factory);
}

bool EngineOwner::Create() {
    std::unique_lock lock(m_mutex);
    // An existing engine is kept, so calling Create() again is harmless.
    if (!m_engine) m_engine = TheFactory() ? TheFactory()() : AVE::CreateEngine();
    return m_engine != nullptr;
}

void EngineOwner::Destroy() {
    std::unique_lock lock(m_mutex);
    // The member is cleared before the engine is destroyed, so Exists() is already false
    // meanwhile.
    AVE::DestroyEngine(std::exchange(m_engine, nullptr));
}

void EngineOwner::LogMissing(const char* caller) {
    TV_LOG(ESYSLOG_WARNING, "[%s], NO VE", caller);
}

}  // namespace VUMO::AV
