#pragma once

#include <array>
#include <cstddef>

#include "engine/framework/module_base.h"

namespace AVE {

// Sends what it receives to each of its outputs, output 0 first, and reports success whatever
// they answer. An output left unconnected is skipped.
template <size_t N>
class CForkModule : public CModuleBase {
public:
    using CModuleBase::CModuleBase;

    ModulePin GetInputPin(int /*index*/) override {
        return {.data = [this](MediaFrame& frame) { return SendAll(frame); },
                .format = [this](const MediaFormat& format) { return SendAll(format); },
                .command = [this](const ModuleCommand& command) { return SendAll(command); }};
    }

    int SetOutputPin(int index, const ModulePin& pin) override {
        if (index < 0 || index >= static_cast<int>(N)) return -1;
        m_outputs[index] = pin;
        return 0;
    }

private:
    template <class T>
    int SendAll(T& what) {
        for (const auto& output : m_outputs) output.Send(what);
        return 0;
    }
    std::array<ModulePin, N> m_outputs;
};

}  // namespace AVE
