#include "base/task_io.h"

CVUMOTaskIO::CVUMOTaskIO(const char* name, unsigned idleSleepMs, int priority)
    : CVUMOTaskBase(name, idleSleepMs, priority), m_table(vumofe_new()) {}

CVUMOTaskIO::~CVUMOTaskIO() = default;

bool CVUMOTaskIO::RunOnce() {
    const bool ran = CVUMOTaskBase::RunOnce();
    vumofe_dispatch(m_table.get(), ran ? 0 : static_cast<int>(IdleSleepMs()));
    return true;
}
