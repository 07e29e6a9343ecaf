// Puts interfaces and delegates of the layers above into the callback centre, in the order of the
// calls: setting one waits its turn on "mt", clearing one works before the call returns. Setting
// one makes the AV object if need be.
#pragma once

#include <functional>

#include "av/live/av_api_impl.h"
#include "av/settings/task_runner.h"
#include "base/ids.h"
#include "base/log.h"
#include "tivora/av.h"

namespace VUMO::AV {

// How the log names a registration.
struct RegistrationLog {
    const char* tag;
    const char* name;
    const void* value;
    const char* kind;  // "func ptr" or "std func"

    void Tell(uint32_t seq, const char* step) const {
        vumolog_print(1, ESYSLOG_NOTICE, "CallbackCenter", __LINE__,
                      "[CallbackCenter::SetCallbackImpl] %s: %p, task seq: %u, %s", kind, value,
                      seq, step);
    }
};

// `store` takes the value and its stamp. False: there is no AV object.
template <typename Value, typename Store>
bool Register(const RegistrationLog& log, Value value, Store store) {
    if (value) CreateAVApiImpl();
    VumoAVApiImpl* impl = GetAVApiImpl();
    if (!impl) {
        vumolog_print(1, ESYSLOG_ERROR, log.tag, __LINE__, "%s NO IMPL", log.name);
        return false;
    }
    CallbackCenter* center = &impl->Callbacks();
    const uint32_t seq = NextGlobalSeq();
    log.Tell(seq, "enter");
    if (value && impl->GetMainTask()->IsRunning()) {
        log.Tell(seq, "add task to mt");
        RunOnMainTask([center, value, seq, store, log] {
            log.Tell(seq, "exec");
            store(*center, value, seq);
        });
    } else {
        store(*center, value, seq);
    }
    return true;
}

}  // namespace VUMO::AV
