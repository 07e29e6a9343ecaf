/*
 * Puts numbered pieces of video frames back in order and joins them into buffers. Insert files
 * each piece in a ring under its 16-bit number; TakeFrame looks from the oldest piece for the end
 * of its frame, then emits or drops that frame. m_firstNumber, m_head and m_count move together
 * and describe the numbers the ring covers, gaps included. m_takenNumber and m_takenTime remember
 * what was consumed last, and m_resync says that they no longer bind. When number, time or size do
 * not fit, the ring is cleared and begins again with the piece at hand.
 */
#include "engine/video/fragment_ring.h"

#include <algorithm>
#include <utility>

#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

constexpr int64_t kMaxBytes = 16 << 20;
constexpr size_t kMaxSpare = 256;
constexpr size_t kMaxLost = 100;
constexpr int kMaxRecordedGap = 100;
constexpr int64_t kLostMemory = 4000 * kMs;
constexpr int64_t kVeryLate = 2000 * kMs;
constexpr int kLateInARow = 5;
constexpr size_t kMaxLayeredFrames = 10;
constexpr int kAllLayers = 4;
constexpr uint32_t kLogEvery = 20;

// The signed distance on the 16-bit circle, right for numbers less than 32768 apart: 65534 to 1 is
// 3, and 1 to 65534 is -3.
int Step(uint16_t from, uint16_t to) {
    return int16_t(to - from);
}

}  // namespace

CEncodedFragRing::FragmentPtr CEncodedFragRing::MakeFragment(const VideoPacket& packet,
                                                             int64_t time) {
    auto fragment = m_spare.empty() ? std::make_unique<Fragment>() : std::move(m_spare.back());
    if (!m_spare.empty()) m_spare.pop_back();
    fragment->data.assign(packet.payload.begin(), packet.payload.end());
    fragment->isPlaceholder = false;
    fragment->first = packet.first;
    fragment->last = packet.last;
    fragment->key = packet.key;
    fragment->sideInfo = packet.sideInfo;
    fragment->poster = packet.poster;
    fragment->codec = packet.codec;
    fragment->number = packet.number;
    fragment->layer = packet.layer;
    fragment->layerNeeded = packet.layerNeeded;
    fragment->time = time;
    fragment->arrivalMs = packet.arrivalMs;
    return fragment;
}

void CEncodedFragRing::Release(FragmentPtr fragment) {
    if (fragment && m_spare.size() < kMaxSpare) m_spare.push_back(std::move(fragment));
}

void CEncodedFragRing::Clear() {
    m_slots.clear();
    m_spare.clear();
    m_head = m_count = 0;
    m_bytes = 0;
    // Makes the old m_takenNumber meaningless. Without m_outputNumber, only a key frame or side
    // information can go out next.
    m_resync = true;
    m_outputNumber.reset();
    m_veryLate = m_lateButNewer = 0;
    m_maxLayer = kAllLayers;
    m_lost.clear();
    m_layeredFrames.clear();
}

// The piece is passed by value, so it has left its slot before Clear empties the ring.
CEncodedFragRing::Insertion CEncodedFragRing::Restart(FragmentPtr fragment, const char* text) {
    // Whoever sends the packets may damage each.
    if (m_restarts++ % kLogEvery == 0) Log("%s", text);
    Clear();
    Insert(std::move(fragment));
    return Insertion::Restarted;
}

CEncodedFragRing::Insertion CEncodedFragRing::Insert(const VideoPacket& packet, int64_t time) {
    if (m_slots.empty())
        Log("[Info] vdj-encoded-frag: recieve first fragment, reason first Channel_Index:%d.\n",
            m_channel);
    if (packet.layerCount > 0) InsertPlaceholders(packet, time);
    return Insert(MakeFragment(packet, time));
}

