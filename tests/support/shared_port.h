// One port that speaks HTTP and HTTPS, as the two ports of a real host do: connections go to one
// server or the other by their first byte. Takes HTTPS away when a test says so.
#pragma once

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

namespace test {

class SharedPort {
public:
    SharedPort(int httpPort, int httpsPort) : m_httpPort(httpPort), m_httpsPort(httpsPort) {
        sockaddr_in address = Loopback(0);
        socklen_t length = sizeof address;
        bind(m_listener, reinterpret_cast<sockaddr*>(&address), length);
        listen(m_listener, 64);
        getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &length);
        m_port = ntohs(address.sin_port);
        m_thread = std::thread([this] { Accept(); });
    }
    ~SharedPort() {
        m_quit = true;
        shutdown(m_listener, SHUT_RDWR);
        m_thread.join();
        for (std::thread& connection : m_connections) connection.join();
        close(m_listener);
    }
    SharedPort(const SharedPort&) = delete;
    SharedPort& operator=(const SharedPort&) = delete;

    int Port() const { return m_port; }

    // For HTTPS connections that come from now on.
    std::atomic<int> refused{0};  // so many
    std::atomic<int> delayMs{0};

private:
    static sockaddr_in Loopback(int port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(uint16_t(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return address;
    }

    void Accept() {
        for (int fd; (fd = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;)
            m_connections.emplace_back([this, fd] {
                Serve(fd);
                close(fd);
            });
    }

    void Serve(int client) {
        unsigned char first = 0;
        if (!WaitFor(client) || recv(client, &first, 1, MSG_PEEK) != 1) return;
        const bool isTls = first == 0x16;
        if (isTls && refused-- > 0) return;
        for (int ms = 0; isTls && ms < delayMs && !m_quit; ms += 10)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        const int server = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const sockaddr_in address = Loopback(isTls ? m_httpsPort : m_httpPort);
        if (connect(server, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0)
            while (WaitFor(client, server) && Pass(client, server) && Pass(server, client)) {
            }
        close(server);
    }

    bool WaitFor(int a, int b = -1) {
        pollfd fds[] = {{a, POLLIN, 0}, {b, POLLIN, 0}};
        while (!m_quit)
            if (poll(fds, 2, 50) > 0) return true;
        return false;
    }

    // False: one of them has ended.
    static bool Pass(int from, int to) {
        char bytes[16384];
        const ssize_t count = recv(from, bytes, sizeof bytes, MSG_DONTWAIT);
        return count < 0 || (count > 0 && send(to, bytes, size_t(count), MSG_NOSIGNAL) == count);
    }

    const int m_httpPort, m_httpsPort;
    const int m_listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int m_port = 0;
    std::atomic<bool> m_quit{false};
    std::vector<std::thread> m_connections;  // only on m_thread until that has ended
    std::thread m_thread;
};

}  // namespace test
