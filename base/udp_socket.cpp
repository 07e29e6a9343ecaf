#include "base/udp_socket.h"

#include <netinet/in.h>

#include <vector>

#include "base/fe_socket.h"
#include "base/log.h"
#include "base/socket.h"

namespace {

constexpr int kBufferSize = 10240;

class CVUMOUDPSocket : public CVUMOIUDPSocket, private CVUMOFESocketSink {
public:
    CVUMOUDPSocket() {
        m_socket.SetSink(this);
        m_socket.SetCloseTest(false);  // an empty datagram is no end
    }

    bool Create(const char* ip, unsigned flags, unsigned short port) override;
    void SetSink(CVUMOIUDPSocketSink* sink) override { m_sink = sink; }
    bool Attach(int fd, int family) override {
        m_socket.Attach(fd);
        m_family = family;
        return m_socket.SelectEvent(VUMOFE_READ, false);
    }
    int Detach() override { return m_socket.Detach(); }
    int GetHandle() override { return m_socket.GetHandle(); }
    int SendTo(const char* ipv4, unsigned short port, const void* data, int length) override {
        return vumosocket_sendto(GetHandle(), m_family, data, length, ipv4, port);
    }
    int SendTo6(const char* ip, int family, unsigned short port, const void* data,
                unsigned length) override {
        if (m_family != AF_INET6) return -1;
        return vumosocket_sendto6(GetHandle(), data, length, ip, family, port);
    }
    int RecvFrom(void* buffer, int size, char* ip, unsigned short* port) override {
        return vumosocket_recvfrom(GetHandle(), buffer, size, ip, port);
    }
    bool SetSendBufSize(int size) override { return vumosocket_set_sendbuf(GetHandle(), size); }
    bool SetRecvBufSize(int size) override { return vumosocket_set_recvbuf(GetHandle(), size); }
    bool GetLocalPort(unsigned short* port) override {
        return vumosocket_get_local_port(GetHandle(), port);
    }
    bool SelectEvent(int events, bool remove) override {
        return m_socket.SelectEvent(events, remove);
    }
    bool Close() override { return m_socket.Close(); }

private:
    void OnRead(vumofe_table*, int, int) override;
    void OnWrite(vumofe_table*, int, int) override {}
    void OnClose(vumofe_table*, int, int) override {}

    CVUMOIUDPSocketSink* m_sink = nullptr;
    int m_family = AF_INET;
    std::vector<char> m_buffer;
    CVUMOFESocket m_socket;
};

bool CVUMOUDPSocket::Create(const char*, unsigned, unsigned short port) {
    const int fd = vumosocket_create(false, false, AF_INET6);
    if (!vumosocket_isvalid(fd) || !Attach(fd, AF_INET6)) return false;
    int sendSize = 0;
    int recvSize = 0;
    vumosocket_get_sendbuf(fd, &sendSize);
    vumosocket_get_recvbuf(fd, &recvSize);
    if (sendSize < kBufferSize) vumosocket_set_sendbuf(fd, kBufferSize);
    if (recvSize < kBufferSize) vumosocket_set_recvbuf(fd, kBufferSize);
    vumolog_print_inner(ESYSLOG_NOTICE, "unnamed", __LINE__,
                        "Udp Create sendbufsize[%d] recvbufsize[%d]", sendSize, recvSize);
    if (m_sink) m_sink->OnCreate(true, port, this);
    return true;
}

void CVUMOUDPSocket::OnRead(vumofe_table*, int, int) {
    if (!m_sink) return;
    m_buffer.resize(kBufferSize);
    char ip[INET6_ADDRSTRLEN] = "";
    unsigned short port = 0;
    const int length = RecvFrom(m_buffer.data(), kBufferSize, ip, &port);
    if (length > 0) m_sink->OnRecvFrom(m_buffer.data(), length, ip, port, this);
}

}  // namespace

CVUMOIUDPSocket* vumonet_create_udp_socket() {
    return new CVUMOUDPSocket;
}
