// Host names for "mt", which must not wait for a look-up: it serves every room and every callback.
#pragma once

#include <string>
#include <vector>

#include "av/dispatch/live_stream.h"
#include "av/settings/task_runner.h"

namespace VUMO::AV {

// Addresses as far as they are known.
std::vector<std::string> GetKnownIps(const std::string& host);

// True: every host is known. Otherwise `then` runs later, on "mt", once all were looked up, found
// or not, but after 2 s at the latest.
bool ResolveHosts(const std::vector<std::string>& hosts, Job then);

// Starts the look-ups of the hosts of a stream's URLs, so that a later play finds them done.
void PreResolveStream(const VumoLiveStream& stream);

}  // namespace VUMO::AV
