/*
 * Routes events through a table indexed by event type. The constructor enters the two break
 * processors, and Dispatch calls a type's observers in the order they were added, on the caller's
 * thread. The table has no lock, so it must be complete before events arrive.
 */
#include "engine/framework/event_tracer.h"

#include "engine/framework/engine_context.h"

namespace AVE {

CEventTracer::CEventTracer() {
    using E = TraceEvent;
    // Stream and transport events are in both lists, so both processors get them, video first.
    for (auto type : {E::kStreamBegin, E::kStreamEnd, E::kTransportOn, E::kTransportOff,
                      E::kCameraOn, E::kCameraOff, E::kVideoBreakBegin, E::kVideoBreakEnd,
                      E::kVideoActivated, E::kVideoDeactivated})
        AddObserver(type, &m_video);
    for (auto type : {E::kStreamBegin, E::kStreamEnd, E::kTransportOn, E::kTransportOff,
                      E::kMicrophoneOn, E::kMicrophoneOff, E::kAudioBreakBegin, E::kAudioBreakEnd,
                      E::kAudioActivated, E::kAudioDeactivated, E::kFirstAudio})
        AddObserver(type, &m_audio);
}

void CEventTracer::Dispatch(const TraceEvent& event) {
    // The type indexes the array unchecked below.
    if (event.type < 0 || event.type >= TraceEvent::kTypeCount) return;
    for (ITraceProcessor* observer : m_observers[event.type]) observer->Process(event);
}

void CEventTracer::AddObserver(TraceEvent::Type type, ITraceProcessor* processor) {
    // at() throws on a type outside the table.
    m_observers.at(type).push_back(processor);
}

void CEventTracer::SetNotify(const BreakNotify& notify) {
    m_video.SetNotify(notify);
    m_audio.SetNotify(notify);
}

CEventTracer* FindEventTracer(const CEngineContext* context) {
    // The cast also gives null when no service is found or one of that name has another class.
    return context ? dynamic_cast<CEventTracer*>(context->FindService("EventTrace")) : nullptr;
}

}  // namespace AVE
