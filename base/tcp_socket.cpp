#include "base/tcp_socket.h"

#include "base/fe_socket.h"
#include "base/socket.h"

namespace {

class CVUMOTCPSocket : public CVUMOITCPSocket, private CVUMOFESocketSink {
public:
    CVUMOTCPSocket() { m_socket.SetSink(this); }

    void SetSink(CVUMOITCPSocketSink* sink) override { m_sink = sink; }
    bool Attach(int fd) override {
        m_socket.Attach(fd);
        return SelectEvent(VUMOFE_READ | VUMOFE_WRITE, false);
    }
    int Detach() override { return m_socket.Detach(); }
    int GetHandle() override { return m_socket.GetHandle(); }

    int Send(const void* data, unsigned length) override {
        SelectEvent(VUMOFE_READ | VUMOFE_WRITE, false);
        return data && length && HasHandle() ? vumosocket_send(GetHandle(), data, length) : -1;
    }
    int Recv(void* buffer, int size) override {
        return buffer && size && HasHandle() ? vumosocket_recv(GetHandle(), buffer, size) : -1;
    }
    int GetRecvAvailable() override { return vumosocket_get_recv_available(GetHandle()); }

    bool SetSendBufSize(int size) override {
        return HasHandle() && vumosocket_set_sendbuf(GetHandle(), size);
    }
    bool GetSendBufSize(int* size) override {
        return HasHandle() && vumosocket_get_sendbuf(GetHandle(), size);
    }
    bool SetRecvBufSize(int size) override {
        return HasHandle() && vumosocket_set_recvbuf(GetHandle(), size);
    }
    bool GetRecvBufSize(int* size) override {
        return HasHandle() && vumosocket_get_recvbuf(GetHandle(), size);
    }
    bool SetNoDelay(bool on) override {
        return HasHandle() && vumosocket_set_nodelay(GetHandle(), on);
    }
    bool GetLocalPort(unsigned short* port) override {
        return HasHandle() && vumosocket_get_local_port(GetHandle(), port);
    }
    bool GetPeerPort(unsigned short* port) override {
        return HasHandle() && vumosocket_get_peer_port(GetHandle(), port);
    }
    bool SelectEvent(int events, bool remove) override {
        return m_socket.SelectEvent(events, remove);
    }
    bool Close() override { return m_socket.Close(); }

private:
    bool HasHandle() const { return vumosocket_isvalid(m_socket.GetHandle()); }
    void OnRead(vumofe_table*, int, int) override {
        if (m_sink) m_sink->OnRecv(this);
    }
    void OnWrite(vumofe_table*, int, int) override {
        if (m_sink) m_sink->OnSend(this);
    }
    void OnClose(vumofe_table*, int, int) override {
        if (m_sink) m_sink->OnClose(this);
    }

    CVUMOFESocket m_socket;
    CVUMOITCPSocketSink* m_sink = nullptr;
};

}  // namespace

CVUMOITCPSocket* vumonet_create_tcp_socket() {
    return new CVUMOTCPSocket;
}
