// Opens a TCP connection to each of some servers and measures how long that takes. Created, run and
// destroyed on one task thread with a descriptor table; destroying it gives up what is under way.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "av/settings/media_server.h"
#include "base/tcp_cnn_socket.h"

namespace VUMO::AV {

class ConnectPass : public std::enable_shared_from_this<ConnectPass>,
                    private CVUMOITCPCnnSocketSink {
public:
    static constexpr unsigned kTimeoutMs = 2000;

    ConnectPass() = default;
    ~ConnectPass();

    struct Server {
        std::string host;  // empty when only the address is known
        PingServerResult result;
    };
    // Servers in the order in which they finished; without a connection the end time isn't set.
    using Done = std::function<void(const std::vector<Server>&)>;

    // Done may be called inside, when no connection can be started.
    void Run(std::vector<Server> servers, Done done);

private:
    void OnConnected(bool ok, CVUMOITCPCnnSocket* socket, bool closed) override;
    void ReportWhenComplete();

    struct Pending {
        std::unique_ptr<CVUMOITCPCnnSocket> socket;
        Server server;
    };
    std::map<CVUMOITCPCnnSocket*, Pending> m_pending;
    std::vector<Server> m_finished;
    Done m_done;
};

}  // namespace VUMO::AV
