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

// `store` takes the value and its stamp. False: there is no AV object. `name` is for the log.
template <typename Value, typename Store>
bool Register(const char* tag, const char* name, Value value, const void* shown, Store store) {
    vumolog_print(1, ESYSLOG_NOTICE, tag, __LINE__, "%s %p", name, shown);
    if (value) CreateAVApiImpl();
    VumoAVApiImpl* impl = GetAVApiImpl();
    if (!impl) {
        vumolog_print(1, ESYSLOG_ERROR, tag, __LINE__, "%s NO IMPL", name);
        return false;
    }
    CallbackCenter* center = &impl->Callbacks();
    const uint32_t seq = NextGlobalSeq();
    if (value && impl->GetMainTask()->IsRunning())
        RunOnMainTask([center, value, seq, store] { store(*center, value, seq); });
    else
        store(*center, value, seq);
    return true;
}

}  // namespace VUMO::AV
