#pragma once

#include <cstdint>
#include <list>
#include <span>

#include "engine/framework/cs_timers.h"
#include "engine/framework/log_limit.h"
#include "engine/framework/member_delegate.h"
#include "engine/modules/net-src/avertp-src/packet.h"

namespace AVE {

// Numbers the client's commands and repeats those that the server has to acknowledge until it does:
// after 100, 200, 500, 500, 1000, 2000 and 4000 ms. Used by the connection's thread.
class CCSCmdSender {
public:
    // The server's answer, 0 for success, or one of these.
    enum Failure : int { kTooLong = -1, kReset = -2, kNoAnswer = -4 };
    using Completion = MemberDelegate<void(int result)>;
    static constexpr size_t kMaxCommand = 1200;

    // "repeat" is off on connections that lose nothing.
    CCSCmdSender(MemberDelegate<int(std::span<uint8_t>)> send, CCSTimers& timers, bool repeat)
        : m_send(std::move(send)), m_timers(timers), m_repeat(repeat) {}

    // Returns what the channel's Send does. Only stream commands are completed, each once.
    int Send(PacketBytes command, Completion completion = {});
    void OnAcknowledgement(std::span<const uint8_t> packet);
    // Completes all that wait. Numbers go on.
    void Reset();

private:
    struct Pending {
        explicit Pending(CCSTimers& timers) : timer(timers) {}
        uint32_t number = 0;
        PacketBytes command;
        Completion completion;
        size_t tries = 0;
        CCSTimers::CTimer timer;
    };
    using List = std::list<Pending>;

    void Wait(List::iterator pending);
    void Complete(List::iterator pending, int result);

    const MemberDelegate<int(std::span<uint8_t>)> m_send;
    CCSTimers& m_timers;
    const bool m_repeat;
    uint32_t m_nextNumber = 0;
    List m_pending;
    CLogLimit m_unknown;  // acknowledgements
};

}  // namespace AVE
