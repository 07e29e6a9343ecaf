/*
 * Resolves host names, converts IPv4 and IPv6 addresses to and from text and picks an address of
 * this machine. Both functions that list a host's addresses check for a literal first and
 * otherwise ask the system through Resolve(), which blocks. Binary addresses go in and out in
 * network order. looked_up is set to true but never cleared, so the caller must initialise it.
 */
#include "base/net_address.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>

#include <algorithm>
#include <cctype>
#include <memory>
#include <string_view>

#include "base/log.h"

namespace {

struct FreeAddrInfo {
    void operator()(addrinfo* info) const { freeaddrinfo(info); }
};

// Null when the lookup fails; otherwise the pointer owns the whole chain. SOCK_STREAM keeps the
// resolver from listing an address once per socket type.
std::unique_ptr<addrinfo, FreeAddrInfo> Resolve(const char* host, int flags, int family) {
    const addrinfo hints{.ai_flags = flags, .ai_family = family, .ai_socktype = SOCK_STREAM};
    addrinfo* result = nullptr;
    if (getaddrinfo(host, nullptr, &hints, &result) != 0) return nullptr;
    return std::unique_ptr<addrinfo, FreeAddrInfo>(result);
}

// The caller has checked that the family is AF_INET, or has asked Resolve() for that family alone.
const in_addr& Ipv4Of(const sockaddr* address) {
    return reinterpret_cast<const sockaddr_in*>(address)->sin_addr;
}

std::string TextOf(const sockaddr* address) {
    if (address->sa_family == AF_INET) return vumonet_inet_ntop4(&Ipv4Of(address));
    if (address->sa_family != AF_INET6) return "";
    return vumonet_inet_ntop6(&reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr);
}

// size has to be the family's length, 4 or 16, because inet_pton() writes that many bytes whatever
// the array holds.
template <int family, size_t size>
std::optional<std::array<uint8_t, size>> ParseAddress(const char* text) {
    std::array<uint8_t, size> address;
    if (!text || inet_pton(family, text, address.data()) != 1) return std::nullopt;
    return address;
}

template <int family>
std::string FormatAddress(const void* address) {
    char text[INET6_ADDRSTRLEN];
    return address && inet_ntop(family, address, text, sizeof text) ? text : "";
}

}  // namespace

bool vumonet_getaddrinfo(const char* host, ResolvedAddressList& list, bool& looked_up) {
    list.count = 0;
    const bool ipv4 = vumonet_inet_pton4(host).has_value();
    if (ipv4 || vumonet_inet_pton6(host)) {
        list.entries[0] = {host, static_cast<unsigned>(ipv4 ? AF_INET : AF_INET6)};
        list.count = 1;
        return true;
    }
    looked_up = true;
    if (!host) return false;
    // AI_ADDRCONFIG leaves out families for which this machine has no address configured.
    const auto found = Resolve(host, AI_ADDRCONFIG, AF_UNSPEC);
    if (!found) return false;

    for (const addrinfo* i = found.get(); i && list.count < ResolvedAddressList::kMax;
         i = i->ai_next) {
        std::string text = TextOf(i->ai_addr);
        auto* const end = list.entries + list.count;
        // Compares only the entries filled in this call, since texts of an earlier one may lie
        // behind count.
        const bool known = std::any_of(std::begin(list.entries), end,
                                       [&](const ResolvedAddress& e) { return e.text == text; });
        if (text.empty() || known) continue;
        list.entries[list.count++] = {std::move(text), static_cast<unsigned>(i->ai_family)};
    }
    return true;
}

std::vector<uint32_t> vumonet_gethostbyname_list(const char* host, bool& looked_up) {
    looked_up = true;
    if (!host) return {};
    in_addr literal;
    if (inet_pton(AF_INET, host, &literal) == 1 && literal.s_addr != INADDR_ANY &&
        literal.s_addr != INADDR_BROADCAST) {
        return {literal.s_addr};
    }
    vumolog_print_inner(ESYSLOG_NOTICE, "vumonet", __LINE__,
                        "vumonet_gethostbyname: Begin gethostbyname %s", host);
    const auto found = Resolve(host, 0, AF_INET);
    vumolog_print_inner(ESYSLOG_NOTICE, "vumonet", __LINE__,
                        "vumonet_gethostbyname: End gethostbyname %s", host);
    std::vector<uint32_t> addresses;
    // A failed lookup leaves found null and the list empty. Unlike vumonet_getaddrinfo(), this
    // keeps repeated addresses.
    for (const addrinfo* i = found.get(); i && addresses.size() < ResolvedAddressList::kMax;
         i = i->ai_next) {
        addresses.push_back(Ipv4Of(i->ai_addr).s_addr);
    }
    return addresses;
}

uint32_t vumonet_gethostbyname(const char* host, bool& looked_up) {
    const auto addresses = vumonet_gethostbyname_list(host, looked_up);
    if (addresses.empty()) return 0;
    vumolog_print_inner(ESYSLOG_DEBUG, "vumonet", __LINE__, "vumonet_gethostbyname  %s",
                        vumonet_inet_ntop4(&addresses[0]).c_str());
    return addresses[0];
}

std::optional<std::array<uint8_t, 4>> vumonet_inet_pton4(const char* text) {
    return ParseAddress<AF_INET, 4>(text);
}

std::optional<std::array<uint8_t, 16>> vumonet_inet_pton6(const char* text) {
    return ParseAddress<AF_INET6, 16>(text);
}

std::string vumonet_inet_ntop4(const void* address) {
    return FormatAddress<AF_INET>(address);
}

std::string vumonet_inet_ntop6(const void* address) {
    return FormatAddress<AF_INET6>(address);
}

std::string vumonet_nat64_to_ipv4(const std::string& text) {
    // Both groups need all four digits: "c0a8:101" gives the empty text, while "c0a8:0101" is read
    // as 0xc0a80101.
    if (text.size() != 9 || text[4] != ':') return "";
    uint32_t value = 0;
    for (const char c : text) {
        if (c == ':') continue;
        const int digit = isxdigit(c) ? std::stoi(std::string(1, c), nullptr, 16) : 0;
        value = value << 4 | digit;
    }
    const uint32_t address = htonl(value);
    return vumonet_inet_ntop4(&address);
}

uint32_t vumonet_get_local_ip() {
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) return 0;
    const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> owner(list, freeifaddrs);

    uint32_t real = 0;  // of the last interface that looks like one to the outside
    uint32_t any = 0;   // of the first that is neither loopback nor link-local
    for (const ifaddrs* i = list; i; i = i->ifa_next) {
        if (!i->ifa_addr || i->ifa_addr->sa_family != AF_INET) continue;
        const uint32_t address = Ipv4Of(i->ifa_addr).s_addr;
        const uint32_t firstOctet = address & 0xff;
        // Doesn't ask whether the interface is up, so this fallback can come from one that the
        // tests below turn down.
        if (!any && address && address != htonl(INADDR_LOOPBACK) && firstOctet != 169) {
            any = address;
        }
        const std::string_view name = i->ifa_name;
        const auto named = [name](auto... prefix) { return (name.starts_with(prefix) || ...); };
        if (!(i->ifa_flags & IFF_UP) || i->ifa_flags & IFF_LOOPBACK || firstOctet == 0 ||
            named("lo", "vmnet", "vnic", "usb")) {
            continue;
        }
        // These prefixes win at once. Others, such as eth0, only set real, where a later one
        // replaces an earlier.
        if (named("en", "wlan")) return address;
        real = address;
    }
    return real ? real : any;
}
