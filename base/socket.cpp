#include "base/socket.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>

#include "base/net_address.h"

namespace {

constexpr char kMappedPrefix[] = "::ffff:";
constexpr char kNat64Prefix[] = "64:ff9b::";

struct Address {
    union {
        sockaddr any;
        sockaddr_in v4;
        sockaddr_in6 v6;
    };
    socklen_t length;
};

Address Ipv4Address(in_addr ip, uint16_t port) {
    Address address{};
    address.v4 = {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = ip};
    address.length = sizeof address.v4;
    return address;
}

// False when the text is no IPv6 literal.
bool Ipv6Address(const std::string& text, uint16_t port, Address& address) {
    address = {};
    address.v6.sin6_family = AF_INET6;
    address.v6.sin6_port = htons(port);
    address.length = sizeof address.v6;
    return inet_pton(AF_INET6, text.c_str(), &address.v6.sin6_addr) == 1;
}

bool SetOption(int fd, int level, int name, int value) {
    return setsockopt(fd, level, name, &value, sizeof value) == 0;
}

bool GetOption(int fd, int level, int name, int* value) {
    socklen_t length = sizeof *value;
    return getsockopt(fd, level, name, value, &length) == 0;
}

bool StartConnect(int fd, const Address& address) {
    return connect(fd, &address.any, address.length) == 0 || errno == EINPROGRESS;
}

// Connects over IPv6 with a new socket, which then takes the place of fd.
bool ReplaceAndConnect(int fd, const std::string& text, uint16_t port) {
    Address address;
    if (!Ipv6Address(text, port, address)) {
        errno = EINVAL;
        return false;
    }
    const bool nonBlocking = fcntl(fd, F_GETFL) & O_NONBLOCK;
    const int fresh =
        socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC | (nonBlocking ? SOCK_NONBLOCK : 0), 0);
    if (fresh == -1) return false;
    const bool started = StartConnect(fresh, address) && dup3(fresh, fd, O_CLOEXEC) != -1;
    const int error = errno;
    close(fresh);
    errno = error;
    return started;
}

int SendTo6(int fd, const void* data, int length, const std::string& text, uint16_t port) {
    Address address;
    if (!Ipv6Address(text, port, address)) {
        errno = EINVAL;
        return -1;
    }
    return sendto(fd, data, length, MSG_NOSIGNAL, &address.any, address.length);
}

// An IPv4 destination from an IPv6 socket: which of the two ways works depends on the network.
int SendToIpv4Over6(int fd, const void* data, int length, const char* ipv4, uint16_t port) {
    const int mapped = SendTo6(fd, data, length, std::string(kMappedPrefix) + ipv4, port);
    return std::max(mapped, SendTo6(fd, data, length, std::string(kNat64Prefix) + ipv4, port));
}

bool GetPort(int (*getName)(int, sockaddr*, socklen_t*), int fd, uint16_t* port) {
    Address address{};
    address.length = sizeof address.v6;
    if (getName(fd, &address.any, &address.length) != 0) return false;
    *port = ntohs(address.any.sa_family == AF_INET6 ? address.v6.sin6_port : address.v4.sin_port);
    return true;
}

}  // namespace

int vumosocket_create(bool is_stream, bool reuse, int family) {
    const int type = (is_stream ? SOCK_STREAM : SOCK_DGRAM) | SOCK_NONBLOCK | SOCK_CLOEXEC;
    const int fd = socket(family, type, is_stream ? IPPROTO_TCP : 0);
    if (fd == -1) return -1;
    if (reuse) {
        SetOption(fd, SOL_SOCKET, SO_REUSEADDR, 1);
        SetOption(fd, SOL_SOCKET, SO_REUSEPORT, 1);
    }
    if (!is_stream) SetOption(fd, SOL_SOCKET, SO_BROADCAST, 1);
    return fd;
}

int vumosocket_create_blocking(bool is_stream, int sendTimeoutMs, int recvTimeoutMs) {
    const int fd = socket(AF_INET, (is_stream ? SOCK_STREAM : SOCK_DGRAM) | SOCK_CLOEXEC, 0);
    if (fd == -1) return -1;
    SetOption(fd, SOL_SOCKET, SO_REUSEADDR, 1);
    if (!is_stream) SetOption(fd, SOL_SOCKET, SO_BROADCAST, 1);
    const auto limit = [fd](int name, int ms) {
        const timeval time{.tv_sec = ms / 1000, .tv_usec = ms % 1000 * 1000};
        setsockopt(fd, SOL_SOCKET, name, &time, sizeof time);
    };
    limit(SO_SNDTIMEO, sendTimeoutMs);
    limit(SO_RCVTIMEO, recvTimeoutMs);
    return fd;
}

bool vumosocket_close(int fd) {
    return vumosocket_isvalid(fd) && close(fd) == 0;
}

