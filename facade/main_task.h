// The ways of the top-level interface to the main task thread "mt", where its state lives.
// Any thread may call.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <tuple>

#include "base/callback_slot.h"
#include "facade/kept.h"

class CVUMOTaskBase;

namespace VUMO::TIVORA {

class MainTask {
public:
    using Job = std::function<void()>;

    explicit MainTask(CVUMOTaskBase* task) : m_task(task) {}

    CVUMOTaskBase* GetTask() const { return m_task; }
    void Start();  // if need be
    bool IsCurrent() const;

    // At once on "mt", unless a job of PostAhead() is still to come; else posted.
    void Run(Job job);
    // False, and nothing ran, when the caller's thread may not wait. On "mt" always at once.
    bool RunAndWait(Job job);
    // Never inside the call.
    void Post(Job job);
    // The same for a job that later ones of Run() must not overtake, also when called on "mt".
    void PostAhead(Job job);
    // For reports of the layers below: calls the part's method, or that of the application's
    // callback, on "mt" with copies of the arguments; see facade/kept.h. Dropped when the SDK has
    // ended by then.
    template <class Part, class... Parameters, class... Arguments>
    void PostCall(Part& part, void (Part::*method)(Parameters...), const Arguments&... arguments) {
        PostReport([&part, method, kept = std::make_tuple(Keep(arguments)...)] {
            CallWith([&](const auto&... each) { (part.*method)(each...); }, kept);
        });
    }
    template <class Interface, class... Parameters, class... Arguments>
    void PostCall(BASE::CallbackSlot<Interface>& slot, void (Interface::*method)(Parameters...),
                  const Arguments&... arguments) {
        PostReport([&slot, method, kept = std::make_tuple(Keep(arguments)...)] {
            slot.Run([&](Interface& callback) {
                CallWith([&](const auto&... each) { (callback.*method)(each...); }, kept);
            });
        });
    }
    void PostReport(Job job);
    void EndReports() { ++m_session; }

    // One sequence for everything that the application gets a number for; from 1.
    uint32_t NextSeq() { return m_nextSeq++; }

private:
    CVUMOTaskBase* const m_task;
    std::atomic<int> m_aheadCount{0};
    std::atomic<uint32_t> m_nextSeq{1};
    std::atomic<uint32_t> m_session{0};
};

}  // namespace VUMO::TIVORA
