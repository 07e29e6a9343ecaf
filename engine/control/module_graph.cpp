/*
 * Brings a set of modules to life in passes over the whole table, and takes it down in the same
 * way. Each pass ends before the next begins, so Init can count on every module being prepared,
 * joined and given its context. The context itself runs only from after the last Init until every
 * module has been told to stop.
 */
#include "engine/control/module_graph.h"

#include "engine/framework/log.h"

namespace AVE {

static bool Refuse(const CModuleBase& module) {
    LogError("[ERROR] engine -- module [%s] can't start\n", module.GetName());
    return false;
}

bool CModuleGraph::Start() {
    for (auto* module : m_modules) {
        module->Prepare();
        module->SetContext(&m_context);
    }
    // Some modules create their inputs in Prepare.
    for (const auto& join : m_joins) {
        if (join.output == 0 && join.input == 0)
            Log("[INFO] engine -- connect module [%s] => [%s]\n", join.from->GetName(),
                join.to->GetName());
        else
            Log("[INFO] engine -- connect module [%s:%d] => [%s:%d]\n", join.from->GetName(),
                join.output, join.to->GetName(), join.input);
        AVE::Join(*join.from, join.output, *join.to, join.input);
    }
    Log("[INFO] engine -- create done\n");

    for (auto* module : m_modules) {
        Log("[INFO] engine -- initializing module [%s]\n", module->GetName());
        // A refusal returns at once and leaves both tables filled, so Stop still reaches each
        // module, also those whose Init or Start never ran.
        if (module->Init() != 0) return Refuse(*module);
    }
    Log("[INFO] engine -- start context\n");
    m_context.Start();
    for (auto* module : m_modules) {
        Log("[INFO] engine -- starting module [%s]\n", module->GetName());
        if (module->Start() != 0) return Refuse(*module);
    }
    return true;
}

void CModuleGraph::Stop() {
    for (auto* module : m_modules) {
        Log("[INFO] engine -- stopping module [%s]\n", module->GetName());
        module->Stop();
    }
    Log("[INFO] engine -- stop context\n");
    m_context.Stop();
    for (auto* module : m_modules) {
        Log("[INFO] engine -- uninit module [%s]\n", module->GetName());
        module->Uninit();
    }
    // The next run has to add its modules and joins again.
    m_modules.clear();
    m_joins.clear();
}

}  // namespace AVE
