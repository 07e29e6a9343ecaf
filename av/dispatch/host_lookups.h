// Look-ups of host names on the "dns-" threads, never more than one of a name at a time. Any
// thread.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "av/net/http_client.h"

class CVUMOTaskIO;

namespace VUMO::AV {

class HostLookups {
public:
    using Resolver = std::function<HostAddresses(const std::string& domain)>;
    // Hears of every look-up, on its thread and before those who wait for it. Empty: nobody knows
    // the name.
    using OnAnswer = std::function<void(const std::string& domain, const HostAddresses& answer)>;

    explicit HostLookups(OnAnswer onAnswer);

    // In place of the system's resolver.
    void SetResolver(Resolver resolver);

    // Looks the name up, unless that is under way.
    void Start(const std::string& domain) { Begin(domain); }
    // The same, and waits for the answer. False: none came within 2000 ms.
    bool StartAndWait(const std::string& domain);

private:
    struct Lookup;

    std::shared_ptr<Lookup> Begin(const std::string& domain);
    void Post(const std::string& domain, const std::shared_ptr<Lookup>& lookup, CVUMOTaskIO* task);
    void Run(const std::string& domain, Lookup& lookup);
    HostAddresses Resolve(const std::string& domain);

    const OnAnswer m_onAnswer;
    std::mutex m_mutex;  // everything below; not held while resolving or posting
    std::map<std::string, std::shared_ptr<Lookup>> m_underWay;
    Resolver m_resolver;
};

}  // namespace VUMO::AV
