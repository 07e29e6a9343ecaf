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

// Stands in for a withdrawn context, so g_context is never null and readers needn't check it.
const AVContext kNoContext;
std::atomic<const AVContext*> g_context{&kNoContext};

}  // namespace

const AVContext& GetAVContext() {
    return *g_context.load(std::memory_order_acquire);
}

void InstallAVContext(const AVContext* context) {
    g_context.store(context ? context : &kNoContext, std::memory_order_release);
}

CVUMOTaskIO* GetMainTask() {
    return GetAVContext().mainTask;
}
CVUMOTaskBase* GetLogTask() {
    return GetAVContext().logTask;
}
CRefCount* GetAVScope() {
    return GetAVContext().scope;
}

Setting& GetSetting() {
    return OrStandIn(GetAVContext().setting);
}
CallbackCenter& GetCallbackCenter() {
    return OrStandIn(GetAVContext().callbackCenter);
}
CVumoLocalPattern& GetLocalPattern() {
    return OrStandIn(GetAVContext().localPattern);
}
EngineSetting& GetEngineSetting() {
    return OrStandIn(GetAVContext().compCenter).GetEngineSetting();
}
DnsTaskPool& GetDnsTasks() {
    return OrStandIn(GetAVContext().dnsTasks);
}
AVSignals& GetAVSignals() {
    return OrStandIn(GetAVContext().signals);
}

}  // namespace VUMO::AV
