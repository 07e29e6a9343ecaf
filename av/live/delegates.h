// What the AV layer gives the layers above it, and no application: its main task thread, notices
// about the service, and name look-ups through its cache.
#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "av/live/fragile_resource_setter.h"

class CVUMOTaskIO;

namespace VUMO::PRIVATE {

// Needs the AV object. The task lives as long as that object.
CVUMOTaskIO* GetMainTask();

// An empty function clears the delegate: it is not called any more once the setter has returned.
// A delegate must not set or clear one of its own kind.
void SetOnInitDoneDelegate(const std::function<void(int error)>& fn);
void SetOnDomainNameUpdatedDelegate(
    const std::function<void(std::string main, std::string backup, bool https)>& fn);
void SetOnCACertUpdatedDelegate(const std::function<void(std::string certificate)>& fn);
void SetOnNetTypeChangedDelegate(const std::function<void(int netType)>& fn);

// Looks the host up ahead of use and returns at once.
void PreResolve(const std::string& host);
// Address and line type of each address; empty when there is none. May wait for a look-up, so never
// on the main task thread. `fromCache` may be null.
std::vector<std::pair<std::string, int>> DNSResolve(const std::string& host, bool* fromCache);

}  // namespace VUMO::PRIVATE
