/*
 * Wraps thread creation so that a failed start gives an empty handle instead of an exception.
 */
#include "engine/framework/named_thread.h"

#include <pthread.h>

#include <system_error>
#include <utility>

#include "engine/framework/log.h"

namespace AVE {

std::thread StartNamedThread(const std::string& name, std::function<void()> body) {
    try {
        // Linux takes at most 15 characters plus the terminating zero and refuses longer names.
        return std::thread([name = name.substr(0, 15), body = std::move(body)] {
            pthread_setname_np(pthread_self(), name.c_str());
            body();
        });
    } catch (const std::system_error& error) {
        Log("[ERROR] thread: cannot start %s: %s\n", name.c_str(), error.what());
        return {};
    }
}

}  // namespace AVE
