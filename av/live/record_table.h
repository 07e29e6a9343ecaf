// Which records the AV layer has started, by engine channel. An end is reported by the engine after
// its record was stopped, when the channel may already record something else: every record keeps an
// entry of its own until its end is known. Used on "mt".
#pragma once

#include <list>
#include <map>
#include <optional>
#include <string>

namespace VUMO::AV {

class RecordTable {
public:
    struct Entry {
        std::string path;
        int reason = 0;  // given to Stop()
        bool isRecording = true;
    };

    // False: the channel still records, and nothing changed.
    bool Start(int channel, const std::string& path);
    // False: the channel records nothing.
    bool Stop(int channel, int reason);
    void StopAll();  // the engine ends them itself

    bool Has(int channel) const { return m_channels.count(channel) > 0; }
    bool IsRecording(const std::string& path) const;
    // Also of a record that was stopped, until its end is taken.
    bool Uses(int channel, const std::string& path) const;

    // Removes the record that has ended. Of several with that path it is the one stopped first; an
    // empty path means the newest. Nothing for an unknown one.
    std::optional<Entry> TakeEnd(int channel, const std::string& path);

    void Clear() { m_channels.clear(); }

private:
    using Entries = std::list<Entry>;  // oldest first, never empty; only the last one may record

    std::map<int, Entries> m_channels;
};

}  // namespace VUMO::AV
