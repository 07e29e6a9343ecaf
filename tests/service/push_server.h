// The push server: takes the TCP connections over which users learn what happens in their rooms.
// Its messages, TEA and digests are written here a second time, with nothing of the library.
//
// One thread serves all connections; any thread may call.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace standin {

class PushServer {
public:
    enum Command : uint32_t {
        kHandShake = 1,
        kHandShakeAnswer = 2,
        kLogin = 3,
        kLoginAnswer = 4,
        kLogout = 5,
        kHeartbeat = 7,
        kHeartbeatAnswer = 8,
        kPush = 9,
        kPushAck = 10,
        kMergedPush = 23,
        kMergedPushAck = 24,
    };

    PushServer() = default;
    ~PushServer();
    PushServer(const PushServer&) = delete;
    PushServer& operator=(const PushServer&) = delete;

    // False when the port is taken. 0 takes the port it had before, at first a free one.
    bool Start(int port = 0);
    // Drops all connections and refuses new ones.
    void Stop();
    int Port() const { return m_port; }

    // Whoever shows the token may log in as the user, with the first 16 bytes of the key.
    void Allow(const std::string& token, const std::string& key, uint64_t uid);

    // To all logged-in connections of the user, who has to acknowledge it.
    void Push(uint64_t uid, uint32_t subCommand, const std::string& payload);
    // Several items in one packet.
    void PushMerged(uint64_t uid,
                    const std::vector<std::pair<uint32_t, std::string>>& subCommandsAndPayloads);
    // Bytes as they are, to every connection.
    void SendRaw(const std::string& bytes);
    void DropConnections();
    // Closes every connection as soon as it says something, like a balancer without a server.
    void SetClosing(bool on) { m_isClosing = on; }

    // Announced in login and heartbeat answers.
    void SetHeartbeat(uint32_t intervalMs, uint32_t timeoutMs);
    // Changes or swallows (with an empty result) what goes out to answer a command.
    using Filter = std::function<std::string(uint32_t answerCommand, const std::string& packet)>;
    void SetFilter(Filter filter);

    // Waits until so many packets of a kind have come in all. False on time-out.
    bool WaitFor(Command command, size_t count,
                 std::chrono::milliseconds timeout = std::chrono::seconds(30)) const;
    size_t Count(Command command) const;
    // Bodies of the packets of a kind, in order of arrival.
    std::vector<std::string> Bodies(Command command) const;
    size_t LoggedIn() const;

    // A whole packet. The head holds the command, and the session and error code unless 0.
    static std::string Packet(uint32_t command, const std::string& body, uint32_t session = 0,
                              uint32_t error = 0);
    // The body of a push.
    static std::string PushBody(uint32_t subCommand, const std::string& payload, bool wantsAnswer);

private:
    struct Ticket {
        std::string key;
        uint64_t uid = 0;
    };
    struct Connection {
        int fd = -1;
        std::string received;
        Ticket ticket;
        std::string serverRandom;
        std::string clientRandom;
        std::string clientDigest;
        uint32_t session = 0;
        bool isLoggedIn = false;
    };

    void Run();
    // With the lock held. False: close the connection.
    bool Read(Connection& connection);
    bool Take(Connection& connection, uint32_t command, const std::string& body);
    bool HandShake(Connection& connection, const std::string& body);
    bool Login(Connection& connection, const std::string& body);
    void Reply(Connection& connection, uint32_t command, const std::string& body,
               uint32_t error = 0);
    static void Send(const Connection& connection, const std::string& bytes);

    std::thread m_thread;
    std::atomic<int> m_port{0};
    std::atomic<bool> m_isClosing{false};

    mutable std::mutex m_mutex;
    mutable std::condition_variable m_arrived;
    int m_listener = -1;
    bool m_isStopping = false;
    std::list<Connection> m_connections;
    std::map<std::string, Ticket> m_tickets;  // by token
    std::map<uint32_t, std::vector<std::string>> m_bodies;
    Filter m_filter;
    uint32_t m_intervalMs = 0;
    uint32_t m_timeoutMs = 0;
    uint32_t m_lastSession = 0;
};

}  // namespace standin
