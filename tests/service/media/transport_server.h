// The service's media server as clients of its own transport see it, over UDP or TCP. It plays a
// clip to everyone who asks, resends what they miss, and misbehaves on demand. Written from the
// wire's side: it shares only the erasure code with the library.
//
// One thread serves all clients; any thread may call.
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "service/media/packetizer.h"

namespace standin {

// How a media packet fares on its way: the delay in ms of each copy that arrives. None: lost.
using Network = std::function<std::vector<int>(int packetClass, bool isResend)>;

// Loses, and delays by up to `jitterMs`, at random. Reordered packets come some 60 ms late. It is
// good again `length` after the first packet: where a clip ends, nothing follows the last packets
// that would tell of their loss.
Network BadNetwork(double loss, double reordered, int jitterMs, unsigned seed,
                   std::chrono::milliseconds length = std::chrono::hours(1));

class TransportServer {
public:
    struct Options {
        bool isTcp = false;
        Packetizer::Options packets;
        double speed = 1;
        bool isEndless = false;  // the clip begins again at its end, and the time goes on
        uint32_t firstMs = 0;    // media time of the first frame
        bool isLive = false;     // what a pause keeps from being sent is never sent
        Network network;

        bool answersHello = true;
        bool givesSession = true;
        bool echoesWrongNonceFirst = false;
        uint32_t sessionError = 0;  // refuses every session
        uint32_t playResult = 0;    // refuses every play
        uint32_t denial = 0;        // takes the play, then denies it
        std::string denialText;
        int lostAcknowledgements = 0;
        std::string token;  // asks for a signature of it
    };
    struct Counts {
        int sessions = 0;
        int plays = 0;
        int frames = 0;
        int packets = 0;  // the first time, without error correction
        int lost = 0;
        int repair = 0;
        int resent = 0;
        int heartbeats = 0;
        int farewells = 0;
        int goodSignatures = 0;
        int badSignatures = 0;
        int badCommands = 0;
    };

    TransportServer() = default;
    ~TransportServer() { Stop(); }
    TransportServer(const TransportServer&) = delete;
    TransportServer& operator=(const TransportServer&) = delete;

    // False when the port is taken. 0 takes the port it had before; at first, and after a change
    // between UDP and TCP, a free one.
    bool Start(Clip clip, Options options, int port = 0);
    // Forgets all clients without a word.
    void Stop();
    int Port() const { return m_port; }
    std::string Url(const std::string& stream) const;

    // Neither hears nor speaks: what it would send is lost.
    void SetSilent(bool silent) { m_isSilent = silent; }
    void SetAnswersHeartbeat(bool answers) { m_answersHeartbeat = answers; }
    // The packets of all streams count from here on, while their time runs on.
    void Renumber(uint16_t number) { m_renumber = number; }
    // The publisher stops or goes on sending.
    void SetPaused(bool paused) { m_isPaused = paused; }

    // Since Start().
    Counts GetCounts() const;
    // Clients that have been sent the whole clip.
    int Finished() const { return m_finished; }

private:
    using Clock = std::chrono::steady_clock;
    struct Client {
        int fd = -1;
        sockaddr_in address{};
        std::string received;  // over TCP
        uint32_t session = 0;  // 0: none yet
        std::string nonce;
        uint32_t helloTime = 0;
        std::string publicKey;
        uint32_t lastCommand = 0;                 // of the server's own
        std::map<uint32_t, std::string> waiting;  // commands until they are acknowledged
        std::map<uint32_t, std::string> answered;
        std::unique_ptr<Packetizer> packets;  // while it plays
        Clock::time_point begin;
        size_t nextFrame = 0;
        uint32_t loopMs = 0;
        bool isFinished = false;
    };
    struct Delayed {
        std::string packet;
        std::weak_ptr<Client> client;
    };

    void Run();
    void ReadUdp();
    bool ReadTcp(Client& client);
    void Accept();
    std::shared_ptr<Client> ClientAt(const sockaddr_in& address);
    void Take(Client& client, std::string_view packet);
    void TakeSessionCommand(Client& client, uint32_t command, std::string_view packet);
    void TakeStreamCommand(Client& client, uint32_t command, std::string_view packet);
    void TakeFeedback(Client& client, int packetClass, std::string_view packet);
    void SendHelloAnswer(Client& client);
    void OpenSession(Client& client, std::string_view packet);
    void SendSession(Client& client, bool isNonceRight);
    void CheckSignature(const Client& client, std::string_view packet);
    void BeginPlay(Client& client);
    void SendDueFrames(const std::shared_ptr<Client>& client, Clock::time_point now);
    void SendMedia(const std::shared_ptr<Client>& client, std::string packet, bool isResend);
    void Command(Client& client, int type, uint32_t command, std::string_view body);
    void RepeatCommands(Client& client);
    void Send(const Client& client, std::string packet);

    std::thread m_thread;
    std::atomic<bool> m_isStopping{false};
    std::atomic<int> m_port{0};
    std::atomic<bool> m_isSilent{false};
    std::atomic<bool> m_answersHeartbeat{true};
    std::atomic<bool> m_isPaused{false};
    std::atomic<int> m_renumber{-1};
    std::atomic<int> m_finished{0};

    mutable std::mutex m_countsMutex;
    Counts m_counts;
    void Count(int Counts::*what);

    // The thread's own.
    Clip m_clip;
    Options m_options;
    int m_socket = -1;
    uint32_t m_lastSession = 100;
    std::list<std::shared_ptr<Client>> m_clients;
    std::multimap<Clock::time_point, Delayed> m_delayed;
    Clock::time_point m_nextRepeat;
};

}  // namespace standin
