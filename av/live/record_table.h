// Which records the AV layer has started, by their numbers. An end is reported by the engine after
// its record was stopped, when the channel may already record something else: every record keeps
// its entry until its end is known.
//
// Used on "mt", but for what is marked otherwise.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace VUMO::AV {

class RecordTable {
public:
    struct Entry {
        int channel = 0;  // of the engine
        std::string path;
        bool isFile = true;  // or only a name
        std::string streamID;
        int reason = 0;  // given to Stop()
        bool isRecording = true;
    };

    // The record's number. Nothing: the channel still records, and nothing changed.
    std::optional<uint64_t> Start(Entry record);
    // False: the channel records nothing.
    bool Stop(int channel, int reason);
    void StopAll();  // the engine ends them itself

    bool Has(int channel) const;
    bool IsRecording(const std::string& path) const;  // into that file

    // Removes a record that has ended. Nothing for an unknown one.
    std::optional<Entry> TakeEnd(uint64_t record);
    void Clear();

    // Any thread. Whose record it is, also when its channel plays something else already. One that
    // was started before its play belongs to the first stream that its channel plays.
    std::string StreamOf(uint64_t record, const std::string& playedNow);

private:
    template <class Condition>
    bool Any(Condition condition) const;

    mutable std::mutex m_mutex;  // for StreamOf()
    uint64_t m_newest = 0;
    std::map<uint64_t, Entry> m_records;  // one of a channel may record: its newest
};

}  // namespace VUMO::AV
