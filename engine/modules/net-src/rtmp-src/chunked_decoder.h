// Decodes the body of a chunked HTTP answer.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

namespace AVE {

// Passes the bytes of a chunk on as they arrive, so that the size of chunks doesn't matter.
// Keeps only what the consumer left over: the beginning of its next record.
class CChunkedDecoder {
public:
    // Returns the bytes it used of all that it has not used yet. Negative: it takes no more.
    using Consumer = std::function<int(uint8_t* data, int count)>;

    static constexpr int kMaxLine = 4096;

    explicit CChunkedDecoder(Consumer consumer) : m_consumer(std::move(consumer)) {}

    // For a new answer.
    void Init();

    // Returns the bytes used: all but an incomplete size line and what stands after the body's end.
    // -1: the body is broken.
    int Feed(const uint8_t* data, int count);

    bool IsFinished() const { return m_expect == Expect::Nothing; }

private:
    enum class Expect { Size, Data, DataEnd, Trailer, Nothing };

    int ParseLine(const uint8_t* data, int count);
    bool ParseSize(std::string_view line);
    void Consume(const uint8_t* data, int count);

    Consumer m_consumer;
    Expect m_expect = Expect::Size;
    int64_t m_chunkLeft = 0;
    bool m_refused = false;
    std::vector<uint8_t> m_buffer;
};

}  // namespace AVE
