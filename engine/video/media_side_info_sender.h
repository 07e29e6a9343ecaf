#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "engine/framework/module_base.h"
#include "engine/video/media_side_info.h"

namespace AVE {

// Queues side information and writes it into recorded video: into the next video frame, or, while
// a record has no video, as frames of its own. Holds at most 20 messages; further ones are dropped.
// Not locked: the recorder calls it under its own lock.
class CMediaSideInfoSender : public CMediaSideInfo {
public:
    enum SendType { kSingleFrame = 0, kInVideoFrame = 1 };
    using DataDelegate = MemberDelegate<int(MediaFrame&)>;
    using FormatDelegate = MemberDelegate<int(const MediaFormat&)>;

    void SetChannelIndex(int index) { m_channelIndex = index; }
    // mediaInfoType: 0 to 2, 1 is the usual one. Values out of range become 1.
    void SetMediaSideFlags(bool started, bool audioOnly, int mediaInfoType, int sendType);

    // One NAL unit, SEI or custom, behind 4 bytes that are overwritten with its length. `codec` is
    // that of the stream it came from.
    void SendMediaSideInfo(const uint8_t* data, int length, int codec);
    bool IsQueueEmpty() const { return m_queue.empty(); }
    void ClearQueue() { m_queue.clear(); }

    // The frame to write: the given one, or, when something is queued, one that holds both and
    // stays valid until the next call.
    MediaFrame& InsertIntoFrame(MediaFrame& frame, bool h265);

    // A tiny key frame that gives a record without video a place for side information. At most one
    // every 2000 ms. `timeStamp` is in 100 ns.
    void SendSingleFrame(int64_t timeStamp, const DataDelegate& data, const FormatDelegate& format);
    // Sends everything queued, each message as a frame of its own, to both delegates.
    void OnTick(int64_t timeStamp, bool h265, const DataDelegate& first,
                const DataDelegate& second);
    void PrintStats() const;

private:
    struct Item {
        std::vector<uint8_t> nalu;  // behind its length
        int codec;
    };
    // Appends the item in the form that the record's codec wants. False: nothing to write.
    static bool Convert(const Item& item, bool h265, std::vector<uint8_t>* out);

    bool m_started = false;
    int m_sendType = kInVideoFrame;
    int m_channelIndex = -1;
    uint32_t m_refusedCount = 0;
    uint32_t m_inputCount = 0;
    uint32_t m_insertCount = 0;
    uint32_t m_sendCount = 0;
    std::deque<Item> m_queue;
    std::vector<uint8_t> m_inserted;
    MediaFrame m_workFrame;
    std::optional<int64_t> m_lastSingleFrameMs;
};

}  // namespace AVE
