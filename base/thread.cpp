#include "base/thread.h"

#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <memory>

#include "base/event.h"
#include "base/ref_count.h"
#include "base/ref_ptr.h"
#include "base/thread_slots.h"

// Held by the creator's handle and by the thread, whichever lives longer.
struct vumothread : CRefCountSafe {
    int (*body)(void*) = nullptr;
    void* argument = nullptr;
    pthread_t thread{};
    bool joined = false;
    std::atomic<bool> ended{false};
    CVUMOEvent exited;
};

namespace {

void* Entry(void* argument) {
    const auto self = CRefPtr<vumothread>::Adopt(static_cast<vumothread*>(argument));
    if (vumotls_set(kThreadRecordSlot, self.get()) == 0) self->body(self->argument);
    vumotls_set(kThreadRecordSlot, nullptr);
    self->ended = true;
    self->exited.Set();
    return nullptr;
}

int PriorityOf(int priority) {
    const int lowest = sched_get_priority_min(SCHED_OTHER);
    const int highest = sched_get_priority_max(SCHED_OTHER);
    if (priority == 0) return lowest;
    return priority == 1 ? (lowest + highest) / 2 : highest;
}

}  // namespace

vumothread* vumothread_create(int (*body)(void*), void* argument, int priority) {
    if (!body) {
        errno = EINVAL;
        return nullptr;
    }
    auto record = MakeRef<vumothread>();
    record->body = body;
    record->argument = argument;

    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    const sched_param param{.sched_priority = PriorityOf(priority)};
    pthread_attr_setschedparam(&attributes, &param);
    record->AddRef();  // the thread's
    const int error = pthread_create(&record->thread, &attributes, Entry, record.get());
    pthread_attr_destroy(&attributes);
    if (error) {
        record->Release();
        errno = error;
        return nullptr;
    }
    record->AddRef();  // the caller's
    return record.get();
}

int vumothread_terminate(vumothread* thread, int ms) {
    if (!thread) return errno = EINVAL;
    const auto record = CRefPtr<vumothread>::Adopt(thread);
    record->ended = true;
    if (record->joined) return 0;
    if (pthread_equal(record->thread, pthread_self())) {
        pthread_detach(record->thread);
        return 0;
    }
    if (record->exited.Wait(ms) == 0) {
        pthread_join(record->thread, nullptr);
        return 0;
    }
    if (ms == 0) pthread_kill(record->thread, SIGQUIT);
    pthread_detach(record->thread);
    return 0;
}

int vumothread_is_ended(vumothread* thread) {
    if (!thread) return errno = EINVAL;
    return thread->ended;
}

int vumothread_join(vumothread* thread) {
    if (!thread) return errno = EINVAL;
    if (thread->joined) return 0;
    const int error = pthread_join(thread->thread, nullptr);
    thread->joined = error == 0;
    return error;
}

int vumothread_exit_requested() {
    return vumothread_is_ended(static_cast<vumothread*>(vumotls_get(kThreadRecordSlot)));
}

int vumothread_gettid() {
    return gettid();
}

int vumothread_set_name(const char* name) {
    return vumotls_set(kThreadNameSlot, const_cast<char*>(name));
}

const char* vumothread_get_name() {
    return static_cast<const char*>(vumotls_get(kThreadNameSlot));
}