// The numbers of layers that the server leaves out never come: they must not count as lost.
void CEncodedFragRing::InsertPlaceholders(const VideoPacket& packet, int64_t time) {
    const auto& numbers = packet.layerNumbers;
    // Finds the first layer whose bit is not set: sentLayers 0b0011 with four layers gives 2.
    // m_layeredFrames keeps further packets of the same frame from repeating the work.
    int layer = 0;
    while (layer < packet.layerCount && packet.sentLayers >> layer & 1) ++layer;
    if (layer == packet.layerCount || std::ranges::count(m_layeredFrames, packet.frameNumber) > 0)
        return;
    m_layeredFrames.push_back(packet.frameNumber);
    if (m_layeredFrames.size() > kMaxLayeredFrames) m_layeredFrames.pop_front();

    // The end is exclusive, and the subtraction survives the wrap: 65534 to 2 makes four numbers,
    // 65534, 65535, 0 and 1.
    const uint16_t begin = numbers[size_t(layer)], end = numbers[size_t(layer) + 1];
    const int count = uint16_t(end - begin);
    if (count > kSlots || uint16_t(end - packet.frameNumber) > kSlots) return;
    VideoPacket missing = packet;
    missing.payload = {};
    missing.layer = uint8_t(layer);
    for (int i = 0; i < count; ++i) {
        missing.number = uint16_t(begin + i);
        missing.first = missing.number == packet.frameNumber;
        // Only the end of the top layer may close the frame, or FindEnd would stop before the
        // layers that follow.
        missing.last = i == count - 1 && layer == packet.layerCount - 1;
        FragmentPtr fragment = MakeFragment(missing, time);
        fragment->isPlaceholder = true;
        Insert(std::move(fragment));
    }
}

// What to say about a piece whose frame has left the ring; none for any other.
std::optional<CEncodedFragRing::Insertion> CEncodedFragRing::CheckLate(const Fragment& fragment) {
    // A piece ahead of the last one taken is not late, and it breaks both rows.
    if (m_resync || Step(m_takenNumber, fragment.number) > 0) {
        m_veryLate = m_lateButNewer = 0;
        return std::nullopt;
    }
    // The sender began its numbers anew while the time runs on.
    m_lateButNewer = fragment.time > m_takenTime ? m_lateButNewer + 1 : 0;
    if (m_lateButNewer >= kLateInARow) return Insertion::Restarted;

    m_veryLate = m_takenTime - fragment.time > kVeryLate ? m_veryLate + 1 : 0;
    // True from the sixth in a row on. The number last taken then stops counting, so that later
    // pieces are no longer held to be late; this one is still answered below.
    if (m_veryLate > kLateInARow) {
        m_resync = true;
        Log("[WARNING] vdj-encoded-frag: set first sent flag: %u\n", fragment.number);
    }
    const auto lost = std::ranges::find(m_lost, fragment.number, &Lost::number);
    if (lost == m_lost.end()) return Insertion::Known;
    m_lost.erase(lost);
    return Insertion::WasLost;
}

CEncodedFragRing::Insertion CEncodedFragRing::Insert(FragmentPtr fragment) {
    const uint16_t number = fragment->number;
    const int64_t time = fragment->time;
    // The time has to lie near what the ring holds, within m_window on either side.
    if (m_count > 0 && (time < FirstTime() - m_window || time > m_lastTime + m_window))
        return Restart(std::move(fragment), "[WARNING] vdj-encoded-frag: resync\n");
    if (const auto late = CheckLate(*fragment)) {
        if (*late == Insertion::Restarted)
            return Restart(std::move(fragment), "[WARNING] vdj-encoded-frag: resync\n");
        Release(std::move(fragment));
        return *late;
    }

    if (m_count == 0) {
        if (m_slots.empty()) m_slots.resize(kSlots);
        m_firstNumber = m_lastNumber = number;
        m_lastTime = time;
        m_count = 1;
    }
    const int fromFirst = Step(m_firstNumber, number), fromLast = Step(m_lastNumber, number);
    // A piece can belong before the head, because DropHead skips empty slots. With first number
    // 100, count 6 and number 98, the head goes back by 2 and the count becomes 8.
    if (fromFirst < 0) {
        if (m_count - fromFirst > kSlots)
            return Restart(
                std::move(fragment),
                "[Info] vdj-encoded-frag: recieve first fragment, reason full (too old).\n");
        m_head = (m_head + fromFirst + kSlots) % kSlots;
        m_count -= fromFirst;
        m_firstNumber = number;
    } else if (fromLast > 0) {
        if (m_count + fromLast > kSlots)
            return Restart(
                std::move(fragment),
                "[Info] vdj-encoded-frag: recieve first fragment, reason full (too new).\n");
        m_count += fromLast;
        m_lastNumber = number;
        // Only a new highest number moves this time, so a latecomer cannot pull the window back.
        m_lastTime = time;
    }

    FragmentPtr& slot = Slot(Step(m_firstNumber, number));
    // The same number with another time cannot be the same piece. With the same time it is a copy,
    // and the one stored first stays.
    if (slot && slot->time != time)
        return Restart(std::move(fragment),
                       "[Info] vdj-encoded-frag: recieve first fragment, reason not match.\n");
    if (slot) {
        Release(std::move(fragment));
        return Insertion::Known;
    }
    m_bytes += int64_t(fragment->data.size());
    slot = std::move(fragment);
    if (m_bytes > kMaxBytes)
        return Restart(
            std::move(slot),
            "[Info] vdj-encoded-frag: recieve first fragment, reason full (too large).\n");
    return Insertion::Stored;
}

