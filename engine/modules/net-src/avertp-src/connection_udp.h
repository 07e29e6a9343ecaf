#pragma once

#include <sys/socket.h>

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "base/wake_event.h"
#include "engine/framework/queue_thread.h"
#include "engine/modules/net-src/avertp-src/connection.h"

namespace AVE {

// Each datagram is one packet.
class CUDPClientConn final : public CClientConn {
public:
    CUDPClientConn() = default;
    ~CUDPClientConn() override { Close(); }

    int Open(const std::string& threadName) override;
    void Close() override;
    void MarkClosing() override;
    void WakeUp() override { m_wake.Signal(); }
    int Send(std::span<const uint8_t> packet) override;

private:
    void Run();
    bool Connect();
    bool ConnectTo(const std::string& address);
    void ReceiveLoop();
    bool Receive();
    void HandOn(int count);
    void CloseSocket();

    CWakeEvent m_wake;
    std::atomic<bool> m_closing{false};

    // All below is used by the connection's thread alone.
    int m_socket = -1;
    uint32_t m_address = 0;  // of the server
    std::vector<uint8_t> m_memory;
    std::vector<iovec> m_buffers;
    std::vector<mmsghdr> m_messages;

    CQueueThread m_thread;  // last: it uses the rest
};

}  // namespace AVE
