#pragma once

#include <cstdint>
#include <deque>
#include <span>
#include <vector>

#include "engine/framework/member_delegate.h"

namespace AVE {

// Keeps the datagrams that the system has no room for, and their order. They go out ahead of the
// next one; nothing else sends them. What comes while 256 wait is dropped. One thread.
class CSendQueue {
public:
    static constexpr size_t kMaxWaiting = 256;
    // Returns like send(), with errno.
    using Sender = MemberDelegate<int(std::span<const uint8_t> datagram)>;

    // What the sender said of this datagram, or of one ahead of it that still can't go out.
    int Send(std::span<const uint8_t> datagram, const Sender& send);
    void Clear() { m_waiting.clear(); }

private:
    void Keep(std::span<const uint8_t> datagram);

    std::deque<std::vector<uint8_t>> m_waiting;
};

}  // namespace AVE
