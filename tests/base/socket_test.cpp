/*
 * Checks the socket functions with real connections and datagrams on the loopback addresses, in
 * IPv4 and IPv6. The handles do not block, so the tests wait with poll, for five seconds at most,
 * before they go on.
 */
#include "base/socket.h"

#include <gtest/gtest.h>
#include <poll.h>

#include <cerrno>

#include "base/tcp_peer.h"

namespace {

bool Writable(int fd) {
    pollfd p{.fd = fd, .events = POLLOUT};
    // The comparison is exact because a refused connection also reports POLLERR or POLLHUP.
    return poll(&p, 1, 5000) == 1 && p.revents == POLLOUT;
}

}  // namespace

TEST(Socket, ConnectsToBothFamiliesOnOneHandle) {
    for (const auto& [family, ip] : {std::pair{AF_INET, "127.0.0.1"}, {AF_INET6, "::1"}}) {
        CTcpPeer peer(family);
        // Made for IPv4 in both rounds: for ::1 the connect has to change the family behind the
        // same handle.
        const int fd = vumosocket_create(true, false, AF_INET);
        ASSERT_TRUE(vumosocket_connect(fd, ip, peer.Port())) << ip;
        ASSERT_TRUE(Writable(fd)) << ip;
        peer.Accept();
        EXPECT_EQ(vumosocket_send(fd, "abc", 3), 3);
        EXPECT_EQ(peer.Receive(3), "abc");
        char byte;
        EXPECT_EQ(vumosocket_recv(fd, &byte, 1), -1) << "must not block";
        EXPECT_EQ(errno, EAGAIN);
        uint16_t port = 0;
        EXPECT_TRUE(vumosocket_get_peer_port(fd, &port));
        EXPECT_EQ(port, peer.Port());
        EXPECT_TRUE(vumosocket_close(fd));
    }
    const int fd = vumosocket_create(true, false, AF_INET);
    EXPECT_FALSE(vumosocket_connect(fd, "example.org", 80));
    vumosocket_close(fd);
}

TEST(Socket, ClosedPeerIsAnErrorNotASignal) {
    int fds[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, fds), 0);
    close(fds[1]);
    // By default a send to a closed peer raises SIGPIPE, which would end the test program.
    EXPECT_EQ(vumosocket_send(fds[0], "x", 1), -1);
    EXPECT_EQ(vumosocket_errno(), EPIPE);
    close(fds[0]);
    // A handle of -1 gives 0 here, not -1.
    EXPECT_EQ(vumosocket_send(-1, "x", 1), 0);
    EXPECT_EQ(vumosocket_get_recv_available(-1), 0);
}

TEST(Socket, BindsAnyAddressForANameAndGetsDatagrams) {
    const int receiver = vumosocket_create(false, false, AF_INET);
    // Port 0 lets the system choose, and the choice is read back below.
    ASSERT_TRUE(vumosocket_bind(receiver, "", 0));
    uint16_t port = 0;
    ASSERT_TRUE(vumosocket_get_local_port(receiver, &port));
    // From an IPv6 socket, as an IPv4-mapped address.
    const int sender = vumosocket_create(false, false, AF_INET6);
    EXPECT_EQ(vumosocket_sendto(sender, AF_INET6, "hello", 5, "127.0.0.1", port), 5);
    pollfd p{.fd = receiver, .events = POLLIN};
    ASSERT_EQ(poll(&p, 1, 5000), 1);
    char data[8];
    // 46 bytes hold the longest IPv6 text with its terminator.
    char source[46] = "";
    uint16_t from = 0;
    EXPECT_EQ(vumosocket_recvfrom(receiver, data, sizeof data, source, &from), 5);
    EXPECT_STREQ(source, "127.0.0.1");

    // The answer goes to the source just received; the sender was never bound by the test, so its
    // port is known only from there.
    EXPECT_EQ(vumosocket_sendto(receiver, AF_INET, "yes", 3, source, from), 3);
    p.fd = sender;
    ASSERT_EQ(poll(&p, 1, 5000), 1);
    EXPECT_EQ(vumosocket_recvfrom(sender, data, sizeof data, source, &from), 3);
    EXPECT_STREQ(source, "127.0.0.1") << "without the mapping's prefix";
    EXPECT_EQ(from, port);
    vumosocket_close(receiver);
    vumosocket_close(sender);
}
