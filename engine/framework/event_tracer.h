#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engine/framework/break_trace_processor.h"
#include "engine/framework/ref_obj.h"

namespace AVE {

// The service "EventTrace": sources and jitter buffers tell it what happens to their channel's
// stream, and it passes each event to the observers of its type. Find it with
// FindEventTracer. Dispatch may come from any thread, also under the caller's locks: observers
// post, they never wait.
class CEventTracer : public IService {
public:
    CEventTracer();

    const char* GetName() const override { return "EventTrace"; }

    // An event of unknown type is ignored.
    void Dispatch(const TraceEvent& event);
    // Before the first Dispatch. The processor outlives the tracer.
    void AddObserver(TraceEvent::Type type, ITraceProcessor* processor);
    // Where the two break processors report. Before the first Dispatch.
    void SetNotify(const BreakNotify& notify);

private:
    std::array<std::vector<ITraceProcessor*>, TraceEvent::kTypeCount> m_observers;
    CVideoBreakTraceProcessor m_video;
    CAudioBreakTraceProcessor m_audio;
};

class CEngineContext;
// Null when the context is null or has no tracer.
CEventTracer* FindEventTracer(const CEngineContext* context);

}  // namespace AVE
