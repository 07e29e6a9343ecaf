// Which stream each play channel carries, and what is recorded of it. Written on "mt" only; every
// operation but StreamIDOf() belongs there.
#pragma once

#include <mutex>
#include <string>
#include <vector>

namespace VUMO::TIVORA {

struct PlayState {
    enum class Phase { Free, Requested, Started };

    const int channel;
    Phase phase = Phase::Free;
    std::string streamID;
    std::string params;
    std::string recordPath;  // empty: not recorded
    unsigned request = 0;    // a number for each use of the channel
    bool isHeard = false;    // what the AV layer reports now is about this play, not a former one

    bool IsRecorded() const { return !recordPath.empty(); }
};

class PlayTable {
public:
    explicit PlayTable(int channelCount);

    // References stay valid; the entry behind one is the caller's until it is freed.
    std::vector<PlayState>& All() { return m_plays; }
    PlayState* Find(const std::string& streamID);  // null: not played
    // Null: all taken. Channels take turns: a record waits on "mt" until its channel's former file
    // is closed, and a disk may hang.
    PlayState* Assign(const std::string& streamID, const std::string& params);
    void Free(PlayState& play);

    // Any thread. Empty for a free channel, or none.
    std::string StreamIDOf(int channel) const;

private:
    std::vector<PlayState> m_plays;
    unsigned m_requests = 0;
    mutable std::mutex m_mutex;  // what StreamIDOf() reads
};

}  // namespace VUMO::TIVORA
