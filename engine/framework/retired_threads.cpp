#include "engine/framework/retired_threads.h"

#include <list>
#include <mutex>
#include <utility>

namespace AVE {
namespace {

using ThreadList = std::list<std::shared_ptr<CQueueThread>>;

std::mutex g_mutex;

// Never destroyed: the application may end the SDK while the process exits.
ThreadList& All() {
    static ThreadList& list = *new ThreadList;
    return list;
}

}  // namespace

void RetireThread(std::shared_ptr<CQueueThread> thread) {
    {
        std::lock_guard lock(g_mutex);
        All().push_back(std::move(thread));
    }
    JoinIdleThreads();
}

void JoinIdleThreads() {
    std::lock_guard lock(g_mutex);
    std::erase_if(All(), [](const auto& thread) {
        if (!thread->IsIdle()) return false;
        thread->Stop();
        return true;
    });
}

void JoinRetiredThreads() {
    static std::mutex turn;  // what another caller waits for has to end for this one too
    std::lock_guard wait(turn);
    ThreadList list;
    {
        std::lock_guard lock(g_mutex);
        list.swap(All());
    }
    for (const auto& thread : list) thread->Stop();
}

}  // namespace AVE
