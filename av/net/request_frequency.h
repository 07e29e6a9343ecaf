// Protects the service from storms: counts the requests to each URL path in the last minute.
// Further tries of a request don't count, so that a short outage doesn't use up the minute. One
// thread.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <string>

namespace VUMO::BASE {

class RequestFrequency {
public:
    static constexpr uint64_t kWindowMs = 60000;

    // True: too many, don't send; such a request isn't counted. A threshold of n admits n + 1 in a
    // window, one of 0 or less any number. What follows "?" is no part of the path. The time is
    // the steady clock's: a wall clock set back would keep a path blocked until it has caught up.
    bool ShouldControl(const std::string& url, int threshold, uint64_t nowMs);

private:
    std::map<std::string, std::deque<uint64_t>> m_starts;  // by URL path, oldest first
    uint64_t m_prunedMs = 0;
};

}  // namespace VUMO::BASE
