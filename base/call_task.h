#pragma once

#include <functional>

#include "base/ref_ptr.h"
#include "tivora/ref_count.h"

// A job in a task thread's queue: a call, and the holder that says whether it is still wanted.
// Without a holder the call is always made.
struct tagCallTask {
    // What Invoke() returns when the holder's object is gone.
    static constexpr unsigned kHolderGone = 9;

    tagCallTask() = default;
    tagCallTask(CRefCount* holder, std::function<unsigned()> call)
        : holder(holder), call(std::move(call)) {}

    // The call's result, or kHolderGone without calling.
    unsigned Invoke() const { return holder && !holder->IsValid() ? kHolderGone : call(); }

    CRefPtr<CRefCount> holder;
    std::function<unsigned()> call;
};
