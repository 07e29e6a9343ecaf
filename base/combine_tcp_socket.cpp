#include "base/combine_tcp_socket.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <vector>

#include "base/fd_event.h"
#include "base/log.h"
#include "base/tcp_socket.h"

namespace {

constexpr char kTag[] = "CombineTCP";

class CVUMOCombineTCPSocket : public CVUMOICombineTCPSocket, private CVUMOITCPSocketSink {
public:
    explicit CVUMOCombineTCPSocket(bool locked)
        : m_sendLock(locked ? std::make_unique<std::mutex>() : nullptr),
          m_socket(vumonet_create_tcp_socket()) {
        m_socket->SetSink(this);
    }

    void SetSink(CVUMOICombineTCPSocketSink* sink) override { m_sink = sink; }
    bool Init(unsigned headLength, PacketLengthFunction function, unsigned maxSize) override;
    bool Attach(int fd) override;
    int Detach() override { return m_socket->Detach(); }
    unsigned Send(const void* data, unsigned length) override;
    int GetRecvAvailable() override { return m_socket->GetRecvAvailable(); }
    bool SetSendBufSize(int size) override { return m_socket->SetSendBufSize(size); }
    bool SetRecvBufSize(int size) override { return m_socket->SetRecvBufSize(size); }
    bool SetNoDelay(bool on) override { return m_socket->SetNoDelay(on); }
    bool GetLocalPort(unsigned short* port) override { return m_socket->GetLocalPort(port); }
    bool GetPeerPort(unsigned short* port) override { return m_socket->GetPeerPort(port); }
    bool SelectEvent(int events, bool remove) override {
        return m_socket->SelectEvent(events, remove);
    }
    bool Close() override { return m_socket->Close(); }

private:
    void OnRecv(CVUMOITCPSocket*) override;
    void OnSend(CVUMOITCPSocket*) override;
    void OnClose(CVUMOITCPSocket*) override {
        if (m_sink) m_sink->OnClose(this);
    }

    bool Receive(unsigned upTo);
    bool ReadHead();
    void SendPending();
    void RaiseSendBuffer();
    void RaiseRecvBuffer();
    std::unique_lock<std::mutex> LockSending() {
        return m_sendLock ? std::unique_lock(*m_sendLock) : std::unique_lock<std::mutex>();
    }

    PacketLengthFunction m_pgetpklenfun = nullptr;
    CVUMOICombineTCPSocketSink* m_sink = nullptr;
    unsigned m_uPacketHeadLen = 0;

    unsigned m_uMaxRecvPacketSize = 0;
    std::vector<char> m_recvBuffer;
    unsigned m_received = 0;             // of the current packet
    unsigned m_uRecvPacketTotalLen = 0;  // 0 until its head is complete

    const std::unique_ptr<std::mutex> m_sendLock;
    unsigned m_uMaxSendPacketSize = 0;
    std::vector<char> m_pending;  // the packet whose rest the system has not taken yet
    unsigned m_pendingSent = 0;