bool CEncodedFragRing::IsHeadNext() const {
    return m_count > 0 && Head().first &&
           (m_resync || Head().number == uint16_t(m_takenNumber + 1));
}

// Null does not always mean that nothing happened: a forced frame with gaps is dropped and noted
// as lost, and Emit may consume a frame without giving it out.
Ref<CRefDataBuffer> CEncodedFragRing::TakeFrame(Take how) {
    if (m_count == 0) return nullptr;
    if (how == Take::KeyFrame) {
        const auto key = FindKeyFrame();
        if (!key) return nullptr;
        DropHead(*key);
        // Otherwise the dropped pieces would look like a gap before the head, and IsHeadNext would
        // hold it back.
        m_resync = true;
    }
    const bool forced = how == Take::Forced;
    if (!forced && !IsHeadNext()) return nullptr;
    const auto end = FindEnd(forced);
    if (!end) return nullptr;
    if (end->isWhole) return Emit(end->last);
    NoteLost(end->last);
    Consume(end->last);
    return nullptr;
}

// Without acrossGaps only an unbroken frame is found. With it, the slots first, empty, last give
// {2, false}, and first, empty, first of the next frame give {1, false}. While neither an end nor
// a next frame is there, both ways find nothing.
std::optional<CEncodedFragRing::Extent> CEncodedFragRing::FindEnd(bool acrossGaps) {
    const int64_t time = Head().time;
    bool isWhole = Head().first;
    for (int i = 0; i < m_count; ++i) {
        const Fragment* fragment = Slot(i).get();
        if (!fragment) {
            if (!acrossGaps) return std::nullopt;
            isWhole = false;
            continue;
        }
        if (i > 0 && (fragment->first || fragment->time != time)) {
            if (!acrossGaps) return std::nullopt;
            return Extent{i - 1, false};
        }
        if (fragment->last) return Extent{i, isWhole};
    }
    return std::nullopt;
}

// The slot where the first key frame begins, when that frame is whole.
std::optional<int> CEncodedFragRing::FindKeyFrame() {
    int begin = 0;
    while (begin < m_count && !(Slot(begin) && Slot(begin)->key)) ++begin;
    // Only the earliest key piece counts: when its frame lacks its beginning, a whole key frame
    // further on is not looked for.
    if (begin == m_count || !Slot(begin)->first) return std::nullopt;
    for (int i = begin; i < m_count && Slot(i) && Slot(i)->key; ++i)
        if (Slot(i)->last) return begin;
    return std::nullopt;
}

// The frame must have no empty slot. It goes out when it is a key frame or directly follows the
// last output: after 41, one that begins at 42. Behind a gap, frames are consumed in silence until
// the next key frame, except side information, which leaves m_outputNumber as it was.
Ref<CRefDataBuffer> CEncodedFragRing::Emit(int last) {
    NoteLost(last);
    const Fragment& head = Head();
    const uint16_t lastNumber = uint16_t(head.number + last);
    Ref<CRefDataBuffer> frame;
    if (head.key || (m_outputNumber && head.number == uint16_t(*m_outputNumber + 1))) {
        const int layer = head.codec == kCodecH264Layered ? SelectLayer(last) : 0;
        if (layer >= 0) frame = Join(last, layer);
        // Set even when SelectLayer gives -1, so that a frame left out on purpose does not break
        // the chain.
        m_outputNumber = lastNumber;
    } else if (head.sideInfo) {
        frame = Join(last, head.layer);
    }
    Consume(last);
    return frame;
}

