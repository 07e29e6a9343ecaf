/*
 * Keeps a domain's resolver and configured addresses in two lists ordered by failure count, and
 * makes from them the answer that a client gets. Each update or effective change ends in a sort,
 * so failed lines stand behind reachable ones; the next update and the order of the answer both
 * rest on that. Choosing an answer and choosing what to probe read both lists, the resolver's
 * first. Nothing here locks, so the caller must hold a lock around each call.
 */
#include "av/dispatch/ip_lines.h"

#include <algorithm>

#include "base/log.h"

namespace VUMO::AV {

static constexpr char kTag[] = "DNSCache";

size_t IpLines::ReachableCount() const {
    return size_t(std::count_if(m_lines.begin(), m_lines.end(),
                                [](const IpLine& line) { return line.failCount == 0; }));
}

void IpLines::Update(const HostAddresses& answer) {
    std::vector<IpLine> former;
    // Taking the old list out whole means that an address missing from the new answer is dropped
    // together with its failures.
    former.swap(m_lines);
    // The failed ones stand at the end.
    const auto failed = std::ranges::find_if(former, &IpLine::failCount);
    if (failed != former.end())
        TV_LOG(ESYSLOG_NOTICE,
               "[LocalDNSCache::UpdateLines] find unreachable ip: %s in %s lines, total cnt: %d",
               failed->ip.c_str(), m_name, int(former.end() - failed));
    for (const ResolvedAddress& address : answer) {
        if (address.text.empty()) continue;
        // Only failed lines are carried over, with count, port and time; a reachable one is made
        // anew in the answer's order. If A has failed twice and B is reachable, the answer A, B, C
        // ends up as B, C, A.
        const auto known = std::find_if(former.begin(), former.end(), [&](const IpLine& line) {
            return line.failCount > 0 && line.ip == address.text;
        });
        if (known != former.end()) {
            TV_LOG(ESYSLOG_NOTICE, "[LocalDNSCache::UpdateLines] copy unreachable ip: %s",
                   known->ip.c_str());
            m_lines.push_back(*known);
        } else {
            m_lines.push_back({.ip = address.text, .family = address.family});
        }
    }
    Sort();
}

bool IpLines::Change(const std::string& ip, const std::function<bool(IpLine&)>& change) {
    const auto line = std::find_if(m_lines.begin(), m_lines.end(),
                                   [&](const IpLine& known) { return known.ip == ip; });
    if (line == m_lines.end()) return false;
    // A change that returns false must have left the line as it was, since the sort is skipped.
    // The result is still true because the address was found.
    if (!change(*line)) {
        TV_LOG(ESYSLOG_NOTICE, "[LocalDNSCache::UpdateIp] not need update %s lines", m_name);
        return true;
    }
    // Sorting moves the lines about, so the iterator may stand for another address from here on.
    Sort();
    TV_LOG(ESYSLOG_NOTICE, "[LocalDNSCache::UpdateIp] update %s lines ip", m_name);
    Dump();
    return true;
}

void IpLines::Clear() {
    TV_LOG(ESYSLOG_NOTICE, "[IpLines::Clear]");
    m_lines.clear();
}

void IpLines::Sort() {
    // Stable, so that lines with equal counts keep the order in which the resolver gave them.
    std::stable_sort(m_lines.begin(), m_lines.end(),
                     [](const IpLine& a, const IpLine& b) { return a.failCount < b.failCount; });
}

void IpLines::Dump() const {
    TV_LOG(ESYSLOG_NOTICE,
           "[IpLines::Dump] %s lines count:%lu, reachable count:%lu, unreachable count:%lu", m_name,
           static_cast<unsigned long>(m_lines.size()), static_cast<unsigned long>(ReachableCount()),
           static_cast<unsigned long>(UnreachableCount()));
}

HostAddresses DnsCacheItem::Answer() const {
    // Both lists count together: one reachable backup line is enough to hold back the failed
    // resolver lines. With dns A(0), B(2) and backup A(0), C(0) the answer is A, C.
    const bool hasReachable = dns.ReachableCount() + backup.ReachableCount() > 0;
    HostAddresses answer;
    for (const IpLines* lines : {&dns, &backup}) {
        for (const IpLine& line : lines->Lines()) {
            if (std::any_of(answer.begin(), answer.end(), [&](const ResolvedAddress& address) {
                    return address.text == line.ip;
                })) {
                TV_LOG(ESYSLOG_NOTICE,
                       "[LocalDNSCache::DNSResolve], ignore %s line:%s, exist same line",
                       lines->Name(), line.ip.c_str());
                continue;
            }
            if (line.failCount > 0 && hasReachable) {
                TV_LOG(ESYSLOG_ERROR, "[LocalDNSCache::DNSResolve], ignore %s line:%s, fail cnt:%d",
                       lines->Name(), line.ip.c_str(), int(line.failCount));
                continue;
            }
            answer.push_back({line.ip, line.family});
        }
    }
    return answer;
}

std::vector<IpLine> DnsCacheItem::LinesToDetect() const {
    std::vector<IpLine> found;
    for (const IpLines* lines : {&dns, &backup}) {
        // Judged for each list by itself: two reachable lines are enough to leave its failed ones
        // unprobed, one or none is not.
        if (lines->ReachableCount() > 1) continue;
        for (const IpLine& line : lines->Lines())
            if (line.failCount > 0 && std::ranges::count(found, line.ip, &IpLine::ip) == 0)
                found.push_back(line);
    }
    return found;
}

void DnsCacheItem::Dump(const std::string& header, const std::string& domain) const {
    TV_LOG(ESYSLOG_NOTICE, "%s", header.c_str());
    TV_LOG(ESYSLOG_NOTICE, "[DnsCacheItem::Dump] domain:%s", domain.c_str());
    dns.Dump();
    backup.Dump();
}

}  // namespace VUMO::AV
