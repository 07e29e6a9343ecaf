/*
 * Takes a command past the rate limit of its kind, then through the acknowledgement with its check
 * for repeats, and last to the handler registered for it. A command stopped by the limit gets no
 * acknowledgement, so a later repeat of it can still be handled.
 */
#include "engine/modules/net-src/avertp-src/command_dispatcher.h"

#include <algorithm>

#include "engine/framework/log.h"
#include "engine/modules/net-src/avertp-src/commands.h"

namespace AVE {

void CCSCmdDispatcher::OnCommand(std::span<const uint8_t> packet) {
    constexpr size_t kMaxAcknowledged = 32;
    const CommandHeader header = ReadCommandHeader(packet);
    const auto found = m_kinds.find(header.command);
    Kind& kind = found == m_kinds.end() ? m_others : found->second;
    if (!kind.limit.Allows()) return;
    if (static_cast<int>(header.type) & 1) {
        // A repeat is acknowledged again, since the first acknowledgement may have been lost, but
        // doesn't reach the handler a second time.
        const bool repeated = std::ranges::count(m_acknowledged, header.number) > 0;
        PacketBytes acknowledgement = AcknowledgementCommand(header.number);
        m_send(acknowledgement);
        if (repeated) return;
        if (m_acknowledged.size() == kMaxAcknowledged) m_acknowledged.pop_front();
        m_acknowledged.push_back(header.number);
    }
    if (kind.handler)
        kind.handler(packet);
    else if (m_unknown.Allows())
        Log("[WARNING] cs-cmd-disp: un-handled command [%u]\n", header.command);
}

void CCSCmdDispatcher::Reset() {
    m_acknowledged.clear();
    for (auto& [command, kind] : m_kinds) kind.limit.Reset();
    m_others.limit.Reset();
}

}  // namespace AVE
