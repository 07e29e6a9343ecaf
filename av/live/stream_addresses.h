// The search for the servers of one stream: fills the URLs of its record with address lines, from
// what is known already, from dispatch, from an HTTP-DNS and from name look-ups. Plays and
// publishes use it alike. On "mt"; answers that come when nobody waits for them any more are
// dropped.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "av/dispatch/stream_info.h"

namespace VUMO::AV {

class StreamAddresses {
public:
    struct Servers {
        std::vector<std::string> ips;
        std::vector<std::string> ports;
    };
    struct Search {
        uint32_t eventSeq = 0;  // statistics task that hears of it
        bool isPull = true;
        // For low-latency URLs that name no way to their servers: ask dispatch, or take the known
        // ones.
        bool prefersDispatch = false;
        Servers known;
        std::string customPushUrl;  // the application's own publish target
        bool mayUseCache = true;    // the last answer of dispatch will do
        // Of the owner, for the log.
        std::function<const char*()> stateName = [] { return ""; };
    };
    using Found = std::function<void()>;

    // The record belongs to the same owner and lives as long.
    explicit StreamAddresses(StreamInfo& stream) : m_stream(stream) {}

    // `found` runs once: inside the call when nobody has to be asked, else behind the last answer,
    // or after some seconds if there is any address by then. Replaces a former search.
    void Find(Search search, Found found);
    // Asks dispatch for other servers. False: there is none to ask, and `found` never runs.
    bool AskDispatchAgain(Found found);
    void Stop();

private:
    struct Query {
        Found found;
        int awaited = 1;  // answers, and the end of the asking itself
        int httpDnsAwaited = 0;
    };
    using QueryPtr = std::shared_ptr<Query>;
    // What an answer needs to find the way back.
    struct Ticket {
        std::weak_ptr<Query> query;
        std::weak_ptr<char> owner;
        uint32_t eventSeq;
        bool isPull;
    };

    const char* Owner() const { return OwnerName(m_search.isPull); }
    static const char* OwnerName(bool isPull) { return isPull ? "PlayChannel" : "PublishChannel"; }
    Ticket MakeTicket(const QueryPtr& query) const {
        return {query, m_alive, m_search.eventSeq, m_search.isPull};
    }
    QueryPtr FindAsker(const Ticket& ticket) const;  // of dispatch; null: nobody waits any more

    bool TakeKnownServers();
    bool AskDispatch(const QueryPtr& query);
    void AskHttpDns(const QueryPtr& query);
    void LookUpHosts(const QueryPtr& query);
    void CountAnswer(const QueryPtr& query);
    void Finish(const QueryPtr& query);
    void AddLocalAddresses();
    void LimitWait(const QueryPtr& query);
    bool HasAddress() const;

    StreamInfo& m_stream;
    Search m_search;
    QueryPtr m_query;  // null: nobody waits. Answers hold it weakly
    const std::shared_ptr<char> m_alive = std::make_shared<char>();
};

}  // namespace VUMO::AV
