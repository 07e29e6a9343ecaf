#pragma once

#include <pthread.h>

// POSIX locks with null checks: given null, every function returns 22 (EINVAL) and stores it in
// errno; otherwise the POSIX result. Inside the library prefer std::mutex.

// Initialises a mutex that the caller owns; returns it, or null.
pthread_mutex_t* vumomutex_init(pthread_mutex_t* mutex);
int vumomutex_destroy(pthread_mutex_t* mutex);
int vumomutex_trylock(pthread_mutex_t* mutex);
int vumomutex_lock(pthread_mutex_t* mutex);
int vumomutex_unlock(pthread_mutex_t* mutex);

pthread_rwlock_t* vumorwlock_create();
int vumorwlock_destroy(pthread_rwlock_t* lock);
int vumorwlock_tryrdlock(pthread_rwlock_t* lock);
int vumorwlock_rdlock(pthread_rwlock_t* lock);
int vumorwlock_trywrlock(pthread_rwlock_t* lock);
int vumorwlock_wrlock(pthread_rwlock_t* lock);
int vumorwlock_unlock(pthread_rwlock_t* lock);
