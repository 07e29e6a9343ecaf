#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "base/wake_event.h"
#include "engine/framework/member_delegate.h"
#include "engine/framework/queue_thread.h"
#include "engine/net/tcp_bandwidth_est.h"

namespace AVE {

// A TCP connection with a thread of its own, which resolves, connects, receives and sends what
// the socket did not take at once. All delegates run on that thread.
//
// StartThread, Connect and Disconnect come from the owner's thread and wait for the client thread,
// so they are never called from a delegate: there, Close ends the connection.
// Send, Close, WakeUp and the getters are callable anywhere.
class CTcpClient {
public:
    CTcpClient() = default;
    ~CTcpClient() { Disconnect(); }
    CTcpClient(const CTcpClient&) = delete;
    CTcpClient& operator=(const CTcpClient&) = delete;

    // Set the delegates before Connect.

    // The connection is up; nothing was received yet.
    void SetConnectDelegate(MemberDelegate<void()> d) { m_onConnect = std::move(d); }
    // The end of every Connect, also of one that never came up: users tell the two apart by
    // whether the connect delegate ran. The socket is closed.
    void SetDisconnectDelegate(MemberDelegate<void()> d) { m_onDisconnect = std::move(d); }
    // Receives all bytes not used yet and answers how many it used now; it gets the rest again,
    // followed by new bytes. Negative ends the connection. It may change the bytes that it uses.
    void SetDataDelegate(MemberDelegate<int(std::span<uint8_t>)> d) { m_onData = std::move(d); }
    // Asked before each wait for how many milliseconds it may last; negative, and the default: no
    // limit.
    void SetPollTimeoutDelegate(MemberDelegate<int()> d) { m_pollTimeout = std::move(d); }
    // The wait ended without anything to do.
    void SetIdleDelegate(MemberDelegate<void()> d) { m_onIdle = std::move(d); }
    // Asked before each wait: what arrives may wait for up to kBatchTimeMs, so that the thread
    // wakes less often. For connections whose arrival times nobody measures. A full buffer, the
    // peer's end and all calls below still wake it at once.
    void SetBatchDelegate(MemberDelegate<bool()> d) { m_mayBatch = std::move(d); }
    static constexpr int kBatchTimeMs = 200;

    // The play channel, for log lines; -1 is logged as "publisher".
    void SetChannelIndex(int index) { m_channel = index; }

    // Starts the thread "NAME-tcp", or "tcp" for null. 0, also when it runs already. -1:
    // out of descriptors.
    int StartThread(const char* name);
    // Ends the current connection, waits for its disconnect delegate and begins a new one.
    // "host" is a name or an IPv4 address. -1: no thread.
    int Connect(const char* host, uint16_t port);
    // Ends the connection and the thread. No delegate runs any more afterwards. A slow name server
    // doesn't hold it up. -1: there was no thread.
    int Disconnect();

    // Ends the connection soon; does not wait.
    void Close();

    // Returns when the data delegate has had all that arrived until now. Not from a delegate.
    //
    // A caller's thread waits kMaxWaitMs for all its clients together, whose threads work side by
    // side meanwhile, and earns a quarter of the time between its calls back. Whatever others have
    // used, each client gets kMinWaitMs, the time of an ordinary batch.
    //
    // Nobody waits for a peer that keeps the thread busy: it has kMaxBacklogMs of CPU time, and
    // earns a quarter of the thread's idle time back. Sound that is encoded anew takes up to 35 ms
    // for each second of a stream, so ten that come at once fit.
    void ReadNow();
    static constexpr int kMaxWaitMs = 600;
    static constexpr int kMinWaitMs = 20;
    static constexpr int kMaxBacklogMs = 400;

    // For the data delegate, ahead of each message that it finds: false when the connection is
    // being closed and the rest isn't wanted any more. What is received at once may take seconds,
    // and neither Disconnect nor ReadNow may wait for all of it.
    bool WantsMore();

    // Sends at once what the socket takes and queues the rest, in order. 0; also, with the bytes
    // dropped, when no connection is wanted. -1: the socket refused, or kMaxPending bytes wait
    // already and the connection is being closed.
    int Send(std::span<const uint8_t> bytes);
    static constexpr size_t kMaxPending = 8 << 20;
    size_t GetPendingSendBytes() const;

    // Cuts a running wait short, so that the poll time-out is asked anew.
    void WakeUp() { m_wake.Signal(); }

    // How well the peer takes what is sent: 100 (nothing waits) to 1, and 0 (best) to 4.
    // -1 before the first send.
    int SendQueueScore() const { return m_sendScore; }
    int SendQueueGrade() const { return m_sendGrade; }

    // Estimates the path to the server for whoever feeds it; reset by StartThread.
    CTCPBandwidthEstPosix& Bandwidth() { return m_bandwidth; }

private:
    bool AssertOffThread() const;
    int RunConnection();
    bool ConnectServer();
    bool ConnectOne(const std::string& address);
    bool WaitConnected(int fd);
    void ReceiveLoop();
    void SetReceiving(bool on);
    void LetGather(bool on);
    void CountBacklog(std::chrono::nanoseconds idle = {});
    enum class Received { Nothing, All, Part, End };
    Received ReceiveAll(class CRecvBuffer& buffer);
    bool IsAskedToRead() const { return m_readRequests != m_readsFinished; }
    void FinishReading(uint64_t request);
    bool SendPending();
    bool Append(std::span<const uint8_t> bytes);
    void UpdateSendGrade();

    MemberDelegate<void()> m_onConnect;
    MemberDelegate<void()> m_onDisconnect;
    MemberDelegate<int(std::span<uint8_t>)> m_onData;
    MemberDelegate<int()> m_pollTimeout;
    MemberDelegate<void()> m_onIdle;
    MemberDelegate<bool()> m_mayBatch;

    CWorkerThread m_thread;
    bool m_started = false;  // the owner's thread
    CWakeEvent m_wake;
    std::atomic<bool> m_closed{true};
    std::atomic<int> m_channel{-1};
    std::atomic<int> m_sendScore{-1};
    std::atomic<int> m_sendGrade{-1};
    std::string m_host;  // changed only while the thread is idle
    uint16_t m_port = 0;
    CTCPBandwidthEstPosix m_bandwidth;

    // Of the connection's thread.
    uint64_t m_readsFinished = 0;  // requests
    bool m_gathers = false;        // bytes may wait in the socket
    int64_t m_backlogUs = 0;       // used of kMaxBacklogMs
    int64_t m_countedUs = 0;       // up to here, on the thread's CPU clock

    std::mutex m_readMutex;  // guards what follows
    std::condition_variable m_readDone;
    bool m_isReceiving = false;
    uint64_t m_readsDone = 0;
    std::atomic<uint64_t> m_readRequests{0};

    mutable std::mutex m_sendMutex;  // guards what follows
    int m_socket = -1;               // changed by the client thread only
    std::vector<uint8_t> m_pending;
    size_t m_pendingStart = 0;  // what stands before it is sent
};

}  // namespace AVE
