#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <string>

// The other end of a connection: a plain blocking socket that listens on a free local port.
class CTcpPeer {
public:
    explicit CTcpPeer(int family = AF_INET) : m_listener(socket(family, SOCK_STREAM, 0)) {
        sockaddr_in6 any{};
        any.sin6_family = family;
        const socklen_t length = family == AF_INET ? sizeof(sockaddr_in) : sizeof any;
        bind(m_listener, reinterpret_cast<sockaddr*>(&any), length);
        listen(m_listener, 8);
        socklen_t size = sizeof any;
        getsockname(m_listener, reinterpret_cast<sockaddr*>(&any), &size);
        m_port = ntohs(any.sin6_port);  // at the same place in both families
    }
    ~CTcpPeer() {
        Close();
        close(m_listener);
    }

    uint16_t Port() const { return m_port; }
    int Accept() { return m_fd = accept(m_listener, nullptr, nullptr); }
    int Handle() const { return m_fd; }
    void Send(const std::string& data) { (void)!write(m_fd, data.data(), data.size()); }
    std::string Receive(size_t size) {
        std::string data(size, '\0');
        const ssize_t count = recv(m_fd, data.data(), size, MSG_WAITALL);
        data.resize(count > 0 ? count : 0);
        return data;
    }
    void Close() {
        if (m_fd != -1) close(m_fd);
        m_fd = -1;
    }

private:
    int m_listener;
    int m_fd = -1;
    uint16_t m_port = 0;
};
