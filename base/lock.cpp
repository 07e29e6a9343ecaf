#include "base/lock.h"

#include <cerrno>

#include "base/log.h"

namespace {

int Refuse(const char* why) {
    vumolog_print_inner(ESYSLOG_ERROR, "lock", __LINE__, "%s", why);
    return errno = EINVAL;
}

template <class Lock>
int Call(int (*function)(Lock*), Lock* lock) {
    return lock ? function(lock) : Refuse("illegal argument!");
}

}  // namespace

pthread_mutex_t* vumomutex_init(pthread_mutex_t* mutex) {
    if (!mutex) {
        Refuse("illegal argument!");
        return nullptr;
    }
    if (pthread_mutex_init(mutex, nullptr) == 0) return mutex;
    Refuse("faile to init mutex object!");
    return nullptr;
}

int vumomutex_destroy(pthread_mutex_t* mutex) {
    return Call(pthread_mutex_destroy, mutex);
}
int vumomutex_trylock(pthread_mutex_t* mutex) {
    return Call(pthread_mutex_trylock, mutex);
}
int vumomutex_lock(pthread_mutex_t* mutex) {
    return Call(pthread_mutex_lock, mutex);
}
int vumomutex_unlock(pthread_mutex_t* mutex) {
    return Call(pthread_mutex_unlock, mutex);
}

pthread_rwlock_t* vumorwlock_create() {
    auto* lock = new pthread_rwlock_t;
    if (pthread_rwlock_init(lock, nullptr) == 0) return lock;
    delete lock;
    Refuse("faile to init rwlock object!");
    return nullptr;
}

int vumorwlock_destroy(pthread_rwlock_t* lock) {
    if (const int error = Call(pthread_rwlock_destroy, lock)) {
        if (lock) {
            vumolog_print_inner(ESYSLOG_ERROR, "lock", __LINE__, "faile to destroy rwlock object!");
        }
        return errno = error;
    }
    delete lock;
    return 0;
}

int vumorwlock_tryrdlock(pthread_rwlock_t* lock) {
    return Call(pthread_rwlock_tryrdlock, lock);
}
int vumorwlock_rdlock(pthread_rwlock_t* lock) {
    return Call(pthread_rwlock_rdlock, lock);
}
int vumorwlock_trywrlock(pthread_rwlock_t* lock) {
    return Call(pthread_rwlock_trywrlock, lock);
}
int vumorwlock_wrlock(pthread_rwlock_t* lock) {
    return Call(pthread_rwlock_wrlock, lock);
}
int vumorwlock_unlock(pthread_rwlock_t* lock) {
    return Call(pthread_rwlock_unlock, lock);
}
