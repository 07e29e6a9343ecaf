/*
 * Takes delegates from the layers above and registers them with the callback centre, and gives
 * access to the main task, the name look-ups and the log. The delegate setters share
 * SetDelegate(), which logs the call and leaves the rest to AV::Register() with the matching
 * CallbackCenter setter. The look-ups are called directly on the caller's thread.
 */
#include "av/live/delegates.h"

#include "av/live/callback_registration.h"
#include "tivora/av.h"

static constexpr char kTag[] = "PRIVATE";

namespace VUMO::PRIVATE {
namespace {

using AV::CallbackCenter;

// `setter` is a pointer to a CallbackCenter member, so one template serves delegates of different
// signatures.
template <typename Function, typename Setter>
void SetDelegate(const char* name, const Function& fn, Setter setter) {
    // The address of the caller's std::function, not of the code it wraps. Null stands for an
    // empty function, which clears the delegate.
    const void* const shown = fn ? static_cast<const void*>(&fn) : nullptr;
    TV_LOG(ESYSLOG_NOTICE, "%s %p", name, shown);
    AV::Register({kTag, name, shown, "std func"}, fn,
                 [setter](CallbackCenter& center, const Function& delegate, uint32_t seq) {
                     (center.*setter)(delegate, seq);
                 });
}

}  // namespace

CVUMOTaskIO* GetMainTask() {
    return AV::GetAVApiImpl()->GetMainTask();
}

void SetOnInitDoneDelegate(const std::function<void(int)>& fn) {
    SetDelegate("[PRIVATE::SetOnInitDoneDelegate]", fn, &CallbackCenter::SetInitDoneDelegate);
}

void SetOnDomainNameUpdatedDelegate(const std::function<void(std::string, std::string, bool)>& fn) {
    SetDelegate("[PRIVATE::SetOnDomainNameUpdatedDelegate]", fn,
                &CallbackCenter::SetDomainNameDelegate);
}

void SetOnCACertUpdatedDelegate(const std::function<void(std::string)>& fn) {
    SetDelegate("[PRIVATE::SetOnCACertUpdatedDelegate]", fn, &CallbackCenter::SetCACertDelegate);
}

void SetOnNetTypeChangedDelegate(const std::function<void(int)>& fn) {
    SetDelegate("[PRIVATE::SetOnNetTypeChangedDelegate]", fn, &CallbackCenter::SetNetTypeDelegate);
}

void PreResolve(const std::string& host) {
    TV_LOG(ESYSLOG_NOTICE, "[PRIVATE::PreResolve] %s", host.c_str());
    AV::GetVumoDNS().PreResolve(host);
}

std::vector<std::pair<std::string, int>> DNSResolve(const std::string& host, bool* fromCache) {
    TV_LOG(ESYSLOG_NOTICE, "[PRIVATE::DNSResolve] %s", host.c_str());
    std::vector<std::pair<std::string, int>> addresses;
    for (const ResolvedAddress& address : AV::GetVumoDNS().GetIpOfDomain(host, fromCache))
        addresses.emplace_back(address.text, int(address.family));
    return addresses;
}

}  // namespace VUMO::PRIVATE

void VumoExternalLogWithNotice(const char* text) {
    // As a finished text: of the application's own lines none is left out for being too many.
    const std::string line = std::string("[ExternalLog]: ") + (text ? text : "");
    // Passed as an argument, not as the format, so a percent sign in the text is printed as it
    // stands.
    TV_LOG(ESYSLOG_NOTICE, "%s", line.c_str());
}
