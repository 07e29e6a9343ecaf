#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// Names, addresses and byte order. Families are the system's: 2 (AF_INET) and 10 (AF_INET6).

struct ResolvedAddress {
    std::string text;
    unsigned family = 0;
};

struct ResolvedAddressList {
    static constexpr int kMax = 10;
    int count = 0;
    ResolvedAddress entries[kMax];
};

// Resolves a host to its addresses, in the resolver's order and each once. Blocks while the system
// looks the name up, and then sets looked_up; an address literal is its own single result.
bool vumonet_getaddrinfo(const char* host, ResolvedAddressList& list, bool& looked_up);

// IPv4 only, in network order; 0 or an empty list when there is none.
uint32_t vumonet_gethostbyname(const char* host, bool& looked_up);
std::vector<uint32_t> vumonet_gethostbyname_list(const char* host, bool& looked_up);

// Addresses in network order; nothing when the text is no literal of the family.
std::optional<std::array<uint8_t, 4>> vumonet_inet_pton4(const char* text);
std::optional<std::array<uint8_t, 16>> vumonet_inet_pton6(const char* text);
std::string vumonet_inet_ntop4(const void* address);
std::string vumonet_inet_ntop6(const void* address);

// "c0a8:0101", the part behind "64:ff9b::", to "192.168.1.1"; "" for anything else.
std::string vumonet_nat64_to_ipv4(const std::string& text);

// An IPv4 address of this machine in network order, 0 when it has none but the loopback.
uint32_t vumonet_get_local_ip();

constexpr uint16_t vumonet_htons(uint16_t v) {
    return __builtin_bswap16(v);
}
constexpr uint16_t vumonet_ntohs(uint16_t v) {
    return __builtin_bswap16(v);
}
constexpr uint32_t vumonet_htonl(uint32_t v) {
    return __builtin_bswap32(v);
}
constexpr uint32_t vumonet_ntohl(uint32_t v) {
    return __builtin_bswap32(v);
}
constexpr uint64_t vumonet_hton64(uint64_t v) {
    return __builtin_bswap64(v);
}
constexpr uint64_t vumonet_ntoh64(uint64_t v) {
    return __builtin_bswap64(v);
}
