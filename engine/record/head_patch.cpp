#include "engine/record/head_patch.h"

#include <algorithm>
#include <bit>
#include <string_view>

#include "engine/video/nal_units.h"

namespace AVE {
namespace {

// One element or box of a file, and where it stands there.
struct Part {
    uint32_t id = 0;
    int64_t offset = 0;
    std::span<const uint8_t> content;
};

// Matroska

constexpr uint32_t kSegment = 0x18538067, kTracks = 0x1654AE6B, kTrackEntry = 0xAE,
                   kTrackType = 0x83, kCrc32 = 0xBF;
constexpr uint8_t kVoid = 0xEC;
constexpr uint8_t kVideoType = 1;

// A number that tells its own length by its leading zero bits; 0 bytes: not enough data.
size_t ReadVint(std::span<const uint8_t> in, bool keepMarker, uint64_t* value) {
    if (in.empty() || in[0] == 0) return 0;
    const size_t length = size_t(std::countl_zero(in[0])) + 1;
    if (in.size() < length) return 0;
    *value = keepMarker ? in[0] : in[0] & (0x7F >> (length - 1));
    for (size_t i = 1; i < length; ++i) *value = *value << 8 | in[i];
    return length;
}

std::vector<Part> Elements(std::span<const uint8_t> in, int64_t offset) {
    std::vector<Part> out;
    while (true) {
        uint64_t id = 0, size = 0;
        const size_t idLength = ReadVint(in, true, &id);
        const size_t sizeLength = idLength ? ReadVint(in.subspan(idLength), false, &size) : 0;
        if (sizeLength == 0) return out;
        const auto rest = in.subspan(idLength + sizeLength);
        const auto content = rest.first(size_t(std::min<uint64_t>(size, rest.size())));
        out.push_back({uint32_t(id), offset, content});
        const size_t whole = idLength + sizeLength + content.size();
        in = in.subspan(whole);
        offset += int64_t(whole);
    }
}

// MP4

constexpr size_t kBoxHead = 8;

constexpr uint32_t BoxType(std::string_view name) {
    return uint32_t(name[0]) << 24 | uint32_t(name[1]) << 16 | uint32_t(name[2]) << 8 |
           uint32_t(name[3]);
}

std::vector<Part> Boxes(std::span<const uint8_t> in, int64_t offset) {
    std::vector<Part> out;
    while (in.size() >= kBoxHead) {
        const uint32_t size = ReadU32(in.data());
        if (size < kBoxHead || size > in.size()) break;
        out.push_back({ReadU32(&in[4]), offset, in.subspan(kBoxHead, size - kBoxHead)});
        in = in.subspan(size);
        offset += size;
    }
    return out;
}

std::vector<Part> Inside(const Part& box) {
    return Boxes(box.content, box.offset + int64_t(kBoxHead));
}

bool IsVideoTrack(const Part& trak) {
    for (const Part& mdia : Inside(trak)) {
        if (mdia.id != BoxType("mdia")) continue;
        for (const Part& hdlr : Inside(mdia))
            if (hdlr.id == BoxType("hdlr") && hdlr.content.size() >= 12)
                return ReadU32(&hdlr.content[8]) == BoxType("vide");
    }
    return false;
}

// Identifiers of tracks stand at different places in the boxes that carry them.
uint32_t TrackId(const Part& box, size_t at) {
    return box.content.size() >= at + 4 ? ReadU32(&box.content[at]) : 0;
}

uint32_t TrackIdOf(const Part& trak) {
    for (const Part& tkhd : Inside(trak))
        if (tkhd.id == BoxType("tkhd") && !tkhd.content.empty())
            return TrackId(tkhd, tkhd.content[0] == 1 ? 20 : 12);
    return 0;
}

}  // namespace

std::vector<HeadPatch> HideMatroskaVideo(std::span<const uint8_t> head) {
    std::vector<HeadPatch> patches;
    for (const Part& segment : Elements(head, 0)) {
        if (segment.id != kSegment) continue;
        const int64_t segmentBegin = segment.content.data() - head.data();
        for (const Part& tracks : Elements(segment.content, segmentBegin)) {
            if (tracks.id != kTracks) continue;
            const int64_t tracksBegin = tracks.content.data() - head.data();
            for (const Part& entry : Elements(tracks.content, tracksBegin)) {
                if (entry.id == kCrc32) patches.push_back({entry.offset, {kVoid}});
                if (entry.id != kTrackEntry) continue;
                for (const Part& field : Elements(entry.content, 0))
                    if (field.id == kTrackType && !field.content.empty() &&
                        field.content[0] == kVideoType)
                        patches.push_back({entry.offset, {kVoid}});
            }
        }
    }
    return patches;
}

std::vector<HeadPatch> HideMp4Video(std::span<const uint8_t> head) {
    const std::vector<uint8_t> free{'f', 'r', 'e', 'e'};
    std::vector<HeadPatch> patches;
    for (const Part& moov : Boxes(head, 0)) {
        if (moov.id != BoxType("moov")) continue;
        uint32_t video = 0;
        for (const Part& box : Inside(moov)) {
            if (box.id == BoxType("trak") && IsVideoTrack(box)) {
                video = TrackIdOf(box);
                patches.push_back({box.offset + 4, free});
            }
            if (box.id != BoxType("mvex")) continue;
            for (const Part& trex : Inside(box))
                if (trex.id == BoxType("trex") && video != 0 && TrackId(trex, 4) == video)
                    patches.push_back({trex.offset + 4, free});
        }
    }
    return patches;
}

std::vector<HeadPatch> ReplaceMp4AacConfig(std::span<const uint8_t> head,
                                           std::span<const uint8_t> from,
                                           std::span<const uint8_t> to, int channels,
                                           int sampleRate) {
    // The sample entry "mp4a": 16 bytes behind its type the channels, 8 further the rate; then the
    // configuration in a descriptor with tag 5 and a length of 4 bytes.
    constexpr std::string_view kEntry = "mp4a";
    constexpr size_t kChannels = 4 + 16, kRate = kChannels + 8;
    const auto entry = std::ranges::search(head, kEntry).begin();
    std::vector<uint8_t> descriptor{5, 0x80, 0x80, 0x80, uint8_t(from.size())};
    descriptor.insert(descriptor.end(), from.begin(), from.end());
    const auto config = std::search(entry, head.end(), descriptor.begin(), descriptor.end());
    if (config == head.end() || from.size() != to.size()) return {};

    const int64_t entryAt = entry - head.begin();
    const int64_t configAt = config - head.begin() + int64_t(descriptor.size() - from.size());
    return {{entryAt + int64_t(kChannels), {0, uint8_t(channels)}},
            {entryAt + int64_t(kRate), {uint8_t(sampleRate >> 8), uint8_t(sampleRate)}},
            {configAt, {to.begin(), to.end()}}};
}

}  // namespace AVE
