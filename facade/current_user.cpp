/*
 * Holds one user's ID and name under a mutex. Set() checks a pair and replaces the former one
 * whole; GetOrMakeUp() fills in a pair when a text is empty and stores it, so later calls return
 * the same user until Set() succeeds again.
 */
#include "facade/current_user.h"

#include <unistd.h>

#include <cstring>
#include <random>

#include "base/ids.h"
#include "base/time_util.h"
#include "facade/log.h"
#include "tivora/room_types.h"

namespace VUMO::TIVORA {

static constexpr char kTag[] = "TVImpl";

bool CurrentUser::Set(const char* userID, const char* userName) {
    if (!userID || !userName) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::SetUser] userID or userName is null");
        return false;
    }
    if (strchr(userID, ' ')) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::SetUser] userID contain empty character");
        return false;
    }
    // A text exactly as long as its field is refused too, since the closing zero would not fit.
    // Empty texts pass.
    if (strlen(userID) >= sizeof(ROOM::VumoUser::userID) ||
        strlen(userName) >= sizeof(ROOM::VumoUser::userName)) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::SetUser] userID or userName is too long");
        return false;
    }
    std::lock_guard lock(m_mutex);
    m_names = {userID, userName};
    return true;
}

std::string CurrentUser::GetID() {
    std::lock_guard lock(m_mutex);
    return m_names.id;
}

CurrentUser::Names CurrentUser::GetOrMakeUp(unsigned appID) {
    std::lock_guard lock(m_mutex);
    // One empty text replaces both: after Set("", "x") the name x is lost as well.
    if (m_names.id.empty() || m_names.name.empty()) {
        std::random_device random;
        const auto number = [&] { return std::to_string(random() & 0x7fffffff); };
        m_names.id = std::to_string(appID) + "_" + number() + "_" +
                     std::to_string(GetCurrentTimeMs()) + "_" + std::to_string(getpid()) + "_" +
                     std::to_string(NextGlobalSeq());
        m_names.name = m_names.id;
    }
    return m_names;
}

}  // namespace VUMO::TIVORA
