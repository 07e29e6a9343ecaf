/*
 * A stage that can be joined at any input or output index, since it checks neither and reports
 * success.
 */
#pragma once

#include "engine/framework/module_base.h"

namespace AVE {

// Accepts and drops everything.
class NullModule : public CModuleBase {
public:
    NullModule() : CModuleBase("null") {}
    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;

private:
    ModulePin m_output;
};

}  // namespace AVE
