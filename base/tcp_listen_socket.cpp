#include "base/tcp_listen_socket.h"

#include <sys/socket.h>

#include "base/fe_socket.h"
#include "base/socket.h"

namespace {

class CVUMOTCPListenSocket : public CVUMOITCPListenSocket, private CVUMOFESocketSink {
public:
    CVUMOTCPListenSocket() { m_socket.SetSink(this); }

    void SetSink(CVUMOITCPListenSocketSink* sink) override { m_sink = sink; }
    bool Listen(const char* ip, unsigned short port, unsigned acceptTimeoutMs,
                int backlog) override;
    bool GetLocalPort(unsigned short* port) override {
        return vumosocket_get_local_port(m_socket.GetHandle(), port);
    }
    bool Attach(int fd, unsigned acceptTimeoutMs) override;
    int Accept() override { return vumosocket_accept(m_socket.GetHandle()); }
    bool Close() override { return m_socket.Close(); }

private:
    bool WaitForConnection() {
        return m_acceptTimeoutMs == kNoTimeout
                   ? m_socket.SelectEvent(kReadWithoutCloseTest, false)
                   : m_socket.SelectEventOnce(kReadWithoutCloseTest, m_acceptTimeoutMs);
    }
    void OnRead(vumofe_table*, int, int) override {
        if (m_acceptTimeoutMs != kNoTimeout) WaitForConnection();
        if (m_sink) m_sink->OnAccept(this);
    }
    void OnWrite(vumofe_table*, int, int) override {}
    void OnClose(vumofe_table*, int, int) override {
        if (m_sink) m_sink->OnClose(this);
    }
    void OnTimeout(vumofe_table*, int, int) override {
        if (m_sink) m_sink->OnClose(this);
    }

    unsigned m_acceptTimeoutMs = 0;
    CVUMOFESocket m_socket;
    CVUMOITCPListenSocketSink* m_sink = nullptr;
};

bool CVUMOTCPListenSocket::Listen(const char* ip, unsigned short port, unsigned acceptTimeoutMs,
                                  int backlog) {
    const int fd = vumosocket_create(true, true, AF_INET);
    unsigned short localPort = 0;
    if (!vumosocket_isvalid(fd) || !vumosocket_bind(fd, ip, port) ||
        !vumosocket_listen(fd, backlog) || !vumosocket_get_local_port(fd, &localPort)) {
        vumosocket_close(fd);
        return false;
    }
    if (!Attach(fd, acceptTimeoutMs)) {
        Close();
        return false;
    }
    if (m_sink) m_sink->OnListen(localPort, this);
    return true;
}

bool CVUMOTCPListenSocket::Attach(int fd, unsigned acceptTimeoutMs) {
    if (!vumosocket_isvalid(fd)) return false;
    m_socket.Attach(fd);
    m_acceptTimeoutMs = acceptTimeoutMs;
    return WaitForConnection();
}

}  // namespace

CVUMOITCPListenSocket* vumonet_create_tcp_listen_socket() {
    return new CVUMOTCPListenSocket;
}
