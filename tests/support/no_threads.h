// As long as this lives, no thread can be started in this process: the default stack doesn't fit
// into the address space.
#pragma once

#include <pthread.h>

class NoThreads {
public:
    NoThreads() {
        pthread_attr_t attributes;
        pthread_getattr_default_np(&attributes);
        pthread_attr_getstacksize(&attributes, &m_usual);
        pthread_attr_destroy(&attributes);
        SetStackSize(size_t{1} << 60);
    }
    ~NoThreads() { SetStackSize(m_usual); }
    NoThreads(const NoThreads&) = delete;
    NoThreads& operator=(const NoThreads&) = delete;

private:
    static void SetStackSize(size_t bytes) {
        pthread_attr_t attributes;
        pthread_attr_init(&attributes);
        pthread_attr_setstacksize(&attributes, bytes);
        pthread_setattr_default_np(&attributes);
        pthread_attr_destroy(&attributes);
    }

    size_t m_usual = 0;
};
