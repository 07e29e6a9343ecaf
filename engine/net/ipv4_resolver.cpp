/*
 * Resolves a host name to IPv4 addresses in a way that the caller can break off, which getaddrinfo
 * itself doesn't allow. A numeric address is answered at once. Any other name is looked up on a
 * detached thread, while the caller polls for the result, a wake-up or the time limit. Both hold
 * the Lookup by shared_ptr, so a caller may leave early and the thread can still write its result;
 * whoever lets go last frees it.
 */
#include "engine/net/ipv4_resolver.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <poll.h>

#include <memory>
#include <mutex>

#include "engine/framework/log.h"
#include "engine/framework/named_thread.h"

namespace AVE {
namespace {

constexpr size_t kMaxAddresses = 9;
// Look-ups left behind at a dead name server. Beyond them, new ones fail at once.
constexpr int kMaxLookups = 64;
constexpr int kMaxWaitMs = 60000;

std::atomic<int> g_lookups{0};

struct Lookup {
    CWakeEvent done;
    std::mutex mutex;
    HostAddresses addresses;
};

bool StartLookup(const std::shared_ptr<Lookup>& lookup, const std::string& host,
                 std::function<HostAddresses(const std::string&)> lookUp) {
    // Counts first and tests afterwards, so that two callers at once can't both take the last
    // place. Whoever is refused gives the count back.
    if (++g_lookups > kMaxLookups) {
        --g_lookups;
        Log("[ERROR] Socket TranslateIp46: %d look-ups are waiting already.\n", kMaxLookups);
        return false;
    }
    std::thread thread = StartNamedThread("dns-lookup", [lookup, host, lookUp = std::move(lookUp)] {
        HostAddresses found = lookUp(host);
        {
            std::lock_guard lock(lookup->mutex);
            // Stored before the signal, so that a caller woken by it finds the addresses.
            lookup->addresses = std::move(found);
        }
        lookup->done.Signal();
        --g_lookups;
    });
    // No thread began, so the count that it would have given back at its end is given back here.
    if (!thread.joinable()) {
        --g_lookups;
        return false;
    }
    // A std::thread that is still joinable when destroyed ends the program, and joining would wait
    // for the look-up.
    thread.detach();
    return true;
}

}  // namespace

HostAddresses LookUpHost(const std::string& host) {
    const addrinfo hints{.ai_family = AF_INET, .ai_socktype = SOCK_STREAM};
    addrinfo* results = nullptr;
    const int error = getaddrinfo(host.c_str(), nullptr, &hints, &results);
    if (error != 0) {
        Log("[ERROR] Socket TranslateIp46 getaddrinfo error %d [%s].\n", error,
            gai_strerror(error));
        return {};
    }
    HostAddresses addresses;
    for (const addrinfo* r = results; r && addresses.size() < kMaxAddresses; r = r->ai_next) {
        char text[INET_ADDRSTRLEN] = {};
        const auto* address = reinterpret_cast<const sockaddr_in*>(r->ai_addr);
        inet_ntop(AF_INET, &address->sin_addr, text, sizeof text);
        // Drops a repeat only directly after its equal: A, A, B becomes A, B, while A, B, A stays.
        if (!addresses.empty() && addresses.back() == text) continue;
        addresses.emplace_back(text);
    }
    freeaddrinfo(results);
    return addresses;
}

HostAddresses ResolveIpv4(const std::string& host, CWakeEvent& wake,
                          const std::atomic<bool>& cancelled,
                          std::function<HostAddresses(const std::string&)> lookUp) {
    HostAddresses addresses;
    in_addr numeric;
    if (inet_pton(AF_INET, host.c_str(), &numeric) == 1) {
        addresses.push_back(host);
    } else if (host.empty()) {
        Log("[ERROR] Socket TranslateIp46: ip is NULL.\n");
        return {};
    } else {
        auto lookup = std::make_shared<Lookup>();
        if (!StartLookup(lookup, host, std::move(lookUp))) return {};
        pollfd fds[] = {{.fd = wake.GetReadFd(), .events = POLLIN},
                        {.fd = lookup->done.GetReadFd(), .events = POLLIN}};
        while (!cancelled) {
            const int ready = poll(fds, 2, kMaxWaitMs);
            // A wake-up alone leads back to the test of the cancel flag, drained first so that
            // poll doesn't return for it again. A timeout goes on with what the look-up has so
            // far, usually nothing, which ends in the error below.
            if (ready == 0 || fds[1].revents) break;
            wake.Drain();
        }
        // Cancelling wins even when the result has arrived.
        if (cancelled) return {};
        // Needed after a timeout, when the thread may be storing its result at this moment.
        std::lock_guard lock(lookup->mutex);
        addresses = lookup->addresses;
    }
    for (const auto& address : addresses)
        Log("[INFO] Socket TranslateIp46: IpV4 [%s] --- [%s].\n", host.c_str(), address.c_str());
    if (addresses.empty()) Log("[ERROR] Socket TranslateIp46: No ip available.\n");
    return addresses;
}

}  // namespace AVE
