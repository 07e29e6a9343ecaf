/*
 * Answers name questions from a locked map of domains, each with resolver and configured
 * addresses, and keeps it fresh. Questions start look-ups whose results come back through the
 * callback given in the constructor; callers wait only if there is nothing usable yet. Failed
 * connections raise an address's failure count, and a timer probes such addresses until one
 * success sets the count back to zero. Another timer looks up every remembered name again. The
 * mutex isn't recursive, so look-ups and probes are started only after it has been released.
 */
#include "av/dispatch/local_dns_cache.h"

#include <algorithm>
#include <ctime>

#include "av/net/net_monitor.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/service_values.h"
#include "av/settings/task_runner.h"
#include "base/log.h"
#include "base/names.h"
#include "base/task_io.h"

namespace VUMO::AV {

namespace {

constexpr char kTag[] = "DNSCache";

constexpr unsigned kRefreshTimer = 0xffff0000;
constexpr unsigned kDetectTimer = 0xffff0001;
constexpr unsigned kRefreshMs = 180000;
constexpr unsigned kDetectMs = 30000;
// Counts only domains without configured addresses; the others are never pushed out.
constexpr size_t kMaxNames = 256;

unsigned FamilyOf(const std::string& ip) {
    return ip.find(':') == std::string::npos ? 2 : 10;
}

bool IsLiteral(const std::string& host) {
    return vumonet_inet_pton4(host.c_str()) || vumonet_inet_pton6(host.c_str());
}

// Detection ports alternate, since a server may block one of them.
uint16_t DetectPort(const IpLine& line) {
    // Every failed probe raises the count and so moves on to another choice: counts 2 to 5 use the
    // port that failed, 6 uses 80, 7 uses 443, and 8 the failed port again.
    switch (line.failCount % 6) {
        case 0:
            return 80;
        case 1:
            return 443;
        default:
            return line.failPort;
    }
}

}  // namespace

LocalDNSCache::LocalDNSCache()
    : m_lookups([this](const std::string& domain, const HostAddresses& answer) {
          // An empty answer leaves the old addresses in place and only sets the mark. For a domain
          // that has no item yet, it leaves no trace at all.
          UpdateDnsLine(domain, answer);
          SetLookupUseless(domain, answer.empty());
      }) {}
LocalDNSCache::~LocalDNSCache() = default;

bool LocalDNSCache::Init() {
    // The configured domain may carry a port; names are resolved without one.
    const std::string domain = GetSetting().GetFlexibleDomain();
    // Without a colon, find gives npos and substr keeps the whole name. An empty backup address is
    // filtered out further on and changes nothing.
    UpdateBackupLine(domain.substr(0, domain.find(':')), {GetServiceValues().backupAddress});
    PostToMainTask([this] {
        SetTask(GetMainTask());
        SetTimer(kRefreshMs, kRefreshTimer, false);
        SetTimer(kDetectMs, kDetectTimer, false);
    });
    return true;
}

bool LocalDNSCache::Uninit() {
    // Only the timers end; what is cached stays and can still be asked for.
    PostToMainTask([this] { KillTimer(kAllTimers); });
    return true;
}

HostAddresses LocalDNSCache::DNSResolve(const std::string& domain, bool* isFromCache) {
    if (isFromCache) *isFromCache = false;
    if (domain.empty()) return {};
    if (IsLiteral(domain)) {
        // Literals need no look-up and get no item here; they count as cached.
        if (isFromCache) *isFromCache = true;
        return {{domain, FamilyOf(domain)}};
    }

    HostAddresses answer;
    bool isHit = false, mustWait = true;
    {
        std::lock_guard lock(m_mutex);
        if (const auto item = m_items.find(domain); item != m_items.end()) {
            item->second.lastAsked = ++m_askCount;
            // Only resolver lines make a hit. An answer made of configured addresses alone is
            // reported as not from the cache.
            isHit = !item->second.dns.Lines().empty();
            // A resolver that is of no help isn't waited for again while there is another answer.
            mustWait =
                !isHit && (!item->second.isLookupUseless || item->second.backup.Lines().empty());
            if (!mustWait) answer = item->second.Answer();  // the look-up below is for the next one
        }
    }
    if (!mustWait) {
        // Started after the lock is released, since the look-up's callback takes the same mutex.
        m_lookups.Start(domain);
    } else {
        TV_LOG(ESYSLOG_NOTICE,
               "[LocalDNSCache::DNSResolve], CACHE MISSED, domain: %s, going to DO SYNC DNS lookup",
               domain.c_str());
        if (!m_lookups.StartAndWait(domain)) {
            // Lets the next question use the backup without waiting. A late answer with addresses
            // takes the mark back through the callback.
            SetLookupUseless(domain, true);
            TV_LOG(ESYSLOG_WARNING,
                   "[LocalDNSCache::DNSResolve], DoLocalDNSResolve domain:%s timeout",
                   domain.c_str());
        }
        std::lock_guard lock(m_mutex);
        // Searched anew, because the lock was free during the wait and the item may have been
        // added or erased meanwhile.
        const auto item = m_items.find(domain);
        if (item != m_items.end()) {
            item->second.Dump("[LocalDNSCache::DNSResolve]", domain);
            answer = item->second.Answer();
        } else {
            TV_LOG(ESYSLOG_ERROR, "[LocalDNSCache::DNSResolve], not find domain:%s",
                   domain.c_str());
        }
    }
    TV_LOG(ESYSLOG_NOTICE, "[LocalDNSCache::DNSResolve], domain:%s, isFromCache:%s, size:%d",
           domain.c_str(), BoolToString(isHit), int(answer.size()));
    if (isFromCache) *isFromCache = isHit;
    return answer;
}

HostAddresses LocalDNSCache::GetKnown(const std::string& domain) {
    if (domain.empty()) return {};
    if (IsLiteral(domain)) return {{domain, FamilyOf(domain)}};
    // Started even if the name is known, which refreshes it for later questions. It comes before
    // the lock for the callback's sake.
    m_lookups.Start(domain);
    std::lock_guard lock(m_mutex);
    const auto item = m_items.find(domain);
    if (item == m_items.end()) return {};
    // Being asked here protects a name from being forgotten just as DNSResolve does.
    item->second.lastAsked = ++m_askCount;
    return item->second.Answer();
}

void LocalDNSCache::PreResolve(const std::string& domain) {
    TV_LOG(ESYSLOG_NOTICE, "[LocalDNSCache::PreResolve] %s", domain.c_str());
    if (domain.empty()) {
        TV_LOG(ESYSLOG_WARNING, "[LocalDNSCache::PreResolve] domain length is 0");
        return;
    }
    // No item is made until addresses arrive, and the name's age isn't touched.
    if (!IsLiteral(domain)) m_lookups.Start(domain);
}

void LocalDNSCache::SetLookupUseless(const std::string& domain, bool isUseless) {
    std::lock_guard lock(m_mutex);
    const auto item = m_items.find(domain);
    // A domain without an item is left alone: marking it would add an item with no address.
    if (item != m_items.end()) item->second.isLookupUseless = isUseless;
}

void LocalDNSCache::UpdateDnsLine(const std::string& domain, const HostAddresses& answer) {
    TV_LOG(ESYSLOG_NOTICE, "[LocalDNSCache::UpdateDnsLine]");
    UpdateLines(domain, false, answer);
}

void LocalDNSCache::UpdateBackupLine(const std::string& domain,
                                     const std::vector<std::string>& ips) {
    if (domain.empty()) return;
    HostAddresses answer;
    // If nothing but empty strings is given, the former backup stays; taking it away needs
    // ForgetBackupLine.
    for (const std::string& ip : ips)
        if (!ip.empty()) answer.push_back({ip, FamilyOf(ip)});
    TV_LOG(ESYSLOG_NOTICE, "[LocalDNSCache::UpdateBackupLine]");
    UpdateLines(domain, true, answer);
}

void LocalDNSCache::ForgetBackupLine(const std::string& domain) {
    std::lock_guard lock(m_mutex);
    // The item itself stays with its resolver lines, but from now on it counts towards the limit
    // and can be forgotten.
    if (const auto item = m_items.find(domain); item != m_items.end()) item->second.backup.Clear();
}

void LocalDNSCache::UpdateLines(const std::string& domain, bool isBackup,
                                const HostAddresses& answer) {
    if (answer.empty()) return;  // what was known may still be right
    std::lock_guard lock(m_mutex);
    const auto [entry, isNew] = m_items.try_emplace(domain);
    DnsCacheItem& item = entry->second;
    if (isNew) {
        // Gives a new item the highest number, so that it isn't the one ForgetOldest picks.
        item.lastAsked = ++m_askCount;
        TV_LOG(ESYSLOG_NOTICE, "[LocalDNSCache::GetDnsCacheItem] is new dns item, domain:%s",
               domain.c_str());
    }
    IpLines& lines = isBackup ? item.backup : item.dns;
    TV_LOG(ESYSLOG_NOTICE,
           "[LocalDNSCache::UpdateLines] domain: %s, ip count: %u, first ip: %s, type: %d",
           domain.c_str(), unsigned(answer.size()), answer.front().text.c_str(),
           int(answer.front().family));
    // Must come before ForgetOldest: a new configured domain already has its backup lines then and
    // isn't counted. Otherwise it could push out another name.
    lines.Update(answer);
    if (isNew) ForgetOldest();
    TV_LOG(ESYSLOG_NOTICE, "[LocalDNSCache::Dump] cache size:%d", int(m_items.size()));
}

// Streams and redirects bring ever new names, and each is looked up again every few minutes.
void LocalDNSCache::ForgetOldest() {
    // The caller holds the lock. At most one item goes for each new one: the 257th name without a
    // backup pushes out the one with the lowest lastAsked. A count above the limit also means that
    // oldest was set, so erase never gets end().
    auto oldest = m_items.end();
    size_t count = 0;
    for (auto item = m_items.begin(); item != m_items.end(); ++item) {
        if (!item->second.backup.Lines().empty()) continue;
        ++count;
        if (oldest == m_items.end() || item->second.lastAsked < oldest->second.lastAsked)
            oldest = item;
    }
    if (count > kMaxNames) m_items.erase(oldest);
}

void LocalDNSCache::OnTimer(unsigned id) {
    // Without a network, look-ups and probes would fail whatever the address, so this round is
    // left out; the timers go on.
    if (!GetSetting().IsNetworkConnected()) {
        TV_LOG(ESYSLOG_WARNING, "[LocalDNSCache::OnTimer] no network connection.");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[LocalDNSCache::OnTimer] Timer %x", id);
    if (id == kRefreshTimer) RefreshAll();
    if (id == kDetectTimer) DetectUnreachableIp();
}

void LocalDNSCache::RefreshAll() {
    std::vector<std::string> domains;
    {
        std::lock_guard lock(m_mutex);
        // Names are copied so that the look-ups can start without the lock. lastAsked stays as it
        // is, so refreshing alone doesn't keep a name from being forgotten.
        for (const auto& [domain, item] : m_items) domains.push_back(domain);
    }
    for (const std::string& domain : domains) m_lookups.Start(domain);
}

void LocalDNSCache::DetectUnreachableIp() {
    struct Probe {
        std::string domain;
        BASE::NetDetectRequest request;
    };
    // Collected first: a probe may answer at once and come back for the lock.
    std::vector<Probe> probes;
    {
        std::lock_guard lock(m_mutex);
        for (const auto& [domain, item] : m_items) {
            for (const IpLine& line : item.LinesToDetect()) {
                const uint16_t port = DetectPort(line);
                TV_LOG(ESYSLOG_NOTICE,
                       "[LocalDNSCache::DetectUnreachableIp] start detect domain: %s, ip: %s, "
                       "fail count: %u, fail port: %u, detect port: %u",
                       domain.c_str(), line.ip.c_str(), line.failCount, line.failPort, port);
                // The host is already an address, hence no resolving. The domain goes along
                // because the result has to find its item again.
                probes.push_back({domain, {.host = line.ip, .port = port, .resolve = false}});
            }
        }
    }
    BASE::NetMonitor* const monitor = BASE::GetNetMonitor();
    if (!monitor) return;
    for (const Probe& probe : probes)
        monitor->StartDetect(&probe.request, [this, domain = probe.domain](const auto& result) {
            OnNetDetectResult(domain, result);
        });
}

void LocalDNSCache::OnNetDetectResult(const std::string& domain,
                                      const BASE::NetDetectResult& result) {
    TV_LOG(ESYSLOG_NOTICE,
           "[LocalDNSCache::OnNetDetectResult], network is %s, %s domain:%s, server:%s:%u, "
           "detect seq:%llu",
           result.isReachable ? "reachable" : "unreachable", result.netDetectType.c_str(),
           domain.c_str(), result.host.c_str(), result.port,
           static_cast<unsigned long long>(result.seq));
    {
        std::lock_guard lock(m_mutex);
        // A result with the number of the one before it is dropped, so that one probe can't count
        // twice.
        if (result.seq == m_lastDetectSeq) {
            TV_LOG(ESYSLOG_ERROR,
                   "[LocalDNSCache::OnNetDetectResult], ignore this detect result, same detect "
                   "seq");
            return;
        }
        m_lastDetectSeq = result.seq;
    }
    // The block above has released the lock because UpdateIp takes it again. The change runs for
    // the resolver's line and the backup's, each with its own count.
    UpdateIp(domain, result.ip, [&](IpLine& line) {
        if (result.isReachable) {
            line.failCount = 0;
            line.firstFailTime = 0;
            return true;
        }
        // Without any network the address isn't to blame.
        if (!result.isConnected) return false;
        // The line was set back to reachable after the probe began. A probe may prolong a failure
        // but never begins one; only a failed connection does that.
        if (line.failCount == 0) {
            TV_LOG(ESYSLOG_ERROR,
                   "[LocalDNSCache::OnNetDetectResult], ignore this unreachable result, fail "
                   "count reset");
            return false;
        }
        // Moves the line further back and makes DetectPort choose anew next time.
        ++line.failCount;
        return true;
    });
}

bool LocalDNSCache::IsReachable(const std::string& domain) {
    std::lock_guard lock(m_mutex);
    const auto item = m_items.find(domain);
    // Nothing known counts as reachable, here and for an item without lines: only recorded
    // failures speak against a host.
    if (item == m_items.end()) return true;
    const IpLines &dns = item->second.dns, &backup = item->second.backup;
    return dns.ReachableCount() + backup.ReachableCount() > 0 ||
           dns.Lines().size() + backup.Lines().size() == 0;
}

void LocalDNSCache::HandleHttpRequestError(const std::string& domain, const std::string& ip,
                                           uint16_t port) {
    TV_LOG(ESYSLOG_NOTICE, "[LocalDNSCache::HandleHttpRequestError] domain: %s, ip: %s, port: %u",
           domain.c_str(), ip.c_str(), port);
    // An IPv6 address comes as the URL has it.
    const bool isBracketed = ip.size() > 2 && ip.front() == '[' && ip.back() == ']';
    // Literals get an item when they fail, so that their failures are remembered and probed too.
    if (IsLiteral(domain) && IsReachable(domain))
        UpdateDnsLine(domain, {{domain, FamilyOf(domain)}});
    // Lines are kept without brackets, so "[::1]" is searched as "::1". Without that, no line
    // would match and the failure would be lost.
    UpdateIp(domain, isBracketed ? ip.substr(1, ip.size() - 2) : ip, [port](IpLine& line) {
        ++line.failCount;
        line.failPort = port;
        // Set by the first failure only, so later ones keep the start of the row until a
        // successful probe sets it to 0.
        if (line.firstFailTime == 0) line.firstFailTime = time(nullptr);
        return true;
    });
}

void LocalDNSCache::UpdateIp(const std::string& domain, const std::string& ip,
                             const std::function<bool(IpLine&)>& change) {
    TV_LOG(ESYSLOG_NOTICE, "[LocalDNSCache::UpdateIp] domain:%s, ip:%s", domain.c_str(),
           ip.c_str());
    // Held while the change runs, so the change must not call anything here that locks.
    std::lock_guard lock(m_mutex);
    const auto item = m_items.find(domain);
    if (item == m_items.end()) {
        TV_LOG(ESYSLOG_ERROR, "[LocalDNSCache::UpdateIp] not find domain:%s", domain.c_str());
        return;
    }
    if (!item->second.dns.Change(ip, change))
        TV_LOG(ESYSLOG_ERROR, "[LocalDNSCache::UpdateIp] %s lines not find ip:%s", "dns",
               ip.c_str());
    // An address may stand in both lists, and both must learn of the failure, or Answer would
    // still offer it from the other one. A miss is normal here and isn't logged.
    item->second.backup.Change(ip, change);
}

void LocalDNSCache::CleanCache() {
    TV_LOG(ESYSLOG_NOTICE, "[LocalDNSCache::CleanCache] enter.");
    std::lock_guard lock(m_mutex);
    // Domains with a backup stay, with the failure counts of their configured addresses. Their
    // resolver lines go, so the next DNSResolve waits for a fresh look-up.
    std::erase_if(m_items, [](const auto& entry) { return entry.second.backup.Lines().empty(); });
    for (auto& [domain, item] : m_items) {
        item.dns.Clear();
        item.isLookupUseless = false;  // its resolver may be a better one
    }
}

}  // namespace VUMO::AV
