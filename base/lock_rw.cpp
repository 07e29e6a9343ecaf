#include "tivora/lock_rw.h"

#include "base/thread.h"

CVUMOLockRW::CVUMOLockRW() = default;
CVUMOLockRW::~CVUMOLockRW() = default;

void CVUMOLockRW::Lock() {
    const int self = vumothread_gettid();
    // Only this thread ever writes its own identifier here, so equality cannot be a race.
    if (m_owner != self) {
        m_mutex.lock();
        m_owner = self;
    }
    ++m_entries;
}

void CVUMOLockRW::Unlock() {
    if (m_owner != vumothread_gettid() || --m_entries != 0) return;
    m_owner = 0;
    m_mutex.unlock();
}
