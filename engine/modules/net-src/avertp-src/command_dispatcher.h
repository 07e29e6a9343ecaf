#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <span>

#include "engine/framework/log_limit.h"
#include "engine/framework/member_delegate.h"

namespace AVE {

// Acknowledges the server's commands and hands each to its handler, once however often it comes.
// Used by the connection's thread.
class CCSCmdDispatcher {
public:
    using Handler = MemberDelegate<void(std::span<const uint8_t> packet)>;

    explicit CCSCmdDispatcher(MemberDelegate<int(std::span<uint8_t>)> send)
        : m_send(std::move(send)) {}

    void Register(uint32_t command, Handler handler) { m_handlers[command] = std::move(handler); }
    void OnCommand(std::span<const uint8_t> packet);
    // The server counts anew.
    void Reset() { m_acknowledged.clear(); }

private:
    const MemberDelegate<int(std::span<uint8_t>)> m_send;
    std::map<uint32_t, Handler> m_handlers;
    std::deque<uint32_t> m_acknowledged;  // the last 32 numbers
    CLogLimit m_unknown;                  // commands
};

}  // namespace AVE
