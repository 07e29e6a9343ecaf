// The known addresses of one domain, and how often connections to them have failed. No thread of
// its own: the local DNS cache guards it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "av/net/http_client.h"

namespace VUMO::AV {

struct IpLine {
    uint32_t failCount = 0;  // 0: reachable
    uint16_t failPort = 443;
    int64_t firstFailTime = 0;  // seconds since 1970 of the first failure in a row
    std::string ip;
    unsigned family = 2;
};

// Sorted after every change: the least failed lines first.
class IpLines {
public:
    explicit IpLines(const char* name) : m_name(name) {}

    const char* Name() const { return m_name; }
    const std::vector<IpLine>& Lines() const { return m_lines; }
    size_t ReachableCount() const;
    size_t UnreachableCount() const { return m_lines.size() - ReachableCount(); }

    // Addresses that stay keep their failures.
    void Update(const HostAddresses& answer);
    // The change answers whether it changed anything. False: the address is unknown.
    bool Change(const std::string& ip, const std::function<bool(IpLine&)>& change);
    void Clear();
    void Dump() const;

private:
    void Sort();

    const char* m_name;
    std::vector<IpLine> m_lines;
};

struct DnsCacheItem {
    IpLines dns{"dns"};            // of the system's resolver
    IpLines backup{"backup"};      // of the service's configuration
    bool isLookupUseless = false;  // the last look-up found nothing, or not in time
    uint64_t lastAsked = 0;        // counts questions, not time

    // Resolver lines first. Failed ones only when no line of the domain is reachable.
    HostAddresses Answer() const;
    // Failed lines of lists that have hardly another one.
    std::vector<IpLine> LinesToDetect() const;
    void Dump(const std::string& header, const std::string& domain) const;
};

}  // namespace VUMO::AV
