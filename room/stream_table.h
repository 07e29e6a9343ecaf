// The streams of a room, in the order in which they came. A change costs the same in a room with
// thousands of them.
#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace VUMO::ROOM {

struct StreamInfo {
    std::string userID;
    std::string userName;
    std::string streamID;
    std::string streamGID;  // the service's own name of the stream
    std::string extraInfo;
    std::string title;
    int32_t version = 0;
    uint64_t createTime = 0;
};
using StreamList = std::vector<StreamInfo>;

class StreamTable {
public:
    static constexpr size_t kMaxStreams = 50000;  // further ones are left out

    StreamTable() = default;
    // The first one counts when the service repeats itself.
    explicit StreamTable(StreamList streams);
    StreamTable(StreamTable&&) = default;
    StreamTable& operator=(StreamTable&&) = default;

    // Null: there is none.
    StreamInfo* Find(std::string_view streamID);
    // False: it is there already, or the table is full.
    bool Add(StreamInfo stream);
    bool Remove(std::string_view streamID);
    void Clear();

    size_t size() const { return m_streams.size(); }
    auto begin() const { return m_streams.begin(); }
    auto end() const { return m_streams.end(); }

private:
    std::list<StreamInfo> m_streams;
    std::unordered_map<std::string_view, std::list<StreamInfo>::iterator> m_index;
};

}  // namespace VUMO::ROOM
