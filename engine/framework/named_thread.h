#pragma once

#include <functional>
#include <string>
#include <thread>

namespace AVE {

// Starts a thread under a name for debuggers and process lists, which show 15 characters.
// When the system has no thread left, that is logged and the result is not joinable.
std::thread StartNamedThread(const std::string& name, std::function<void()> body);

}  // namespace AVE
