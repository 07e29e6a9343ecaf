#pragma once

#include <functional>

#include "base/fd_event.h"
#include "tivora/ref_count.h"

// A descriptor table of its own, for a thread that is no CVUMOTaskIO. The thread calls Dispatch().
// Each registration keeps a reference on its receiver until it leaves the table.
class CFEventPump {
public:
    using Delegate = std::function<void(vumofe_table* table, int fd, int events)>;

    CFEventPump();
    CFEventPump(const CFEventPump&) = delete;
    CFEventPump& operator=(const CFEventPump&) = delete;
    virtual ~CFEventPump();

    bool Add(int fd, int mask, int persist, Delegate delegate, CRefCount* receiver);
    bool AddOnce(int fd, int mask, Delegate delegate, CRefCount* receiver, unsigned timeoutMs);
    bool Set(int fd, int events);
    bool Unset(int fd, int events);
    int Dispatch(int maxWaitMs = 1);

private:
    vumofe_table* m_table;
};
