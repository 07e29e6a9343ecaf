// Logouts that were asked for and not yet answered. A process that ends right after asking for one
// would otherwise leave its user in the room. Any thread.
#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>

namespace VUMO::ROOM {

class PendingLogouts {
public:
    // The logout is pending for as long as somebody holds the token.
    std::shared_ptr<void> Begin();
    // False: some are still pending after that time.
    bool Wait(std::chrono::milliseconds timeout);

private:
    std::mutex m_mutex;
    std::condition_variable m_ended;
    int m_count = 0;
};

// Of all rooms of the process.
PendingLogouts& GetPendingLogouts();

}  // namespace VUMO::ROOM
