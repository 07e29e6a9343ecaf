#include "av/live/record_table.h"

#include <algorithm>
#include <iterator>

namespace VUMO::AV {

bool RecordTable::Start(int channel, const std::string& path) {
    Entries& entries = m_channels[channel];
    if (!entries.empty() && entries.back().isRecording) return false;
    entries.push_back({.path = path});
    return true;
}

bool RecordTable::Stop(int channel, int reason) {
    const auto found = m_channels.find(channel);
    if (found == m_channels.end() || !found->second.back().isRecording) return false;
    found->second.back().isRecording = false;
    found->second.back().reason = reason;
    return true;
}

void RecordTable::StopAll() {
    for (auto& [channel, entries] : m_channels) entries.back().isRecording = false;
}

bool RecordTable::IsRecording(const std::string& path) const {
    return std::any_of(m_channels.begin(), m_channels.end(), [&](const auto& channel) {
        const Entry& newest = channel.second.back();
        return newest.isRecording && newest.path == path;
    });
}

bool RecordTable::Uses(int channel, const std::string& path) const {
    const auto found = m_channels.find(channel);
    return found != m_channels.end() &&
           std::any_of(found->second.begin(), found->second.end(),
                       [&](const Entry& entry) { return entry.path == path; });
}

std::optional<RecordTable::Entry> RecordTable::TakeEnd(int channel, const std::string& path) {
    const auto found = m_channels.find(channel);
    if (found == m_channels.end()) return std::nullopt;
    Entries& entries = found->second;
    const auto ended = path.empty()
                           ? std::prev(entries.end())
                           : std::find_if(entries.begin(), entries.end(),
                                          [&](const Entry& entry) { return entry.path == path; });
    if (ended == entries.end()) return std::nullopt;
    Entry entry = std::move(*ended);
    entries.erase(ended);
    if (entries.empty()) m_channels.erase(found);
    return entry;
}

}  // namespace VUMO::AV
