#pragma once

#include <cstdint>

// One socket's operations as plain functions. A handle is the descriptor, -1 is none. Ports are in
// host order, addresses are literals. The system's errors stay in errno.

// Non-blocking. family: 2 IPv4, 10 IPv6.
int vumosocket_create(bool is_stream, bool reuse, int family);
// A blocking IPv4 socket; a time-out of 0 means none.
int vumosocket_create_blocking(bool is_stream, int sendTimeoutMs, int recvTimeoutMs);
bool vumosocket_close(int fd);
bool vumosocket_isvalid(int fd);

// Text that is no address literal binds every IPv4 address.
bool vumosocket_bind(int fd, const char* address, uint16_t port);
// True when the connection stands or is on its way. An IPv6 literal, and IPv4 by way of NAT64 when
// there is no IPv4 network, need an IPv6 socket: it takes the place of the given one under the same
// descriptor, with its blocking mode; other options are to be set afterwards.
bool vumosocket_connect(int fd, const char* address, uint16_t port);
bool vumosocket_listen(int fd, int backlog);
int vumosocket_accept(int fd);

// Bytes moved, -1 on an error, 0 when an argument is missing. A closed peer is an error, never a
// signal.
int vumosocket_send(int fd, const void* data, int length);
int vumosocket_recv(int fd, void* buffer, int size);

// Datagrams. On an IPv6 socket an IPv4 destination is tried IPv4-mapped and by way of NAT64.
int vumosocket_sendto(int fd, int socketFamily, const void* data, int length, const char* ipv4,
                      uint16_t port);
int vumosocket_sendto6(int fd, const void* data, int length, const char* address, int addressFamily,
                       uint16_t port);
// The source text needs 46 bytes; it may be null.
int vumosocket_recvfrom(int fd, void* buffer, int size, char* source, uint16_t* port);

// Bytes waiting to be read.
int vumosocket_get_recv_available(int fd);
bool vumosocket_set_sendbuf(int fd, int size);
bool vumosocket_set_recvbuf(int fd, int size);
bool vumosocket_get_sendbuf(int fd, int* size);
bool vumosocket_get_recvbuf(int fd, int* size);
bool vumosocket_set_nodelay(int fd, bool on);
bool vumosocket_get_local_port(int fd, uint16_t* port);
bool vumosocket_get_peer_port(int fd, uint16_t* port);
int vumosocket_errno();
