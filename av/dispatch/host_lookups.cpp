#include "av/dispatch/host_lookups.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <utility>

#include "av/settings/av_context.h"
#include "av/settings/dns_task_pool.h"
#include "av/settings/task_runner.h"
#include "base/log.h"
#include "base/task_io.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "DNSCache";
constexpr std::chrono::milliseconds kMaxWait(2000);
constexpr std::chrono::milliseconds kMaxWaitForBegin(500);

HostAddresses ResolveBySystem(const std::string& domain) {
    ResolvedAddressList list;
    bool isLookedUp = false;
    if (!vumonet_getaddrinfo(domain.c_str(), list, isLookedUp)) return {};
    return {list.entries, list.entries + list.count};
}

}  // namespace

// One look-up of a name. Whoever claims it runs it: the "dns-" thread that it was posted to, or a
// waiter on such a thread, who must not wait for a job behind him in his own queue.
struct HostLookups::Lookup {
    std::atomic<bool> isClaimed{false};
    CVUMOTaskIO* task = nullptr;

    std::mutex mutex;
    std::condition_variable finished;
    bool isFinished = false;

    bool Wait(std::chrono::milliseconds timeout) {
        std::unique_lock lock(mutex);
        return finished.wait_for(lock, timeout, [this] { return isFinished; });
    }
    void Finish() {
        {
            std::lock_guard lock(mutex);
            isFinished = true;
        }
        finished.notify_all();
    }
};

HostLookups::HostLookups(OnAnswer onAnswer)
    : m_onAnswer(std::move(onAnswer)), m_resolver(ResolveBySystem) {}

void HostLookups::SetResolver(Resolver resolver) {
    std::lock_guard lock(m_mutex);
    m_resolver = std::move(resolver);
}

bool HostLookups::StartAndWait(const std::string& domain) {
    const std::shared_ptr<Lookup> lookup = Begin(domain);
    if (IsOnTask(lookup->task)) Run(domain, *lookup);
    CVUMOTaskIO* task = lookup->task;
    bool isFinished = lookup->Wait(kMaxWaitForBegin);
    if (!isFinished && !lookup->isClaimed) {
        // It waits behind another name that gets no answer.
        GetDnsTasks().IncDNSTaskTimeoutCount(task);
        task = GetDnsTasks().GetDNSTask();
        Post(domain, lookup, task);
    }
    isFinished = isFinished || lookup->Wait(kMaxWait - kMaxWaitForBegin);
    if (isFinished)
        GetDnsTasks().ResetDNSTaskTimeoutCount(task);
    else
        GetDnsTasks().IncDNSTaskTimeoutCount(task);
    return isFinished;
}

std::shared_ptr<HostLookups::Lookup> HostLookups::Begin(const std::string& domain) {
    auto lookup = std::make_shared<Lookup>();
    {
        std::lock_guard lock(m_mutex);
        auto& underWay = m_underWay[domain];
        if (underWay) return underWay;
        underWay = lookup;
        // Chosen under the lock: whoever finds the look-up in the table also reads its task.
        lookup->task = GetDnsTasks().GetDNSTask();
    }
    Post(domain, lookup, lookup->task);
    return lookup;
}

void HostLookups::Post(const std::string& domain, const std::shared_ptr<Lookup>& lookup,
                       CVUMOTaskIO* task) {
    PostToTask([this, domain, lookup] { Run(domain, *lookup); }, task);
}

void HostLookups::Run(const std::string& domain, Lookup& lookup) {
    if (lookup.isClaimed.exchange(true)) return;
    m_onAnswer(domain, Resolve(domain));
    {
        std::lock_guard lock(m_mutex);
        m_underWay.erase(domain);
    }
    lookup.Finish();
}

HostAddresses HostLookups::Resolve(const std::string& domain) {
    HostAddresses answer;
    // Names of a single label, as "localhost", are no public hosts.
    const size_t dot = domain.find('.', 1);
    if (dot != std::string::npos) {
        Resolver resolver;
        {
            std::lock_guard lock(m_mutex);
            resolver = m_resolver;
        }
        answer = resolver(domain);
    }
    TV_LOG(ESYSLOG_NOTICE, "[DoLocalDNSResolve] domain %s, iparray count %d", domain.c_str(),
           int(answer.size()));
    if (answer.empty())
        TV_LOG(ESYSLOG_ERROR, "[DoLocalDNSResolve], DNS FAILED TO LOOKUP: %s", domain.c_str());
    return answer;
}

}  // namespace VUMO::AV
