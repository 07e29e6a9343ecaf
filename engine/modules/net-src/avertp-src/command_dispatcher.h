#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <span>

#include "engine/framework/log_limit.h"
#include "engine/framework/member_delegate.h"

namespace AVE {

// Acknowledges the server's commands and hands each to its handler, once however often it comes.
// Most of them cost more than a packet: answers, lines of log, notices, a decoder that begins anew.
// So those of one kind that come faster than any server needs are dropped, as if the network had
// lost them; what matters is sent again until it is acknowledged.
// Used by the connection's thread.
class CCSCmdDispatcher {
public:
    using Handler = MemberDelegate<void(std::span<const uint8_t> packet)>;

    explicit CCSCmdDispatcher(MemberDelegate<int(std::span<uint8_t>)> send)
        : m_send(std::move(send)) {}

    void Register(uint32_t command, Handler handler) {
        m_kinds[command].handler = std::move(handler);
    }
    void OnCommand(std::span<const uint8_t> packet);
    // The server counts anew.
    void Reset();

private:
    struct Kind {
        Handler handler;
        CRateLimit limit{40, 20000};  // a heartbeat is answered each second
    };

    const MemberDelegate<int(std::span<uint8_t>)> m_send;
    std::map<uint32_t, Kind> m_kinds;     // by command
    Kind m_others;                        // that nobody has registered
    std::deque<uint32_t> m_acknowledged;  // the last 32 numbers
    CLogLimit m_unknown;                  // commands
};

}  // namespace AVE
