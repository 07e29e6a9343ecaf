#pragma once

#include <memory>

#include "base/fd_event.h"
#include "base/task_base.h"

// A task thread that also watches descriptors (base/fd_event.h) and so carries sockets. It serves
// them between jobs.
class CVUMOTaskIO : public CVUMOTaskBase {
public:
    CVUMOTaskIO(const char* name, unsigned idleSleepMs, int priority);

    vumofe_table* GetFEvent() override { return m_table.get(); }

protected:
    ~CVUMOTaskIO() override;
    void Sleep(int wakeFd, int waitMs) override;

private:
    struct FreeTable {
        void operator()(vumofe_table* table) const { vumofe_free(table); }
    };
    std::unique_ptr<vumofe_table, FreeTable> m_table;
};
