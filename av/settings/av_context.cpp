#include "av/settings/av_context.h"

#include <atomic>

#include "av/settings/av_callback_center.h"
#include "av/settings/av_setting.h"
#include "av/settings/av_signals.h"
#include "av/settings/comp_center.h"
#include "av/settings/dns_task_pool.h"
#include "av/settings/local_pattern.h"

namespace VUMO::AV {
namespace {

const AVContext kNoContext;
std::atomic<const AVContext*> g_context{&kNoContext};

const AVContext& Context() {
    return *g_context.load(std::memory_order_acquire);
}

// The stand-ins are leaked: a task thread may still use them while the process exits.
template <typename T>
T& OrStandIn(T* object) {
    if (object) return *object;
    static T& standIn = *new T;
    return standIn;
}

}  // namespace

void InstallAVContext(const AVContext* context) {
    g_context.store(context ? context : &kNoContext, std::memory_order_release);
}

CVUMOTaskIO* GetMainTask() {
    return Context().mainTask;
}
CVUMOTaskBase* GetLogTask() {
    return Context().logTask;
}
CRefCount* GetAVScope() {
    return Context().scope;
}

Setting& GetSetting() {
    return OrStandIn(Context().setting);
}
CallbackCenter& GetCallbackCenter() {
    return OrStandIn(Context().callbackCenter);
}
CVumoLocalPattern& GetLocalPattern() {
    return OrStandIn(Context().localPattern);
}
EngineSetting& GetEngineSetting() {
    return OrStandIn(Context().compCenter).GetEngineSetting();
}
DnsTaskPool& GetDnsTasks() {
    return OrStandIn(Context().dnsTasks);
}
AVSignals& GetAVSignals() {
    return OrStandIn(Context().signals);
}

}  // namespace VUMO::AV
