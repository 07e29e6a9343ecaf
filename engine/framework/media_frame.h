#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/framework/data_block.h"
#include "engine/framework/media_format.h"

namespace AVE {

// Bits of MediaFrame::flags. Others are carried unchanged.
enum FrameFlag : uint32_t {
    kFrameTimed = 0x1,             // time-stamped, by a source or by the clock centre
    kFrameFromSource = 0x2,        // set by sources together with kFrameTimed
    kFrameLost = 0x10,             // nothing arrived; the decoder conceals it
    kFrameKey = 0x20,              // key frame
    kFrameConfig = 0x40,           // codec configuration: parameter sets, sequence header
    kFramePacket = 0x80,           // a received packet
    kFrameFormat = 0x100,          // MediaFrame::format is valid
    kFrameTransportAudio = 0x400,  // audio frame from the own transport
    kFrameSideInfo = 0x800,        // only side information, no picture
    kFrameMedia = 0x1000,
    kFrameSideTable = 0x1000000,  // MediaFrame::sideTable is valid
};

// A millisecond in the unit of all frame times, 100 ns.
inline constexpr int64_t kMs = 10000;

// Everything that a copy takes over besides the payload.
struct MediaFrameHeader {
    // Both in units of 100 ns. EVERY PRODUCER SETS BOTH, equal unless frames are reordered:
    // dts is what orders, paces and stamps a frame on its way (the clock centre writes it, the
    // muxer takes it as the decode time); a pts of 0 is read as "same as dts". A producer that
    // has one time only and writes just pts makes a recording without time stamps.
    int64_t dts = 0;
    int64_t pts = 0;
    const void* sourceTag = nullptr;  // identifies the sender; a change restarts delay estimation
    uint32_t flags = 0;               // FrameFlag bits
    uint16_t sequence = 0;            // counter of the stream, set by the source
    int32_t voice = 1;                // 0: the frame carries silence
    // Monotonic: when the stream brought the frame, or the sound that it was made of. 0: now.
    int64_t arrivalMs = 0;
};

int64_t ArrivalMs(const MediaFrameHeader& frame);

// One time-stamped piece of media as it travels along a pin. Its payload lies in up to four
// planes; encoded data, packets and PCM use plane 0 alone. The planes point either
//   - into pool blocks that the frame holds (pooled), which copies share instead of copying,
//   - into the frame's own heap buffer (AllocOwnBuffer), or
//   - at memory of the producer that outlives the call (planes set by hand).
// A frame belongs to one thread at a time. A receiver that keeps one uses CopyFrom during the call.
struct MediaFrame : MediaFrameHeader {
    struct Plane {
        uint8_t* data = nullptr;
        int32_t length = 0;  // bytes used
        int32_t offset = 0;  // of data within its block
    };

    MediaFrame() = default;
    // A frame that allocates from the pool.
    explicit MediaFrame(Ref<CDataBlockPool> pool) : blockPool(std::move(pool)) {}
    // The source ends up empty, with its pool.
    MediaFrame(MediaFrame&& other) noexcept;
    MediaFrame& operator=(MediaFrame&& other) noexcept;

    MediaFormat format;  // of this frame, when flags has kFrameFormat
    std::vector<std::array<uint8_t, 20>> sideTable;
    std::array<Plane, 4> planes;
    std::array<Ref<IRefDataBlock>, 4> blocks;
    bool pooled = false;  // the planes lie in the blocks above
    bool shared = false;  // a copy holds the same blocks: they must not be written
    Ref<CDataBlockPool> blockPool;

    // Back to a new frame; keeps the pool and the memory of the own buffer.
    void Init();

    // Gives plane 0 a fresh block of at least "size" bytes, length 0. -1: no pool or no memory.
    int AllocBuffer(int32_t size);
    // The same, but keeps block 0 when nobody else holds it and it has "size" bytes of room from
    // plane 0's offset on; then plane 0 and its contents stay as they are.
    // Call it before every refill: it never hands out memory that a copy still reads.
    int AllocBlocks(int32_t size);

    // Takes over header and payload. Shares the blocks of a pooled source, else copies the planes
    // into blocks of this frame's pool. -1 when a plane could not be copied; 1 for null, which
    // empties the frame.
    int CopyFrom(MediaFrame* source);
    // Never shares. -1 for null.
    int DeepCopyFrom(const MediaFrame* source);

    // Lets go of the payload; header and pool stay.
    void Reset();

    // Points plane 0 at a heap buffer of the frame's own, at least "size" bytes, length "size".
    // The memory holds anything, and is reused by the next call. Copies of such a frame copy the
    // bytes.
    uint8_t* AllocOwnBuffer(int32_t size);
    // Reset, and the own buffer's memory is freed.
    void Free();

    std::span<const uint8_t> Payload() const {
        return {planes[0].data, static_cast<size_t>(planes[0].length)};
    }

private:
    int TakeBlock(size_t plane, int32_t size);
    void CopyHeader(const MediaFrame& source);
    std::unique_ptr<uint8_t[]> m_ownBuffer;
    size_t m_ownSize = 0;
};

}  // namespace AVE
