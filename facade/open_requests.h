// Requests between users that wait for an answer. The application knows each by its number, the
// room by its request ID. Only on "mt".
#pragma once

#include <algorithm>
#include <map>
#include <string>

namespace VUMO::TIVORA {

// Room for a request ID of the room's.
constexpr unsigned kRequestIDSize = 148;

template <class Details>
class OpenRequests {
public:
    struct Request {
        int seq = 0;
        std::string id;
        Details details;
    };

    // Replaces one of the same ID: a peer who starts anew counts from 1 again. Nobody has to
    // answer, so that the oldest goes when there are too many.
    void Add(int seq, const std::string& id, Details details) {
        Erase(Find(id));
        m_requests[seq] = {seq, id, std::move(details)};
        if (m_requests.size() > kMax) m_requests.erase(m_requests.begin());
    }

    // Null: there is none, or no more.
    Request* Find(int seq) {
        const auto found = m_requests.find(seq);
        return found == m_requests.end() ? nullptr : &found->second;
    }
    Request* Find(const std::string& id) {
        const auto found = std::find_if(m_requests.begin(), m_requests.end(),
                                        [&](const auto& entry) { return entry.second.id == id; });
        return found == m_requests.end() ? nullptr : &found->second;
    }

    void Erase(const Request* request) {
        if (request) m_requests.erase(request->seq);
    }
    void Clear() { m_requests.clear(); }

private:
    static constexpr size_t kMax = 1000;

    std::map<int, Request> m_requests;
};

}  // namespace VUMO::TIVORA
