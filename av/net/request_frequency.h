// Protects the service from retry storms: counts the tries of each URL path in the last minute.
// One thread.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <string>

namespace VUMO::BASE {

class RequestFrequency {
public:
    static constexpr uint64_t kWindowMs = 60000;

    // True: too many, don't send; such a try isn't counted. A threshold of n admits n + 1 tries in
    // a window, one of 0 or less any number. What follows "?" is no part of the path. The time is
    // the steady clock's: a wall clock set back would keep a path blocked until it has caught up.
    bool ShouldControl(const std::string& url, int threshold, uint64_t nowMs);

private:
    std::map<std::string, std::deque<uint64_t>> m_starts;  // by URL path, oldest first
    uint64_t m_prunedMs = 0;
};

}  // namespace VUMO::BASE
