#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "base/wake_event.h"

namespace AVE {

using HostAddresses = std::vector<std::string>;

// Asks the system's resolver; may take as long as the slowest name server.
HostAddresses LookUpHost(const std::string& host);

// The IPv4 addresses of a host, at most 9, in the resolver's order; none when it can't be
// resolved. An address resolves to itself. Names are looked up on a thread that is left behind
// when "cancelled" is set and "wake" signalled, so that a slow name server holds nobody up.
HostAddresses ResolveIpv4(const std::string& host, CWakeEvent& wake,
                          const std::atomic<bool>& cancelled,
                          std::function<HostAddresses(const std::string&)> lookUp = LookUpHost);

}  // namespace AVE
