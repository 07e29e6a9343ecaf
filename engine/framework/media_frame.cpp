/*
 * Manages where a frame's payload lies and who may write to it: reference-counted pool blocks, the
 * frame's own heap buffer, or a producer's memory. AllocBuffer, AllocBlocks and DeepCopyFrom get
 * fresh blocks through TakeBlock, while CopyFrom shares the blocks of a pooled source and turns to
 * DeepCopyFrom for others. Reset only lets go of the payload, so the own buffer stays for the next
 * AllocOwnBuffer.
 */
#include "engine/framework/media_frame.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/system.h"
#include "engine/framework/log.h"

namespace AVE {

int64_t ArrivalMs(const MediaFrameHeader& frame) {
    return frame.arrivalMs != 0 ? frame.arrivalMs : vumo_steady_ms();
}

MediaFrame::MediaFrame(MediaFrame&& other) noexcept {
    *this = std::move(other);
}

MediaFrame& MediaFrame::operator=(MediaFrame&& other) noexcept {
    if (this == &other) return *this;
    static_cast<MediaFrameHeader&>(*this) =
        std::exchange(static_cast<MediaFrameHeader&>(other), {});
    format = other.format;
    sideTable = std::exchange(other.sideTable, {});
    planes = std::exchange(other.planes, {});
    blocks = std::exchange(other.blocks, {});
    pooled = std::exchange(other.pooled, false);
    shared = std::exchange(other.shared, false);
    // Moving the pointer leaves the heap memory where it is, so a plane 0 taken over above still
    // points into it.
    m_ownBuffer = std::move(other.m_ownBuffer);
    m_ownSize = std::exchange(other.m_ownSize, 0);
    blockPool = other.blockPool;
    return *this;
}

void MediaFrame::Init() {
    Reset();
    static_cast<MediaFrameHeader&>(*this) = {};
    format = {};
    sideTable.clear();
}

void MediaFrame::Reset() {
    blocks = {};
    planes = {};
    pooled = false;
    shared = false;
}

void MediaFrame::Free() {
    Reset();
    m_ownBuffer = nullptr;
    m_ownSize = 0;
}

uint8_t* MediaFrame::AllocOwnBuffer(int32_t size) {
    Reset();
    // Grows only: after a request for 5000 bytes, one for 1000 reuses the same memory and just
    // sets the length to 1000.
    if (m_ownSize < static_cast<size_t>(size)) {
        m_ownBuffer = std::make_unique_for_overwrite<uint8_t[]>(size);
        m_ownSize = size;
    }
    planes[0] = {.data = m_ownBuffer.get(), .length = size};
    return m_ownBuffer.get();
}

// Gives a plane a fresh block. The plane's old block is released.
int MediaFrame::TakeBlock(size_t plane, int32_t size) {
    // Emptied before anything can fail, so that a -1 leaves the plane without data instead of
    // pointing into a block it no longer holds.
    blocks[plane] = nullptr;
    planes[plane] = {};
    if (!blockPool) {
        Log("[ERROR] data-buffer: cannot allocate blocks without allocator\n");
        return -1;
    }
    Ref<CDataBlock> block = blockPool->Alloc();
    if (!block) {
        Log("[ERROR] data-buffer: cannot allocate block\n");
        return -1;
    }
    if (block->Reserve(size) != 0) {
        Log("[ERROR] data-buffer: cannot allocate block memory\n");
        return -1;
    }
    planes[plane].data = block->Data();
    blocks[plane] = block;
    pooled = true;
    shared = false;
    return 0;
}

int MediaFrame::AllocBuffer(int32_t size) {
    Reset();
    return TakeBlock(0, size);
}

int MediaFrame::AllocBlocks(int32_t size) {
    // The count decides, not the shared flag: a copy's flag is clear while its source still reads.
    const bool ownedAlone = !shared && blocks[0] && blocks[0]->RefCount() == 1;
    if (ownedAlone) {
        // With capacity 1500 and offset 100, a size of 1400 changes nothing; 1401 goes on to
        // Reserve, after which length and offset are 0.
        if (blocks[0]->Capacity() - planes[0].offset >= size) return 0;
        // Held here across Reset, which would otherwise drop the last reference to the block.
        Ref<IRefDataBlock> block = std::move(blocks[0]);
        Reset();
        if (block->Reserve(size) == 0) {
            planes[0].data = block->Data();
            blocks[0] = std::move(block);
            pooled = true;
            return 0;
        }
    } else if (!blocks[0] && size < 1) {
        return 0;
    }
    return AllocBuffer(size);
}

void MediaFrame::CopyHeader(const MediaFrame& source) {
    static_cast<MediaFrameHeader&>(*this) = source;
    if (source.flags & kFrameFormat) format = source.format;
    if (source.flags & kFrameSideTable) sideTable = source.sideTable;
}

int MediaFrame::CopyFrom(MediaFrame* source) {
    if (!source) {
        flags = 0;
        Reset();
        return 1;
    }
    if (source == this) return 0;
    if (!source->pooled) return DeepCopyFrom(source);
    blocks = source->blocks;
    planes = source->planes;
    pooled = true;
    shared = false;
    // Makes AllocBlocks take a fresh block for the source's next refill, even if the copy has let
    // go by then.
    source->shared = true;
    CopyHeader(*source);
    return 0;
}

int MediaFrame::DeepCopyFrom(const MediaFrame* source) {
    if (!source) return -1;
    if (source == this) return 0;
    if (shared || !pooled) Reset();
    int result = 0;
    for (size_t i = 0; i < planes.size(); ++i) {
        const Plane& from = source->planes[i];
        const int32_t needed = from.data ? from.length : 0;
        if (needed < 1) {
            blocks[i] = nullptr;
            planes[i] = {};
            continue;
        }
        // A count of 1 rules out a block that another frame, perhaps the source itself, still
        // reads; such a plane gets a new one.
        const bool reusable =
            blocks[i] && blocks[i]->RefCount() == 1 && blocks[i]->Reserve(needed) == 0;
        if (!reusable && TakeBlock(i, needed) != 0) {
            result = -1;
            continue;
        }
        planes[i] = {.data = blocks[i]->Data(), .length = needed};
        std::memcpy(planes[i].data, from.data, needed);
    }
    CopyHeader(*source);
    return result;
}

}  // namespace AVE
