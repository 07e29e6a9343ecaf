// Which records the AV layer has started, by engine channel. An end is reported by the engine after
// its record was stopped, when the channel may already record something else: every record keeps an
// entry of its own until its end is known. Used on "mt".
#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <optional>
#include <string>

namespace VUMO::AV {

class RecordTable {
public:
    struct End {
        std::string path;
        int reason = 0;
    };

    // False: the channel still records, and nothing changed.
    bool Start(int channel, const std::string& path);
    // The number of the record that now ends; 0 when the channel records nothing.
    uint64_t Stop(int channel, int reason);
    // A record's end. `path` finds it: of several with that path the one that was stopped first.
    // An empty path means the newest. Nothing for an unknown one.
    std::optional<End> TakeEnd(int channel, const std::string& path, int reason);
    // The end of this record will not be heard of.
    void Forget(int channel, uint64_t record);

    bool HasEntry(int channel) const { return m_channels.count(channel) > 0; }
    void Clear() { m_channels.clear(); }

private:
    struct Entry {
        uint64_t id = 0;
        std::string path;
        bool isRecording = true;
        int reason = 0;  // given to Stop()
    };
    using Entries = std::list<Entry>;  // oldest first; at most the last one records

    std::map<int, Entries> m_channels;
    uint64_t m_lastId = 0;
};

}  // namespace VUMO::AV
