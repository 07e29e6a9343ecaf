// Reads an FLV stream tag by tag.
#pragma once

#include <cstdint>
#include <functional>

namespace AVE {

class CFlvParser {
public:
    enum class Event { HeaderRead = 1, BadSignature = 2 };
    // The payload may be changed during the call.
    using TagHandler = std::function<void(uint8_t* data, int length, uint32_t timeMs)>;
    using EventHandler = std::function<void(Event)>;

    // A file header is 9 bytes; one that claims more than this is refused like a bad signature.
    static constexpr uint32_t kMaxHeaderSize = 64 << 10;

    CFlvParser(TagHandler audio, TagHandler video, EventHandler event)
        : m_audio(std::move(audio)), m_video(std::move(video)), m_event(std::move(event)) {}

    // For a new stream.
    void Reset() { m_headerRead = false; }

    // Returns the bytes used: the header and all whole tags. The rest must come again, with more
    // behind it. -1: this is no FLV stream.
    int Parse(uint8_t* data, int count);

private:
    int ParseHeader(const uint8_t* data, int count);

    TagHandler m_audio;
    TagHandler m_video;
    EventHandler m_event;
    bool m_headerRead = false;
};

}  // namespace AVE
