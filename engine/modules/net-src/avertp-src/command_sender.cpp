/*
 * Stamps outgoing commands with a running number and keeps the stream ones in a list until an
 * acknowledgement, the last time-out or a reset ends them. Each entry has its own timer, whose
 * callback holds the entry's list iterator; Complete is the one way out of the list.
 */
#include "engine/modules/net-src/avertp-src/command_sender.h"

#include <algorithm>
#include <iterator>

#include "engine/framework/log.h"
#include "engine/modules/net-src/avertp-src/commands.h"

namespace AVE {
namespace {

// After the last one the command has failed.
constexpr uint32_t kDelaysMs[] = {100, 200, 500, 500, 1000, 2000, 4000, 8000};

}  // namespace

int CCSCmdSender::Send(PacketBytes command, Completion completion) {
    if (command.size() > kMaxCommand) {
        Log("[ERROR] cs_cmd_send: command too long [%zu]\n", command.size());
        if (completion) completion(kTooLong);
        return kTooLong;
    }
    const uint32_t number = m_nextNumber++;
    WriteCommandNumber(command, number);
    const int sent = m_send(command);
    // A stream command waits even if this first send failed, since the timer may send it again.
    if (ReadCommandHeader(command).type != CommandType::kStream) return sent;
    Pending& pending = m_pending.emplace_back(m_timers);
    pending.number = number;
    pending.command = std::move(command);
    pending.completion = std::move(completion);
    Wait(std::prev(m_pending.end()));
    return sent;
}

void CCSCmdSender::Wait(List::iterator pending) {
    pending->timer.Start(kDelaysMs[pending->tries], [this, pending](int result) {
        if (result != CCSTimers::kDue) return;
        // With no answer, sends fall at 0, 100, 300, 800, 1300, 2300, 4300 and 8300 ms, and
        // kNoAnswer comes at 16300 ms. Without m_repeat the times are the same, but nothing is
        // sent again.
        if (++pending->tries == std::size(kDelaysMs)) return Complete(pending, kNoAnswer);
        if (m_repeat) m_send(pending->command);
        Wait(pending);
    });
}

void CCSCmdSender::Complete(List::iterator pending, int result) {
    List done;
    // Taken off the list before the completion runs, which may then send or reset without meeting
    // this entry. Splicing keeps the iterator valid.
    done.splice(done.end(), m_pending, pending);
    done.front().timer.Stop();
    if (done.front().completion) done.front().completion(result);
}

void CCSCmdSender::OnAcknowledgement(std::span<const uint8_t> packet) {
    const uint32_t number = ReadCommandHeader(packet).number;
    const auto pending = std::ranges::find(m_pending, number, &Pending::number);
    if (pending == m_pending.end()) {
        if (m_unknown.Allows()) Log("[WARNING] cs_cmd_send: no cmd found for ack [%u]\n", number);
        return;
    }
    Complete(pending, static_cast<int>(CommandBody(packet).U32()));
}

void CCSCmdSender::Reset() {
    while (!m_pending.empty()) Complete(m_pending.begin(), kReset);
}

}  // namespace AVE
