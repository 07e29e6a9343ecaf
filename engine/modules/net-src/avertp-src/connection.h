#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "engine/framework/member_delegate.h"

namespace AVE {

// A session's way to its server, with a thread of its own. All delegates run on that thread.
// Knows nothing of what the packets hold.
class CClientConn {
public:
    struct Packet {
        std::span<uint8_t> bytes;  // may be changed
        uint32_t address = 0;      // the sender's, in the byte order of the network
        uint16_t port = 0;
        int ageMs = 0;  // since it arrived at this machine
    };
    struct Delegates {
        MemberDelegate<void(const Packet& packet)> received;
        MemberDelegate<void()> connected;
        // The end of every Open, also of one that never connected.
        MemberDelegate<void()> closed;
        // Asked before each wait for how many milliseconds it may last.
        MemberDelegate<int()> pollTimeout;
        // Whether packets may wait a little for others, which spares the thread most of its
        // wake-ups.
        MemberDelegate<bool()> mayGather;
    };

    virtual ~CClientConn() = default;

    // While it is closed. "host" is a name or an IPv4 address. The channel is for log lines, in
    // which -1 stands for a publisher.
    void SetDelegates(Delegates delegates) { m_delegates = std::move(delegates); }
    void SetServer(std::string host, uint16_t port) {
        m_host = std::move(host);
        m_port = port;
    }
    // To send from; 0, the start, leaves the choice to the system. Not over TCP.
    void SetLocalPort(uint16_t port) { m_localPort = port; }
    virtual void SetChannelIndex(int index) { m_channel = index; }

    // Begins to connect. Open and Close belong to the owner's thread and never to a delegate.
    virtual int Open(const std::string& threadName) = 0;
    // Returns when no delegate runs any more.
    virtual void Close() = 0;

    // Ends the connection soon. Any thread.
    virtual void MarkClosing() = 0;
    // Cuts a running wait short, so that the time-out is asked anew. Any thread.
    virtual void WakeUp() = 0;

    // From a delegate. More than 0: sent.
    virtual int Send(std::span<const uint8_t> packet) = 0;

protected:
    Delegates m_delegates;
    std::string m_host;
    uint16_t m_port = 0;
    uint16_t m_localPort = 0;
    int m_channel = -1;
};

}  // namespace AVE
