#include "facade/play_table.h"

#include <algorithm>

namespace VUMO::TIVORA {

PlayTable::PlayTable(int channelCount) {
    m_plays.reserve(size_t(channelCount));
    for (int i = 0; i < channelCount; ++i) m_plays.push_back({.channel = i});
}

PlayState* PlayTable::Find(const std::string& streamID) {
    const auto found = std::find_if(m_plays.begin(), m_plays.end(), [&](const PlayState& play) {
        return play.phase != PlayState::Phase::Free && play.streamID == streamID;
    });
    return found == m_plays.end() ? nullptr : &*found;
}

PlayState* PlayTable::Assign(const std::string& streamID, const std::string& params) {
    PlayState* free = nullptr;
    for (PlayState& play : m_plays)
        if (play.phase == PlayState::Phase::Free && (!free || play.request < free->request))
            free = &play;
    if (!free) return nullptr;
    std::lock_guard lock(m_mutex);
    free->phase = PlayState::Phase::Requested;
    free->streamID = streamID;
    free->params = params;
    free->request = ++m_requests;
    free->isHeard = false;
    return free;
}

void PlayTable::Free(PlayState& play) {
    std::lock_guard lock(m_mutex);
    play.phase = PlayState::Phase::Free;
    play.streamID.clear();
    play.params.clear();
    play.recordPath.clear();
}

std::string PlayTable::StreamIDOf(int channel) const {
    if (channel < 0 || size_t(channel) >= m_plays.size()) return "";
    std::lock_guard lock(m_mutex);
    return m_plays[size_t(channel)].streamID;
}

}  // namespace VUMO::TIVORA
