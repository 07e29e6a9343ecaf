#pragma once

#include <atomic>
#include <mutex>

#include "tivora/export.h"

// A lock that one thread holds at a time and may take again while it holds it.
// Every Lock() needs its Unlock(). An Unlock() by a thread that holds nothing changes nothing.
// std::lock_guard<CVUMOLockRW> works.
class TIVORA_API CVUMOLockRW {
public:
    CVUMOLockRW();
    CVUMOLockRW(const CVUMOLockRW&) = delete;
    CVUMOLockRW& operator=(const CVUMOLockRW&) = delete;
    ~CVUMOLockRW();

    void Lock();
    void Unlock();
    void lock() { Lock(); }
    void unlock() { Unlock(); }

private:
    std::mutex m_mutex;
    std::atomic<int> m_owner{0};  // kernel thread identifier, 0 = free
    int m_entries = 0;            // of the owner
};