    std::unique_ptr<CVUMOITCPSocket> m_socket;
};

bool CVUMOCombineTCPSocket::Init(unsigned headLength, PacketLengthFunction function,
                                 unsigned maxSize) {
    if (headLength == 0 || !function || maxSize < headLength) return false;
    m_uPacketHeadLen = headLength;
    m_pgetpklenfun = function;
    m_uMaxSendPacketSize = m_uMaxRecvPacketSize = maxSize;
    return true;
}

bool CVUMOCombineTCPSocket::Attach(int fd) {
    m_received = m_uRecvPacketTotalLen = 0;
    m_pending.clear();
    if (!m_socket->Attach(fd)) return false;
    RaiseSendBuffer();
    RaiseRecvBuffer();
    return true;
}

void CVUMOCombineTCPSocket::RaiseSendBuffer() {
    int size = 0;
    if (!m_socket->GetSendBufSize(&size) || size >= static_cast<int>(m_uMaxSendPacketSize)) return;
    m_socket->SetSendBufSize(m_uMaxSendPacketSize);
    m_socket->GetSendBufSize(&size);
    vumolog_print_inner(ESYSLOG_DEBUG, kTag, __LINE__, "Set Send Buf Size[%d]", size);
}

void CVUMOCombineTCPSocket::RaiseRecvBuffer() {
    int size = 0;
    if (!m_socket->GetRecvBufSize(&size) || size >= static_cast<int>(m_uMaxRecvPacketSize)) return;
    m_socket->SetRecvBufSize(m_uMaxRecvPacketSize);
    m_socket->GetRecvBufSize(&size);
    vumolog_print_inner(ESYSLOG_NOTICE, kTag, __LINE__, "Set Recv Buf Size[%d]", size);
}

// Adds waiting bytes to the current packet until it has upTo. False on an error.
bool CVUMOCombineTCPSocket::Receive(unsigned upTo) {
    const int wanted = std::min(static_cast<int>(upTo - m_received), m_socket->GetRecvAvailable());
    if (wanted == 0) return true;
    const int count = m_socket->Recv(m_recvBuffer.data() + m_received, wanted);
    if (count < 0) return false;
    m_received += count;
    return true;
}

// Learns the packet's length from its head. False when the head is no good.
bool CVUMOCombineTCPSocket::ReadHead() {
    unsigned total = 0;
    if (!m_pgetpklenfun(m_recvBuffer.data(), m_uPacketHeadLen, &total) ||
        total < m_uPacketHeadLen) {
        vumolog_print_inner(
            ESYSLOG_ERROR, kTag, __LINE__,
            "m_pgetpklenfun fail or m_uRecvPacketTotalLen[%u] < m_uPacketHeadLen[%u]", total,
            m_uPacketHeadLen);
        return false;
    }
    if (total >= MAX_PACKET_LEN) {
        vumolog_print_inner(ESYSLOG_ERROR, kTag, __LINE__,
                            "m_pgetpklenfun m_uRecvPacketTotalLen[%u] > MAX_PACKET_LEN[%u]", total,
                            MAX_PACKET_LEN);
        return false;
    }
    if (total > m_uMaxRecvPacketSize) {
        vumolog_print_inner(ESYSLOG_NOTICE, kTag, __LINE__, "Reset m_uMaxRecvPacketSize[%u->%u]",
                            m_uMaxRecvPacketSize, total + 128);
        m_uMaxRecvPacketSize = total + 128;
        m_recvBuffer.resize(m_uMaxRecvPacketSize);
        RaiseRecvBuffer();
    }
    m_uRecvPacketTotalLen = total;
    return true;
}

void CVUMOCombineTCPSocket::OnRecv(CVUMOITCPSocket*) {
    if (m_uPacketHeadLen == 0) return;
    m_recvBuffer.resize(m_uMaxRecvPacketSize);
    if (!Receive(m_uRecvPacketTotalLen ? m_uRecvPacketTotalLen : m_uPacketHeadLen)) return;

    if (!m_uRecvPacketTotalLen && m_received == m_uPacketHeadLen) {
        if (!ReadHead()) {
            Close();
            if (m_sink) m_sink->OnClose(this);
            return;
        }
        const unsigned rest = m_uRecvPacketTotalLen - m_uPacketHeadLen;
        if (static_cast<unsigned>(GetRecvAvailable()) >= rest && !Receive(m_uRecvPacketTotalLen)) {
            return;
        }
    }
    if (!m_uRecvPacketTotalLen || m_received != m_uRecvPacketTotalLen) return;
    const unsigned length = m_received;
    m_received = m_uRecvPacketTotalLen = 0;
    if (m_sink) m_sink->OnRecv(m_recvBuffer.data(), length, this);
}

void CVUMOCombineTCPSocket::SendPending() {
    const int sent =
        m_socket->Send(m_pending.data() + m_pendingSent, m_pending.size() - m_pendingSent);
    if (sent > 0) m_pendingSent += sent;
    if (m_pendingSent == m_pending.size()) m_pending.clear();
}

unsigned CVUMOCombineTCPSocket::Send(const void* data, unsigned length) {
    unsigned total = 0;
    if (!m_pgetpklenfun || !m_pgetpklenfun(data, length, &total) || total != length) {
        vumolog_print_inner(ESYSLOG_ERROR, kTag, __LINE__,
                            "Send ulen[%u] ,but len is error,why ???????????", length);
        return 0;
    }
    const auto lock = LockSending();
    if (!m_pending.empty()) SendPending();
    if (!m_pending.empty()) return 0;
    if (length >= MAX_PACKET_LEN) {
        vumolog_print_inner(ESYSLOG_ERROR, kTag, __LINE__, "Send ulen[%u] > MAX_PACKET_LEN[%u]",
                            length, MAX_PACKET_LEN);
        return 0;
    }
    const unsigned sent = std::max(m_socket->Send(data, length), 0);
    if (sent == length) return length;

    if (m_uMaxSendPacketSize < length) {
        vumolog_print_inner(ESYSLOG_NOTICE, kTag, __LINE__, "Reset m_uMaxSendPacketSize[%u->%u]",
                            m_uMaxSendPacketSize, length + 128);
        m_uMaxSendPacketSize = length + 128;
        RaiseSendBuffer();
    }
    const auto* bytes = static_cast<const char*>(data);
    m_pending.assign(bytes, bytes + length);
    m_pendingSent = sent;
    return length;
}

void CVUMOCombineTCPSocket::OnSend(CVUMOITCPSocket*) {
    {
        const auto lock = LockSending();
        if (!m_pending.empty()) {
            SendPending();  // which asks for the next write event
            return;
        }
    }
    if (m_sink) m_sink->OnSend(this);
}

}  // namespace

CVUMOICombineTCPSocket* vumonet_create_combine_tcp_socket() {
    return new CVUMOCombineTCPSocket(false);
}

CVUMOICombineTCPSocket* vumonet_create_combine_tcp_socket_mt() {
    return new CVUMOCombineTCPSocket(true);
}
