/*
 * Keeps a fixed row of play channels and hands out a free one for each stream. Plays are looked up
 * by the AV layer's name, while the text with the application's parameters is kept apart and
 * outlives the play. One mutex covers the stream IDs and those texts for readers on other threads.
 */
#include "facade/play_table.h"

#include <algorithm>

#include "facade/log.h"

namespace VUMO::TIVORA {

// More than play at a time: a record may still close its file after its play.
static constexpr size_t kMaxGivenIDs = 64;
static constexpr std::chrono::seconds kRest{5};

std::string AVStreamID(const std::string& streamID) {
    return streamID.starts_with("file://") ? streamID : streamID.substr(0, streamID.find('?'));
}

PlayTable::PlayTable(int channelCount) {
    // Filled once and not grown afterwards, so pointers to entries stay valid and a channel's
    // number is also its index.
    m_plays.reserve(size_t(channelCount));
    for (int i = 0; i < channelCount; ++i) m_plays.push_back({.channel = i});
}

PlayState* PlayTable::Find(const std::string& streamID) {
    const auto found = std::find_if(m_plays.begin(), m_plays.end(), [&](const PlayState& play) {
        return play.phase != PlayState::Phase::Free &&
               AVStreamID(play.streamID) == AVStreamID(streamID);
    });
    return found == m_plays.end() ? nullptr : &*found;
}

PlayState* PlayTable::Assign(const std::string& streamID, const std::string& params) {
    PlayState* free = nullptr;
    const auto rested = std::chrono::steady_clock::now() - kRest;
    // Takes the first free channel and moves on only while the pick hasn't rested. With channels
    // 0, 1 and 2 freed 2, 4 and 10 seconds ago, it ends at 2. If none has rested, the one freed
    // longest ago wins.
    for (PlayState& play : m_plays)
        if (play.phase == PlayState::Phase::Free &&
            (!free || (free->freed > rested && play.freed < free->freed)))
            free = &play;
    if (!free) return nullptr;
    const auto isTaken = [&](int place) {
        return std::ranges::any_of(m_plays, [&](const PlayState& play) {
            return play.phase != PlayState::Phase::Free && play.place == place;
        });
    };
    // Has to run before the phase changes: a channel no longer free would match its own place at
    // every step, and the loop wouldn't end. Places 0 and 2 in use give 1.
    for (free->place = 0; isTaken(free->place);) ++free->place;
    std::lock_guard lock(m_mutex);
    SetGivenID(streamID);
    free->phase = PlayState::Phase::Requested;
    free->recordType = free->mixType = 0;
    free->videoLayer = -1;
    free->switches = {};
    free->isBrokenOff = free->hasSnapshot = free->isForSnapshot = false;
    free->streamID = streamID;
    free->params = params;
    free->request = ++m_requests;
    free->isHeard = false;
    return free;
}

void PlayTable::Free(PlayState& play) {
    constexpr char kTag[] = "Impl";
    TV_LOG(ESYSLOG_NOTICE, "[PlayState::Reset] enter");
    std::lock_guard lock(m_mutex);
    play.phase = PlayState::Phase::Free;
    play.freed = std::chrono::steady_clock::now();
    play.streamID.clear();
    play.params.clear();
    play.recordPath.clear();
}

void PlayTable::Rename(PlayState& play, const std::string& streamID) {
    std::lock_guard lock(m_mutex);
    SetGivenID(streamID);
    play.streamID = streamID;
}

std::string PlayTable::StreamIDOf(int channel) const {
    if (channel < 0 || size_t(channel) >= m_plays.size()) return "";
    std::lock_guard lock(m_mutex);
    return m_plays[size_t(channel)].streamID;
}

std::string PlayTable::GivenID(const std::string& avStreamID) const {
    std::lock_guard lock(m_mutex);
    for (const std::string& given : m_givenIDs)
        if (AVStreamID(given) == avStreamID) return given;
    return avStreamID;
}

void PlayTable::SetGivenID(const std::string& streamID) {
    const std::string avStreamID = AVStreamID(streamID);
    std::erase_if(m_givenIDs,
                  [&](const std::string& given) { return AVStreamID(given) == avStreamID; });
    // An ID without parameters only drops the older text, since GivenID() then falls back to the
    // AV layer's name.
    if (streamID == avStreamID) return;
    m_givenIDs.push_front(streamID);
    if (m_givenIDs.size() > kMaxGivenIDs) m_givenIDs.pop_back();
}

}  // namespace VUMO::TIVORA
