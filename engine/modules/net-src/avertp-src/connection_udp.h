#pragma once

#include <sys/socket.h>

#include <atomic>
#include <cstdint>
#include <ctime>
#include <string>
#include <vector>

#include "base/wake_event.h"
#include "engine/framework/queue_thread.h"
#include "engine/modules/net-src/avertp-src/connection.h"
#include "engine/modules/net-src/avertp-src/send_queue.h"

namespace AVE {

// Each datagram is one packet.
class CUDPClientConn final : public CClientConn {
public:
    // A sink is sent media, which wait when the system has no room for them. What a source is sent
    // would be outdated by then.
    enum class Peer { kSource, kSink };

    explicit CUDPClientConn(Peer peer = Peer::kSource) : m_peer(peer) {}
    ~CUDPClientConn() override { Close(); }

    int Open(const std::string& threadName) override;
    void Close() override;
    void MarkClosing() override;
    void WakeUp() override { m_wake.Signal(); }
    int Send(std::span<const uint8_t> packet) override;

private:
    // Room for what the system tells beside a datagram.
    struct alignas(cmsghdr) ArrivalTime {
        uint8_t bytes[CMSG_SPACE(sizeof(timespec))];
    };

    void Run();
    bool Connect();
    void LogConnecting(const std::string& address) const;
    void LogFailed(const std::string& address, int error) const;
    bool BindLocalPort() const;
    bool ConnectTo(const std::string& address);
    void ReceiveLoop();
    bool Receive();
    void HandOn(int count);
    void PrepareBuffers();
    void CloseSocket();

    const Peer m_peer;
    CWakeEvent m_wake;
    std::atomic<bool> m_closing{false};

    // All below is used by the connection's thread alone.
    int m_socket = -1;
    uint32_t m_address = 0;  // of the server
    bool m_hasRoom = false;  // for what comes between two looks
    bool m_hasMore = false;  // than one look takes
    CSendQueue m_unsent;
    std::vector<uint8_t> m_memory;
    std::vector<iovec> m_buffers;
    std::vector<mmsghdr> m_messages;
    std::vector<ArrivalTime> m_times;

    CQueueThread m_thread;  // last: it uses the rest
};

}  // namespace AVE
