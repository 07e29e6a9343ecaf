#include "av/live/engine_owner.h"

#include "base/log.h"

namespace VUMO::AV {
namespace {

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
    if (!m_engine) m_engine = TheFactory() ? TheFactory()() : AVE::CreateEngine();
    return m_engine != nullptr;
}

void EngineOwner::Destroy() {
    std::unique_lock lock(m_mutex);
    AVE::DestroyEngine(std::exchange(m_engine, nullptr));
}

void EngineOwner::LogMissing(const char* caller) {
    vumolog_print(1, ESYSLOG_WARNING, "Impl", __LINE__, "[%s], NO VE", caller);
}

}  // namespace VUMO::AV
