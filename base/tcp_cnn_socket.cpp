#include "base/tcp_cnn_socket.h"

#include <sys/socket.h>

#include <string>

#include "base/fe_socket.h"
#include "base/log.h"
#include "base/socket.h"

namespace {

class CVUMOTCPCnnSocket : public CVUMOITCPCnnSocket, private CVUMOFESocketSink {
public:
    CVUMOTCPCnnSocket() { m_socket.SetSink(this); }

    void SetSink(CVUMOITCPCnnSocketSink* sink) override { m_sink = sink; }
    void SetIpAndPort2Bind(const char* ip, unsigned short port) override {
        m_bindIp = ip ? ip : "";
        m_bindPort = port;
    }
    bool Connect(const char* ip, unsigned short port, unsigned timeoutMs) override;
    int Detach() override { return m_socket.Detach(); }

private:
    void OnRead(vumofe_table*, int, int) override {}
    void OnWrite(vumofe_table*, int, int) override { Report(true, false); }
    void OnClose(vumofe_table*, int, int) override { Report(false, true); }
    void OnTimeout(vumofe_table*, int, int) override { Report(false, false); }
    void Report(bool success, bool closed) {
        if (m_sink) m_sink->OnConnected(success, this, closed);
    }

    std::string m_bindIp;
    unsigned short m_bindPort = 0;
    CVUMOFESocket m_socket;
    CVUMOITCPCnnSocketSink* m_sink = nullptr;
};

bool CVUMOTCPCnnSocket::Connect(const char* ip, unsigned short port, unsigned timeoutMs) {
    const int fd = vumosocket_create(true, false, AF_INET);
    if (!vumosocket_isvalid(fd)) return false;
    if (!m_bindIp.empty() && !vumosocket_bind(fd, m_bindIp.c_str(), m_bindPort)) {
        vumolog_print_inner(ESYSLOG_ERROR, "unnamed", __LINE__,
                            "CVUMOTCPCnnSocket::Connect vumosocket_bind failed.");
    }
    if (!vumosocket_connect(fd, ip, port)) {
        vumosocket_close(fd);
        return false;
    }
    m_socket.Attach(fd);
    return m_socket.SelectEventOnce(VUMOFE_READ | VUMOFE_WRITE, timeoutMs);
}

}  // namespace

CVUMOITCPCnnSocket* vumonet_create_tcp_cnn_socket() {
    return new CVUMOTCPCnnSocket;
}
