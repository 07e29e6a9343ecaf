/*
 * Keeps an entry for each record from Start() until TakeEnd() or Clear(). Stop() only marks it as
 * ended, so its path, stream and reason are still there when the engine reports the end.
 */
#include "av/live/record_table.h"

#include <algorithm>
#include <utility>

namespace VUMO::AV {

// Locks the mutex itself, so callers must not hold it: std::mutex isn't recursive.
template <class Condition>
bool RecordTable::Any(Condition condition) const {
    std::lock_guard lock(m_mutex);
    return std::ranges::any_of(m_records,
                               [&](const auto& record) { return condition(record.second); });
}

std::optional<uint64_t> RecordTable::Start(Entry record) {
    if (Any([&](const Entry& entry) {
            return entry.isRecording && entry.channel == record.channel;
        }))
        return std::nullopt;
    std::lock_guard lock(m_mutex);
    // Numbers begin at 1 and go on after Clear(), so a late end of an old record can't hit a new
    // one.
    m_records[++m_newest] = std::move(record);
    return m_newest;
}

bool RecordTable::Stop(int channel, int reason) {
    std::lock_guard lock(m_mutex);
    for (auto& [number, entry] : m_records) {
        if (!entry.isRecording || entry.channel != channel) continue;
        entry.isRecording = false;
        entry.reason = reason;
        return true;
    }
    return false;
}

void RecordTable::StopAll() {
    std::lock_guard lock(m_mutex);
    // The reasons stay as they are, 0 unless Stop() gave one.
    for (auto& [number, entry] : m_records) entry.isRecording = false;
}

bool RecordTable::Has(int channel) const {
    return Any([&](const Entry& entry) { return entry.channel == channel; });
}

bool RecordTable::IsRecording(const std::string& path) const {
    return Any([&](const Entry& entry) {
        return entry.isRecording && entry.isFile && entry.path == path;
    });
}

std::optional<RecordTable::Entry> RecordTable::TakeEnd(uint64_t record) {
    std::lock_guard lock(m_mutex);
    // Takes the entry out, so a second report of the same end finds nothing.
    auto ended = m_records.extract(record);
    if (!ended) return std::nullopt;
    return std::move(ended.mapped());
}

void RecordTable::Clear() {
    std::lock_guard lock(m_mutex);
    m_records.clear();
}

std::string RecordTable::StreamOf(uint64_t record, const std::string& playedNow) {
    std::lock_guard lock(m_mutex);
    const auto found = m_records.find(record);
    if (found == m_records.end()) return "";
    std::string& streamID = found->second.streamID;
    // Kept for good: a record without a stream that first sees "a" stays with "a" when the channel
    // plays "b".
    if (streamID.empty()) streamID = playedNow;
    return streamID;
}

}  // namespace VUMO::AV
