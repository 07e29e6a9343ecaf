#pragma once

#include <vector>

#include "engine/framework/engine_context.h"
#include "engine/framework/module_base.h"

namespace AVE {

// The running modules of an engine and how they are joined, laid out as two tables: first all
// modules in the order in which they start and stop, then all joins.
// Modules belong to the caller and outlive the graph.
class CModuleGraph {
public:
    explicit CModuleGraph(CEngineContext& context) : m_context(context) {}

    void Add(CModuleBase& module) { m_modules.push_back(&module); }
    void Join(CModuleBase& from, int output, CModuleBase& to, int input) {
        m_joins.push_back({&from, output, &to, input});
    }

    // Prepares all modules, makes the joins, then initialises and starts. False: a module can't,
    // such as one that gets no thread. Stop() then ends the others.
    bool Start();
    // Returns when no module makes calls any more. The graph is empty afterwards.
    void Stop();

private:
    struct PinJoin {
        CModuleBase* from;
        int output;
        CModuleBase* to;
        int input;
    };

    CEngineContext& m_context;
    std::vector<CModuleBase*> m_modules;
    std::vector<PinJoin> m_joins;
};

}  // namespace AVE
