#include "av/live/record_table.h"

#include <algorithm>

namespace VUMO::AV {

bool RecordTable::Start(int channel, const std::string& path) {
    Entries& entries = m_channels[channel];
    if (!entries.empty() && entries.back().isRecording) return false;
    entries.push_back({.id = ++m_lastId, .path = path});
    return true;
}

uint64_t RecordTable::Stop(int channel, int reason) {
    const auto found = m_channels.find(channel);
    if (found == m_channels.end() || !found->second.back().isRecording) return 0;
    Entry& entry = found->second.back();
    entry.isRecording = false;
    entry.reason = reason;
    return entry.id;
}

std::optional<RecordTable::End> RecordTable::TakeEnd(int channel, const std::string& path,
                                                     int reason) {
    const auto found = m_channels.find(channel);
    if (found == m_channels.end()) return std::nullopt;
    Entries& entries = found->second;
    // The one that still records is the last, so stopped ones are found first.
    const auto entry = path.empty() ? std::prev(entries.end())
                                    : std::find_if(entries.begin(), entries.end(),
                                                   [&](auto& e) { return e.path == path; });
    if (entry == entries.end()) return std::nullopt;
    const End end{entry->path, reason != 0 ? reason : entry->reason};
    entries.erase(entry);
    if (entries.empty()) m_channels.erase(found);
    return end;
}

void RecordTable::Forget(int channel, uint64_t record) {
    const auto found = m_channels.find(channel);
    if (found == m_channels.end()) return;
    found->second.remove_if([record](const Entry& entry) { return entry.id == record; });
    if (found->second.empty()) m_channels.erase(found);
}

}  // namespace VUMO::AV
