#include "base/task_io.h"

CVUMOTaskIO::CVUMOTaskIO(const char* name, unsigned idleSleepMs, int priority)
    : CVUMOTaskBase(name, idleSleepMs, priority), m_table(vumofe_new()) {}

CVUMOTaskIO::~CVUMOTaskIO() = default;

bool CVUMOTaskIO::RunOnce() {
    const bool ran = CVUMOTaskBase::RunOnce();
    return vumofe_dispatch(m_table.get(), 0) > 0 || ran;
}

void CVUMOTaskIO::Idle() {
    vumofe_dispatch(m_table.get(), static_cast<int>(IdleSleepMs()));
}
