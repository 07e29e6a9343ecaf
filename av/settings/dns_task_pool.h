// Threads on which host names are resolved, since a look-up may block for seconds. The pool adds a
// thread, up to five, whenever every one it has ran into a time-out. Any thread.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>

#include "base/ref_ptr.h"
#include "base/task_io.h"

namespace VUMO::AV {

class DnsTaskPool {
public:
    DnsTaskPool() = default;
    ~DnsTaskPool() { Stop(); }
    DnsTaskPool(const DnsTaskPool&) = delete;
    DnsTaskPool& operator=(const DnsTaskPool&) = delete;

    // Ends the threads and waits for them. A later look-up would start new ones.
    void Stop();

    // The running thread with the fewest time-outs.
    CVUMOTaskIO* GetDNSTask();
    // Outcome of a look-up that somebody waited for.
    void IncDNSTaskTimeoutCount(CVUMOTaskIO* task);
    void ResetDNSTaskTimeoutCount(CVUMOTaskIO* task);

private:
    std::mutex m_mutex;
    struct Entry {
        CRefPtr<CVUMOTaskIO> task;
        uint32_t timeouts = 0;
    };
    std::map<CVUMOTaskIO*, Entry> m_tasks;
};

}  // namespace VUMO::AV
