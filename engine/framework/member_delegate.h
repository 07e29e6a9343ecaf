#pragma once

#include <functional>

namespace AVE {

// The callback form of the engine: pins, tick sinks, tasks and notification tables.
// Copied by value; empty until set, and never called while empty.
template <class Signature>
using MemberDelegate = std::function<Signature>;

// Bind(this, &CJitter::OnTick) gives a delegate that calls the member on the object.
// The object must outlive every call.
template <class Object, class Class, class Result, class... Args>
MemberDelegate<Result(Args...)> Bind(Object* object, Result (Class::*member)(Args...)) {
    return [object, member](Args... args) -> Result {
        return (object->*member)(std::forward<Args>(args)...);
    };
}

}  // namespace AVE
