// Puts RTMP messages together from chunks, whose bytes it takes as they arrive. Messages longer
// than kMaxRecordedFrame are skipped.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "engine/modules/net-src/rtmp-src/rtmp_message.h"

namespace AVE {

class CRtmpChunkReader {
public:
    // Takes a whole message, whose payload it may change. False ends the connection.
    using Handler = std::function<bool(CRtmpMessage&)>;

    // The protocol's limit, though no message is as long: some servers ask for it, so as to send
    // each message in one piece.
    static constexpr uint32_t kMaxChunkSize = 0x7FFFFFFF;
    // The memory of all unfinished messages: a longest one, and what is sent in between. More than
    // this ends the connection.
    static constexpr size_t kMaxUnfinishedBytes = 16 << 20;

    CRtmpChunkReader(std::string name, Handler handler)
        : m_name(std::move(name)), m_handler(std::move(handler)) {}

    // Returns the bytes used; the rest is a part of a chunk's header and must come again, with more
    // behind it. -1 ends the connection.
    int Read(const uint8_t* data, int count);

    // False: a size that no peer may ask for; the old one stays.
    bool SetChunkSize(uint32_t size);

    // For a new connection.
    void Reset();

private:
    struct Header {
        int format = 0;
        uint32_t chunkStream = 0;
        size_t basicSize = 0;
    };
    struct ChunkStream {
        RtmpType type{};
        uint32_t length = 0;
        uint32_t timeField = 0;
        uint32_t extendedTime = 0;  // as last received, when timeField says that there is one
        uint32_t streamId = 0;
        uint32_t lastTimeMs = 0;  // of the last whole message
        bool unfinished = false;
        uint32_t timeMs = 0;    // of the unfinished message
        uint32_t received = 0;  // of its length
        std::vector<uint8_t> payload;
    };

    int ReadHeader(const uint8_t* data, size_t count);
    size_t ReadPayload(const uint8_t* data, size_t count);
    bool AcceptsFirst(const Header& header) const;
    bool Begin(ChunkStream& stream);
    void Discard(ChunkStream& stream);
    bool Finish();

    std::string m_name;
    Handler m_handler;
    uint32_t m_chunkSize = 128;
    std::map<uint32_t, ChunkStream> m_streams;
    // The chunk that arrives, from its header to its last byte.
    ChunkStream* m_current = nullptr;
    uint32_t m_currentId = 0;
    size_t m_chunkLeft = 0;
    size_t m_unfinishedBytes = 0;
    bool m_anyFinished = false;
    CRtmpMessage m_message;  // keeps the storage of the last payload for the next
};

}  // namespace AVE