bool vumosocket_isvalid(int fd) {
    return fd != -1;
}

bool vumosocket_bind(int fd, const char* text, uint16_t port) {
    Address address;
    if (!Ipv6Address(text, port, address)) {
        in_addr ip{.s_addr = INADDR_ANY};
        inet_pton(AF_INET, text, &ip);
        address = Ipv4Address(ip, port);
    }
    return bind(fd, &address.any, address.length) == 0;
}

bool vumosocket_connect(int fd, const char* text, uint16_t port) {
    in_addr ip;
    if (inet_pton(AF_INET, text, &ip) != 1) return ReplaceAndConnect(fd, text, port);
    return StartConnect(fd, Ipv4Address(ip, port)) ||
           ReplaceAndConnect(fd, std::string(kNat64Prefix) + text, port);
}

bool vumosocket_listen(int fd, int backlog) {
    return listen(fd, backlog) == 0;
}

int vumosocket_accept(int fd) {
    return accept4(fd, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
}

int vumosocket_send(int fd, const void* data, int length) {
    if (!vumosocket_isvalid(fd) || !data || length <= 0) return 0;
    return send(fd, data, length, MSG_NOSIGNAL);
}

int vumosocket_recv(int fd, void* buffer, int size) {
    if (!vumosocket_isvalid(fd) || !buffer || size <= 0) return 0;
    return recv(fd, buffer, size, 0);
}

int vumosocket_sendto(int fd, int socketFamily, const void* data, int length, const char* ipv4,
                      uint16_t port) {
    if (!vumosocket_isvalid(fd) || !data || length <= 0 || !ipv4 || port == 0) return 0;
    if (socketFamily == AF_INET6) return SendToIpv4Over6(fd, data, length, ipv4, port);
    in_addr ip;
    if (socketFamily != AF_INET || inet_pton(AF_INET, ipv4, &ip) != 1) return -1;
    const Address address = Ipv4Address(ip, port);
    return sendto(fd, data, length, MSG_NOSIGNAL, &address.any, address.length);
}

int vumosocket_sendto6(int fd, const void* data, int length, const char* address, int addressFamily,
                       uint16_t port) {
    if (!vumosocket_isvalid(fd) || !data || length <= 0 || !address || port == 0) return 0;
    if (addressFamily == AF_INET) return SendToIpv4Over6(fd, data, length, address, port);
    return SendTo6(fd, data, length, address, port);
}

int vumosocket_recvfrom(int fd, void* buffer, int size, char* source, uint16_t* port) {
    if (!vumosocket_isvalid(fd) || !buffer || size <= 0) return 0;
    Address from{};
    from.length = sizeof from.v6;
    const int received = recvfrom(fd, buffer, size, 0, &from.any, &from.length);
    if (received <= 0) return received;

    const bool ipv6 = from.any.sa_family == AF_INET6;
    if (port) *port = ntohs(ipv6 ? from.v6.sin6_port : from.v4.sin_port);
    std::string text =
        ipv6 ? vumonet_inet_ntop6(&from.v6.sin6_addr) : vumonet_inet_ntop4(&from.v4.sin_addr);
    if (text.starts_with(kMappedPrefix)) {
        text.erase(0, strlen(kMappedPrefix));
    } else if (text.starts_with(kNat64Prefix)) {
        // The system shortens 0a00 to a00, so take the address from its bytes.
        text = vumonet_inet_ntop4(&from.v6.sin6_addr.s6_addr[12]);
    }
    if (source && !text.empty()) memcpy(source, text.c_str(), text.size() + 1);
    return received;
}

int vumosocket_get_recv_available(int fd) {
    int available = 0;
    if (!vumosocket_isvalid(fd) || ioctl(fd, FIONREAD, &available) != 0) return 0;
    return available;
}

bool vumosocket_set_sendbuf(int fd, int size) {
    return SetOption(fd, SOL_SOCKET, SO_SNDBUF, size);
}
bool vumosocket_set_recvbuf(int fd, int size) {
    return SetOption(fd, SOL_SOCKET, SO_RCVBUF, size);
}
bool vumosocket_get_sendbuf(int fd, int* size) {
    return GetOption(fd, SOL_SOCKET, SO_SNDBUF, size);
}
bool vumosocket_get_recvbuf(int fd, int* size) {
    return GetOption(fd, SOL_SOCKET, SO_RCVBUF, size);
}
bool vumosocket_set_nodelay(int fd, bool on) {
    return SetOption(fd, IPPROTO_TCP, TCP_NODELAY, on);
}
bool vumosocket_get_local_port(int fd, uint16_t* port) {
    return GetPort(getsockname, fd, port);
}
bool vumosocket_get_peer_port(int fd, uint16_t* port) {
    return GetPort(getpeername, fd, port);
}
int vumosocket_errno() {
    return errno;
}
