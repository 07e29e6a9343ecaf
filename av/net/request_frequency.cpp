/*
 * Keeps the start times of admitted requests for each URL path, and refuses a request while too
 * many of them lie within the window.
 */
#include "av/net/request_frequency.h"

#include "base/log.h"

namespace VUMO::BASE {

static constexpr char kTag[] = "HttpCenter";

bool RequestFrequency::ShouldControl(const std::string& url, int threshold, uint64_t nowMs) {
    const std::string path = url.substr(0, url.find('?'));
    if (path.empty()) return false;

    // Times are in ascending order, so the first one still in the window ends the loop. One
    // exactly 60000 ms old stays.
    const auto expire = [nowMs](std::deque<uint64_t>& starts) {
        while (!starts.empty() && starts.front() + kWindowMs < nowMs) starts.pop_front();
    };
    // Some paths carry stream names: without this the table would grow for as long as we run.
    if (m_prunedMs + kWindowMs < nowMs) {
        m_prunedMs = nowMs;
        for (auto entry = m_starts.begin(); entry != m_starts.end();) {
            expire(entry->second);
            entry = entry->second.empty() ? m_starts.erase(entry) : std::next(entry);
        }
    }

    const auto [entry, isNew] = m_starts.try_emplace(path);
    std::deque<uint64_t>& starts = entry->second;
    expire(starts);
    if (!isNew)
        TV_LOG(ESYSLOG_NOTICE,
               "[CVumoHttpCenter::ShouldControlRequestFrequence] url: %s vectorSize: %d, "
               "threshold: %d",
               path.c_str(), static_cast<int>(starts.size()), threshold);
    // Checked before this request is added: with a threshold of 2, three requests find 0, 1 and 2
    // and pass, the fourth finds 3 and is refused.
    if (threshold > 0 && starts.size() > static_cast<size_t>(threshold)) return true;
    starts.push_back(nowMs);
    return false;
}

}  // namespace VUMO::BASE
