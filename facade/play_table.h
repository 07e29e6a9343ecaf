// Which stream each play channel carries, and what is recorded of it. On "mt", but for StreamIDOf()
// and GivenID().
//
// The application may add parameters to a stream ID, "stream?parameters". The AV layer names the
// stream without them, so both mean one stream here; reports carry the text that was given.
#pragma once

#include <chrono>
#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace VUMO::TIVORA {

struct PlayState {
    enum class Phase { Free, Requested, Started };

    const int channel;
    Phase phase = Phase::Free;
    std::string streamID;  // as the application gave it
    std::string params;
    std::string recordPath;  // empty: not recorded
    int recordType = 0;      // a MuxerStreamType
    int mixType = 0;         // of the mixed record that it is an input of; 0: of none
    int videoLayer = -1;
    int place = 0;  // the lowest that was free; of a mix's inputs in one layer the higher is above
    // By the application, until the stream's first record begins. Nothing: as something needs it.
    struct Switches {
        std::optional<bool> audio;
        std::optional<bool> video;
        std::optional<int> videoLayer;
    } switches;
    bool isBrokenOff = false;    // and tried again
    bool hasSnapshot = false;    // one is to come
    bool isForSnapshot = false;  // nobody else has asked for the play
    unsigned request = 0;        // a number for each use of the channel
    std::chrono::steady_clock::time_point freed;
    bool isHeard = false;  // what the AV layer reports now is about this play, not a former one

    bool IsRecorded() const { return !recordPath.empty(); }
    bool IsMixed() const { return mixType != 0; }
};

// What the AV layer calls the stream.
std::string AVStreamID(const std::string& streamID);

class PlayTable {
public:
    explicit PlayTable(int channelCount);

    // References stay valid; the entry behind one is the caller's until it is freed.
    std::vector<PlayState>& All() { return m_plays; }
    PlayState* Find(const std::string& streamID);  // null: not played
    // Null: all taken. The lowest channel that has rested: media of its former stream may still
    // come out of its decoders. Not each in turn, since each keeps memory once it has decoded.
    PlayState* Assign(const std::string& streamID, const std::string& params);
    void Free(PlayState& play);
    // The application names the stream in another way now.
    void Rename(PlayState& play, const std::string& streamID);

    // Any thread. Empty for a free channel, or none.
    std::string StreamIDOf(int channel) const;
    // The application's text for a stream of the AV layer's, also for a while after its play.
    std::string GivenID(const std::string& avStreamID) const;

private:
    void SetGivenID(const std::string& streamID);  // with the lock held

    std::vector<PlayState> m_plays;
    unsigned m_requests = 0;
    mutable std::mutex m_mutex;          // what StreamIDOf() and GivenID() read
    std::deque<std::string> m_givenIDs;  // those with parameters, the newest first
};

}  // namespace VUMO::TIVORA
