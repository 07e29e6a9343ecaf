#pragma once

#include <memory>

#include "base/fd_event.h"
#include "base/task_base.h"

// A task thread that also watches descriptors (base/fd_event.h) and so carries sockets. It sleeps
// in poll: a descriptor that becomes ready is served at once, a posted job after the idle sleep.
class CVUMOTaskIO : public CVUMOTaskBase {
public:
    CVUMOTaskIO(const char* name, unsigned idleSleepMs, int priority);

    vumofe_table* GetFEvent() override { return m_table.get(); }

protected:
    ~CVUMOTaskIO() override;
    // Always true: an idle pass has slept in poll already, so that it costs one system call.
    bool RunOnce() override;

private:
    struct FreeTable {
        void operator()(vumofe_table* table) const { vumofe_free(table); }
    };
    std::unique_ptr<vumofe_table, FreeTable> m_table;
};