// The first layer that is wholly there; -1 when there is none, or when the stream goes on without.
int CEncodedFragRing::SelectLayer(int last) {
    if (Head().key) m_maxLayer = kAllLayers;
    const int needed = Head().layerNeeded;
    for (int i = 0; i <= last;) {
        const int layer = Slot(i)->layer;
        bool isThere = true;
        for (; i <= last && Slot(i)->layer == layer; ++i) isThere &= !Slot(i)->isPlaceholder;
        if (isThere) return m_maxLayer > 0 && m_maxLayer >= needed ? layer : -1;
    }
    // Until the next key frame this limits what goes out: after a missing frame that needed 1, one
    // that needs 2 gives -1, while one that needs 1 may still pass. After a 0 none does.
    m_maxLayer = std::min(m_maxLayer, needed);
    return -1;
}

Ref<CRefDataBuffer> CEncodedFragRing::Join(int last, int layer) {
    const auto belongs = [&](const Fragment& f) { return f.layer == layer && !f.isPlaceholder; };
    size_t size = 0;
    for (int i = 0; i <= last; ++i)
        if (belongs(*Slot(i))) size += Slot(i)->data.size();
    const Fragment& head = Head();
    Ref<CRefDataBuffer> frame = (head.key ? m_keyFrames : m_frames).Alloc();
    if (!frame || frame->AllocBuffer(int32_t(size)) != 0) {
        LogError("[ERROR] vdj-encoded-frame: failed to allocate frame buffer from pool\n");
        return nullptr;
    }
    frame->dts = frame->pts = head.time;
    frame->arrivalMs = head.arrivalMs;
    frame->sequence = head.number;
    frame->flags = kFrameTimed | kFrameFormat;
    // Side information does not get the key flag, even when its head is marked key.
    if (head.sideInfo)
        frame->flags |= kFrameSideInfo;
    else if (head.key)
        frame->flags |= kFrameKey;
    if (!head.poster) frame->flags |= kFrameMedia;
    frame->format.SetVideo(head.codec, 0, 0);
    MediaFrame::Plane& plane = frame->planes[0];
    for (int i = 0; i <= last; ++i) {
        if (!belongs(*Slot(i))) continue;
        std::ranges::copy(Slot(i)->data, plane.data + plane.length);
        plane.length += int32_t(Slot(i)->data.size());
    }
    return frame;
}

// The frame's slots are done with, whatever became of it.
void CEncodedFragRing::Consume(int last) {
    // The time and number must be read before DropHead moves the head on.
    m_resync = false;
    m_takenTime = Head().time;
    m_takenNumber = uint16_t(m_firstNumber + last);
    DropHead(last + 1);
}

// Also drops the empty slots behind.
void CEncodedFragRing::DropHead(int count) {
    // The count may fall below zero while empty slots are skipped, so slot 0 is filled whenever
    // m_count is above 0, as users of Head() need. Dropping 2 of a, b, empty, c takes three slots
    // and leaves c.
    for (; m_count > 0 && (count > 0 || !Slot(0)); --count) {
        if (Slot(0)) m_bytes -= int64_t(Slot(0)->data.size());
        Release(std::move(Slot(0)));
        m_head = (m_head + 1) % kSlots;
        --m_count;
        ++m_firstNumber;
    }
}

void CEncodedFragRing::NoteLost(int last) {
    const int64_t time = Head().time;
    // With 10 taken last and pieces 13 and 15, this notes 11 and 12, and the loop below 14. A step
    // of more than 100 before the head is not recorded.
    if (!m_resync && Step(m_takenNumber, m_firstNumber) <= kMaxRecordedGap)
        NoteLost(m_takenNumber, m_firstNumber, time);
    uint16_t before = m_firstNumber;
    for (int i = 1; i <= last; ++i) {
        if (!Slot(i)) continue;
        NoteLost(before, Slot(i)->number, time);
        before = Slot(i)->number;
    }
    while (!m_lost.empty() && (m_lost.size() > kMaxLost || time - m_lost[0].time > kLostMemory))
        m_lost.pop_front();
}

void CEncodedFragRing::NoteLost(uint16_t after, uint16_t before, int64_t time) {
    if (Step(after, before) > 1) Log("[Info] de-jitter lost packet sn: %u\n", uint16_t(after + 1));
    // Both ends are exclusive: after 65534 and before 1, it notes 65535 and 0.
    for (uint16_t number = uint16_t(after + 1); Step(number, before) > 0; ++number)
        m_lost.push_back({number, time});
}

}  // namespace AVE
