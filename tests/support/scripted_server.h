// A TCP server that says what a test wants, for peers that no real server plays.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace test {

// One accepted connection.
class Peer {
public:
    explicit Peer(int fd) : m_fd(fd) {}

    // False: the client is gone.
    bool Send(std::span<const uint8_t> bytes) {
        while (!bytes.empty()) {
            const ssize_t n = send(m_fd, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (n <= 0) return false;
            bytes = bytes.subspan(n);
        }
        return true;
    }
    bool Send(std::string_view text) {
        return Send({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    }
    // What is there; empty when the client is gone.
    std::vector<uint8_t> Receive() {
        std::vector<uint8_t> out(65536);
        const ssize_t n = recv(m_fd, out.data(), out.size(), 0);
        out.resize(n > 0 ? n : 0);
        return out;
    }
    // Exactly so many bytes; fewer when the client is gone.
    std::vector<uint8_t> Receive(size_t count) {
        std::vector<uint8_t> out(count);
        const ssize_t n = recv(m_fd, out.data(), count, MSG_WAITALL);
        out.resize(n > 0 ? n : 0);
        return out;
    }
    std::string ReceiveUntil(std::string_view end) {
        std::string text;
        for (char c; !text.ends_with(end) && recv(m_fd, &c, 1, 0) == 1;) text += c;
        return text;
    }
    void WaitForClose() {
        while (!Receive().empty()) {
        }
    }

private:
    int m_fd;
};

// Runs the script for every connection, one after another, and closes it when the script returns.
class ScriptedServer {
public:
    using Script = std::function<void(Peer&)>;

    explicit ScriptedServer(Script script) : m_script(std::move(script)) {
        m_listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_in addr{};
        addr.sin_family = AF_INET;
        addr.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof addr;
        bind(m_listener, reinterpret_cast<sockaddr*>(&addr), sizeof addr);
        listen(m_listener, 64);
        getsockname(m_listener, reinterpret_cast<sockaddr*>(&addr), &length);
        m_port = ntohs(addr.sin_port);
        m_thread = std::thread([this] { Run(); });
    }
    ~ScriptedServer() {
        m_quit = true;
        shutdown(m_listener, SHUT_RDWR);
        shutdown(m_connection, SHUT_RDWR);
        m_thread.join();
        close(m_listener);
    }
    ScriptedServer(const ScriptedServer&) = delete;
    ScriptedServer& operator=(const ScriptedServer&) = delete;

    int Port() const { return m_port; }

private:
    void Run() {
        while (!m_quit) {
            const int fd = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC);
            if (fd < 0) return;
            m_connection = fd;
            Peer peer(fd);
            if (!m_quit) m_script(peer);
            // Closing with unread bytes would take back what the client has not read yet.
            shutdown(fd, SHUT_WR);
            peer.WaitForClose();
            m_connection = -1;
            close(fd);
        }
    }

    const Script m_script;
    int m_listener = -1;
    int m_port = 0;
    std::atomic<int> m_connection{-1};
    std::atomic<bool> m_quit{false};
    std::thread m_thread;
};

}  // namespace test
