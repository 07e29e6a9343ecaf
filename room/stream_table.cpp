/*
 * Pairs a list, which keeps the order, with a hash index whose keys are views of the streamID in
 * the list's own nodes, so Add fills the list first while Remove and Clear empty the index first.
 */
#include "room/stream_table.h"

#include <utility>

namespace VUMO::ROOM {

StreamTable::StreamTable(StreamList streams) {
    for (StreamInfo& stream : streams) Add(std::move(stream));
}

// Callers must leave the streamID of the result unchanged, as the index key views it.
StreamInfo* StreamTable::Find(std::string_view streamID) {
    const auto found = m_index.find(streamID);
    return found == m_index.end() ? nullptr : &*found->second;
}

bool StreamTable::Add(StreamInfo stream) {
    if (m_streams.size() >= kMaxStreams || Find(stream.streamID)) return false;
    m_streams.push_back(std::move(stream));
    const auto added = std::prev(m_streams.end());
    m_index.emplace(added->streamID, added);
    return true;
}

bool StreamTable::Remove(std::string_view streamID) {
    const auto found = m_index.find(streamID);
    if (found == m_index.end()) return false;
    const auto stream = found->second;
    m_index.erase(found);  // its key lies in the stream
    m_streams.erase(stream);
    return true;
}

void StreamTable::Clear() {
    m_index.clear();
    m_streams.clear();
}

}  // namespace VUMO::ROOM
