/*
 * Binds the input to the subclass's OnData and to OnCommand, and routes output 0 to the mixer and
 * output 1 to the encoder feed. Commands go to both, and m_hasMixer tells whether the mixer takes
 * part.
 */
#include "engine/modules/net-src/external-src/transfer.h"

namespace AVE {

ModulePin CTransfer::GetInputPin(int /*index*/) {
    return {.data = Bind(this, &CTransfer::OnData), .command = Bind(this, &CTransfer::OnCommand)};
}

int CTransfer::SetOutputPin(int index, const ModulePin& pin) {
    if (index != 0 && index != 1) return -1;
    if (index == 1) {
        m_encoder.SetOutput(pin);
        return 0;
    }
    m_mixer.Set(pin);
    m_hasMixer = true;
    return 0;
}

int CTransfer::Stop() {
    EnableEncoder(false);
    m_hasMixer = false;
    return 0;
}

// The clock ticks until every module has stopped.
int CTransfer::Uninit() {
    m_mixer = {};
    Clear();
    return 0;
}

int CTransfer::OnCommand(const ModuleCommand& command) {
    {
        // Lets a send to the mixer finish first. Clearing under the same lock means that no
        // waiting frame can follow the end of stream.
        std::lock_guard lock(m_mixerMutex);
        if (command.code == ModuleCommand::kEndOfStream) Clear();
        if (m_hasMixer) m_mixer.Send(command);
    }
    m_encoder.Push(command);
    return 0;
}

}  // namespace AVE
