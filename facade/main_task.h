// The ways of the top-level interface to the main task thread "mt", where its state lives.
// Any thread may call.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <tuple>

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
    // Calls the method on "mt" with copies of the arguments; see facade/kept.h.
    template <class Part, class... Parameters, class... Arguments>
    void PostCall(Part& part, void (Part::*method)(Parameters...), const Arguments&... arguments) {
        Post([&part, method, kept = std::make_tuple(Keep(arguments)...)] {
            std::apply([&](const auto&... each) { (part.*method)(Given(each)...); }, kept);
        });
    }

    // One sequence for everything that the application gets a number for; from 1.
    uint32_t NextSeq() { return m_nextSeq++; }

private:
    CVUMOTaskBase* const m_task;
    std::atomic<int> m_aheadCount{0};
    std::atomic<uint32_t> m_nextSeq{1};
};

}  // namespace VUMO::TIVORA
