#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "engine/framework/data_buffer_pool.h"
#include "engine/video/video_packet.h"

namespace AVE {

// Puts the pieces of video frames in order and makes whole frames of them. A frame that goes on
// from one that was lost is dropped, up to the next key frame, so that a decoder behind it only
// sees what it can decode.
//
// Holds up to 5120 pieces and 16 MB. A stream that jumps in its numbers or times begins anew with
// the piece that showed it. Times are in units of 100 ns. One thread at a time.
class CEncodedFragRing {
public:
    static constexpr int kSlots = 5120;

    enum class Insertion {
        Stored,
        Known,      // a second time, or too late
        WasLost,    // too late, and it had been missed
        Restarted,  // the ring was emptied for it
    };
    enum class Take {
        InOrder,   // the next frame, when it is whole and goes on from the last one
        Forced,    // the next frame is given up if it isn't
        KeyFrame,  // the first whole key frame, and what is before it is given up
    };

    void SetChannelIndex(int index) { m_channel = index; }
    // How far times may leave what the ring holds.
    void SetWindow(int64_t window) { m_window = window; }

    Insertion Insert(const VideoPacket& packet, int64_t time);
    // At most one frame leaves the ring. Null: none did, or it was of no use.
    Ref<CRefDataBuffer> TakeFrame(Take how);
    // The next piece begins a stream.
    void Clear();
    // It may begin one, or go on behind a pause.
    void Resume() { m_resync = true; }

    bool IsEmpty() const { return m_count == 0; }
    int Size() const { return m_count; }  // pieces, with those that are missing between
    // Whether the head can be taken in order once its frame is whole.
    bool IsHeadNext() const;
    // While not empty:
    int64_t FirstTime() const { return Head().time; }
    int64_t LastTime() const { return m_lastTime; }
    bool IsFirstSideInfo() const { return Head().sideInfo; }

private:
    struct Fragment {
        std::vector<uint8_t> data;
        bool isPlaceholder = false;  // of a layer that the server left out
        bool first = false, last = false, key = false, sideInfo = false, poster = false;
        int32_t codec = 0;
        uint16_t number = 0;
        uint8_t layer = 0;
        uint8_t layerNeeded = 0;
        int64_t time = 0;
        int64_t arrivalMs = 0;
    };
    using FragmentPtr = std::unique_ptr<Fragment>;
    struct Extent {
        int last = 0;  // slot of the frame's last piece, counted from the head
        bool isWhole = false;
    };

    const Fragment& Head() const { return *m_slots[size_t(m_head)]; }
    FragmentPtr& Slot(int index) { return m_slots[size_t((m_head + index) % kSlots)]; }

    FragmentPtr MakeFragment(const VideoPacket& packet, int64_t time);
    Insertion Insert(FragmentPtr fragment);
    void InsertPlaceholders(const VideoPacket& packet, int64_t time);
    std::optional<Insertion> CheckLate(const Fragment& fragment);
    Insertion Restart(FragmentPtr fragment, const char* text);
    void Release(FragmentPtr fragment);
    void DropHead(int count);

    std::optional<Extent> FindEnd(bool acrossGaps);
    std::optional<int> FindKeyFrame();
    Ref<CRefDataBuffer> Emit(int last);
    Ref<CRefDataBuffer> Join(int last, int layer);
    int SelectLayer(int last);
    void Consume(int last);
    void NoteLost(int last);
    void NoteLost(uint16_t after, uint16_t before, int64_t time);

    int m_channel = -1;
    uint32_t m_restarts = 0;
    int64_t m_window = 80000000;

    std::vector<FragmentPtr> m_slots;  // a ring; made with the first piece
    std::vector<FragmentPtr> m_spare;  // keep their memory
    int m_head = 0;
    int m_count = 0;  // slots in use, holes included; the first and the last one are never empty
    int64_t m_bytes = 0;
    uint16_t m_firstNumber = 0;
    uint16_t m_lastNumber = 0;
    int64_t m_lastTime = 0;

    bool m_resync = true;  // the next frame may have any number
    uint16_t m_takenNumber = 0;
    int64_t m_takenTime = 0;
    std::optional<uint16_t> m_outputNumber;  // the last piece that went on without a gap
    int m_veryLate = 0;                      // pieces in a row
    int m_lateButNewer = 0;
    int m_maxLayer = 4;

    struct Lost {
        uint16_t number;
        int64_t time;
    };
    std::deque<Lost> m_lost;
    std::deque<uint16_t> m_layeredFrames;  // whose left-out layers are known

    CDataBufferPool m_keyFrames;
    CDataBufferPool m_frames;
};

}  // namespace AVE
