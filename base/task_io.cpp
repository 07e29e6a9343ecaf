#include "base/task_io.h"

CVUMOTaskIO::CVUMOTaskIO(const char* name, unsigned idleSleepMs, int priority)
    : CVUMOTaskBase(name, idleSleepMs, priority), m_table(vumofe_new()) {}

CVUMOTaskIO::~CVUMOTaskIO() = default;

void CVUMOTaskIO::Sleep(int wakeFd, int waitMs) {
    vumofe_dispatch(m_table.get(), waitMs, wakeFd);
}
