// Opens a connection to one push server at a time. Only on one task thread.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "base/queue_runner.h"
#include "base/tcp_cnn_socket.h"
#include "base/timer.h"

class CVUMOTaskIO;

namespace VUMO::ROOM {

struct PushServer {
    std::string host;  // an address, or a name
    uint16_t port = 0;

    friend bool operator==(const PushServer&, const PushServer&) = default;
};

class PushConnector final : private CVUMOTimer, private CVUMOITCPCnnSocketSink {
public:
    static constexpr int kFailed = -1;
    // The connected descriptor, now the receiver's, or kFailed, and the address that was tried.
    using Done = std::function<void(int fd, const std::string& address)>;
    explicit PushConnector(Done done) : m_done(std::move(done)) {}

    // Ends an attempt under way. True: the outcome follows, never inside this call.
    bool Connect(const PushServer& server);
    void Cancel();

private:
    // On a thread for look-ups: this one also serves every recording.
    void Resolve(const PushServer& server);
    bool ConnectTo(const std::string& address, uint16_t port);
    void OnTimer(unsigned id) override;
    void OnConnected(bool success, CVUMOITCPCnnSocket* socket, bool closed) override;

    const Done m_done;
    std::unique_ptr<CVUMOITCPCnnSocket> m_socket;
    std::string m_address;
    uint64_t m_attempt = 0;  // answers to earlier look-ups are late
    CVUMOTaskIO* m_lookupTask = nullptr;
    BASE::CVumoQueueRunner m_runner;
};

}  // namespace VUMO::ROOM
