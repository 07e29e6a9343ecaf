#include "engine/framework/retired_threads.h"

#include <list>
#include <mutex>
#include <utility>

namespace AVE {
namespace {

using ThreadList = std::list<std::shared_ptr<CQueueThread>>;  // joined by their destructors

std::mutex g_mutex;

// Never destroyed: the application may end the SDK while the process exits.
ThreadList& All() {
    static ThreadList& list = *new ThreadList;
    return list;
}

}  // namespace

void RetireThread(std::shared_ptr<CQueueThread> thread) {
    ThreadList idle;  // goes behind the lock, and at once
    std::lock_guard lock(g_mutex);
    All().push_back(std::move(thread));
    for (auto it = All().begin(); it != All().end();) {
        const auto next = std::next(it);
        if ((*it)->IsIdle()) idle.splice(idle.end(), All(), it);
        it = next;
    }
}

void JoinRetiredThreads() {
    ThreadList list;
    std::lock_guard lock(g_mutex);
    list.swap(All());
}

}  // namespace AVE
