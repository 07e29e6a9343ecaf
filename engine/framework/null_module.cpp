/*
 * Hands out pins whose handlers return 0 at once, so a sender sees success and its frame stays
 * unchanged.
 */
#include "engine/framework/null_module.h"

namespace AVE {

ModulePin NullModule::GetInputPin(int /*index*/) {
    return {.data = [](MediaFrame&) { return 0; },
            .format = [](const MediaFormat&) { return 0; },
            .command = [](const ModuleCommand&) { return 0; }};
}

int NullModule::SetOutputPin(int /*index*/, const ModulePin& pin) {
    m_output = pin;
    return 0;
}

}  // namespace AVE
