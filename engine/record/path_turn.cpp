/*
 * Lines up the paths of the process. Each turn stores its path under a rising number, and Wait
 * blocks until no lower number holds the same path or its folder. Destructors wake the waiters,
 * who then check again.
 */
#include "engine/record/path_turn.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>

namespace AVE {
namespace {

struct Queue {
    std::mutex mutex;
    std::condition_variable changed;
    uint64_t newest = 0;
    std::map<uint64_t, std::string> paths;  // by the turns' numbers
};

// Never destroyed: the application may end the SDK while the process exits.
Queue& All() {
    static Queue& queue = *new Queue;
    return queue;
}

}  // namespace

CPathTurn::CPathTurn(const std::string& path) {
    std::lock_guard lock(All().mutex);
    m_number = ++All().newest;
    All().paths[m_number] = path;
}

CPathTurn::~CPathTurn() {
    std::lock_guard lock(All().mutex);
    All().paths.erase(m_number);
    // All turns share one condition, so waking a single waiter could hit one with another path.
    All().changed.notify_all();
}

void CPathTurn::Wait() const {
    std::unique_lock lock(All().mutex);
    const auto& paths = All().paths;
    // Stays valid during the wait: a std::map keeps its iterators while other entries come and go.
    const auto mine = paths.find(m_number);
    const std::string& path = mine->second;
    const std::string folder = path.substr(0, path.rfind('/') + 1);
    All().changed.wait(lock, [&] {
        return std::none_of(paths.begin(), mine, [&](const auto& other) {
            return other.second == path || other.second == folder;
        });
    });
}

}  // namespace AVE
