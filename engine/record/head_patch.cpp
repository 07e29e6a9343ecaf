/*
 * Finds the descriptions of tracks in the first bytes of a Matroska or MP4 file and returns
 * patches that correct or hide them; the caller has to write these. Elements and Boxes split a
 * range of bytes into parts, the Inside functions go one level down, and the functions at the end
 * of each path choose what to patch. Patches overwrite bytes in place and fill up what gets free,
 * so the sizes of the enclosing parts stay right. The head has to begin at the file's first byte,
 * as offsets are counted from there.
 */
#include "engine/record/head_patch.h"

#include <algorithm>
#include <bit>
#include <initializer_list>
#include <string_view>
#include <utility>

#include "engine/video/nal_units.h"

namespace AVE {
namespace {

// One element or box of a file, and where it stands there.
struct Part {
    uint32_t id = 0;
    int64_t offset = 0;
    // A view into the head without the part's own identifier and size, valid as long as the head's
    // bytes stay where they are.
    std::span<const uint8_t> content;
};

// Matroska

constexpr uint32_t kSegment = 0x18538067, kTracks = 0x1654AE6B, kTrackEntry = 0xAE,
                   kTrackType = 0x83, kCrc32 = 0xBF, kCodecPrivate = 0x63A2, kVideo = 0xE0,
                   kPixelWidth = 0xB0, kPixelHeight = 0xBA, kDisplayWidth = 0x54B0,
                   kDisplayHeight = 0x54BA;
constexpr uint8_t kVoid = 0xEC;
constexpr uint8_t kVideoType = 1;

// A number that tells its own length by its leading zero bits; 0 bytes: not enough data.
size_t ReadVint(std::span<const uint8_t> in, bool keepMarker, uint64_t* value) {
    if (in.empty() || in[0] == 0) return 0;
    // The bytes 0x40 0x05 have one leading zero bit and so a length of 2. They read as 5, or as
    // 0x4005 with the marker, which is how identifiers are written in the constants above.
    const size_t length = size_t(std::countl_zero(in[0])) + 1;
    if (in.size() < length) return 0;
    *value = keepMarker ? in[0] : in[0] & (0x7F >> (length - 1));
    for (size_t i = 1; i < length; ++i) *value = *value << 8 | in[i];
    return length;
}

// Ends at the first element whose identifier or size can't be read. One that reaches beyond the
// data is cut to what is there. That also covers a Segment of unknown size, whose size bits are
// all ones: as a number this is larger than any rest.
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

// Works by comparing addresses, so the part must be a view into this same head and not into a
// copy.
int64_t ContentOffset(const Part& part, std::span<const uint8_t> head) {
    return part.content.data() - head.data();
}

std::vector<Part> Inside(const Part& element, std::span<const uint8_t> head) {
    return Elements(element.content, ContentOffset(element, head));
}

std::vector<Part> MatroskaTracks(std::span<const uint8_t> head) {
    std::vector<Part> found;
    for (const Part& segment : Elements(head, 0)) {
        if (segment.id != kSegment) continue;
        for (const Part& part : Inside(segment, head))
            if (part.id == kTracks) found.push_back(part);
    }
    return found;
}

bool IsMatroskaVideo(const Part& entry) {
    if (entry.id != kTrackEntry) return false;
    for (const Part& field : Elements(entry.content, 0))
        if (field.id == kTrackType && !field.content.empty()) return field.content[0] == kVideoType;
    return false;
}

// Keeps the lowest `size` bytes: 1920 in 2 bytes becomes 07 80.
std::vector<uint8_t> BigEndian(uint64_t value, size_t size) {
    std::vector<uint8_t> out(size);
    for (; size > 0; value >>= 8) out[--size] = uint8_t(value);
    return out;
}

// The shorter content, and filling in the place that gets free. False: it is longer.
bool ReplaceCodecPrivate(const Part& field, std::span<const uint8_t> head,
                         std::span<const uint8_t> config, std::vector<HeadPatch>& patches) {
    constexpr size_t kIdSize = 2, kVoidHead = 9;  // the element's identifier and 8 bytes of size
    const size_t room = field.content.size();
    if (config.size() > room) return false;
    std::vector<uint8_t> content(config.begin(), config.end());
    size_t free = room - content.size();
    // What gets free is hidden in a Void element, which needs 9 bytes for its own head. A smaller
    // gap can't hold one and becomes part of the content.
    if (free < kVoidHead) {  // zeros at the end of a configuration mean nothing
        content.resize(room);
        free = 0;
    }
    // The size must be written again with as many bytes as it had, or the content would move.
    const size_t sizeLength = size_t(ContentOffset(field, head) - field.offset) - kIdSize;
    std::vector<uint8_t> bytes =
        BigEndian(uint64_t{1} << (7 * sizeLength) | content.size(), sizeLength);
    bytes.insert(bytes.end(), content.begin(), content.end());
    if (free > 0) {
        // With room for 1024 bytes and a configuration of 40, 984 get free, and the Void element
        // tells 975 behind its head. Those old bytes stay in the file as its content.
        const auto size = BigEndian(uint64_t{1} << 56 | (free - kVoidHead), 8);
        bytes.push_back(kVoid);
        bytes.insert(bytes.end(), size.begin(), size.end());
    }
    patches.push_back({field.offset + int64_t(kIdSize), std::move(bytes)});
    return true;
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
        // Unlike an element above, a box that isn't there as a whole is left out, so a `moov`
        // still being written isn't found and yields no patches. The special sizes 0 and 1 end the
        // walk too.
        if (size < kBoxHead || size > in.size()) break;
        out.push_back({ReadU32(&in[4]), offset, in.subspan(kBoxHead, size - kBoxHead)});
        in = in.subspan(size);
        offset += size;
    }
    return out;
}

// Boxes have a head of fixed length here, so the offset follows from the parent's without the head
// at hand.
std::vector<Part> Inside(const Part& box) {
    return Boxes(box.content, box.offset + int64_t(kBoxHead));
}

// The first box along a path of types; an empty one when it ends early.
Part Descend(Part box, std::initializer_list<std::string_view> path) {
    for (const std::string_view type : path) {
        const auto boxes = Inside(box);
        const auto found = std::ranges::find(boxes, BoxType(type), &Part::id);
        // The empty part has no content, which callers notice when they check the size.
        if (found == boxes.end()) return {};
        box = *found;
    }
    return box;
}

bool IsVideoTrack(const Part& trak) {
    const Part hdlr = Descend(trak, {"mdia", "hdlr"});
    // The handler's type stands behind 4 bytes of version and flags and 4 more bytes.
    return hdlr.content.size() >= 12 && ReadU32(&hdlr.content[8]) == BoxType("vide");
}

// Identifiers of tracks stand at different places in the boxes that carry them.
uint32_t TrackId(const Part& box, size_t at) {
    return box.content.size() >= at + 4 ? ReadU32(&box.content[at]) : 0;
}

uint32_t TrackIdOf(const Part& trak) {
    // Two times stand in front of the identifier, behind 4 bytes of version and flags. They take 4
    // bytes each in version 0, so it is at 12, and 8 each in version 1, so it is at 20.
    for (const Part& tkhd : Inside(trak))
        if (tkhd.id == BoxType("tkhd") && !tkhd.content.empty())
            return TrackId(tkhd, tkhd.content[0] == 1 ? 20 : 12);
    return 0;
}

}  // namespace

std::vector<HeadPatch> HideMatroskaVideo(std::span<const uint8_t> head) {
    std::vector<HeadPatch> patches;
    for (const Part& tracks : MatroskaTracks(head)) {
        for (const Part& entry : Inside(tracks, head)) {
            // Both identifiers are one byte long, as that of Void is, so changing this byte makes
            // players skip the whole element. The checksum has to go because it no longer fits the
            // changed bytes.
            if (entry.id == kCrc32 || IsMatroskaVideo(entry))
                patches.push_back({entry.offset, {kVoid}});
        }
    }
    return patches;
}

std::vector<HeadPatch> DescribeMatroskaVideo(std::span<const uint8_t> head,
                                             std::span<const uint8_t> config, int width,
                                             int height) {
    std::vector<HeadPatch> patches;
    for (const Part& tracks : MatroskaTracks(head)) {
        for (const Part& entry : Inside(tracks, head)) {
            // A checksum stands first in its parent, so it is dealt with before the return below
            // ends the walk.
            if (entry.id == kCrc32) patches.push_back({entry.offset, {kVoid}});
            if (!IsMatroskaVideo(entry)) continue;
            for (const Part& field : Inside(entry, head)) {
                // All patches are given up when the configuration doesn't fit, so that the file
                // doesn't get a new size with an old configuration.
                if (field.id == kCodecPrivate && !ReplaceCodecPrivate(field, head, config, patches))
                    return {};
                if (field.id != kVideo) continue;
                for (const Part& size : Inside(field, head)) {
                    const bool isWidth = size.id == kPixelWidth || size.id == kDisplayWidth;
                    const bool isHeight = size.id == kPixelHeight || size.id == kDisplayHeight;
                    if (!isWidth && !isHeight) continue;
                    // The number keeps the length its element has: 1280 in 2 bytes becomes 05 00.
                    patches.push_back(
                        {ContentOffset(size, head),
                         BigEndian(uint64_t(isWidth ? width : height), size.content.size())});
                }
            }
            return patches;
        }
    }
    return {};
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
                // The type stands behind the 4 bytes of size. Players skip a box of type `free`,
                // and its size stays valid.
                patches.push_back({box.offset + 4, free});
            }
            // The defaults for fragments name the track by its identifier, so they have to go with
            // it. This relies on `trak` standing in front of `mvex`.
            if (box.id != BoxType("mvex")) continue;
            for (const Part& trex : Inside(box))
                if (trex.id == BoxType("trex") && video != 0 && TrackId(trex, 4) == video)
                    patches.push_back({trex.offset + 4, free});
        }
    }
    return patches;
}

std::vector<HeadPatch> DescribeMp4Video(std::span<const uint8_t> head,
                                        std::span<const uint8_t> config, int width, int height) {
    std::vector<HeadPatch> patches;
    const auto patch = [&](const uint8_t* at, std::vector<uint8_t> bytes) {
        patches.push_back({at - head.data(), std::move(bytes)});
    };
    for (const Part& moov : Boxes(head, 0)) {
        if (moov.id != BoxType("moov")) continue;
        for (const Part& trak : Inside(moov)) {
            if (trak.id != BoxType("trak") || !IsVideoTrack(trak)) continue;
            for (const Part& tkhd : Inside(trak)) {
                if (tkhd.id != BoxType("tkhd") || tkhd.content.size() < 8) continue;
                // Width and height are the last two fields in both versions of this box, so
                // counting from its end needs no look at the version.
                const uint8_t* end = tkhd.content.data() + tkhd.content.size();
                patch(end - 8, BigEndian(uint64_t(width), 2));  // with 16 bits of fraction each
                patch(end - 4, BigEndian(uint64_t(height), 2));
            }
            // The list's own head is 8 bytes, the fields of a picture 78: size at 24, boxes behind.
            constexpr size_t kList = 8, kSize = 24, kPicture = 78;
            const Part list = Descend(trak, {"mdia", "minf", "stbl", "stsd"});
            if (list.content.size() < kList) return {};
            // The offsets of these parts don't count from the head. That does no harm, as `patch`
            // takes the place from the address.
            const auto entries = Boxes(list.content.subspan(kList), 0);
            if (entries.empty() || entries[0].content.size() < kPicture) return {};
            const auto entry = entries[0].content;
            patch(&entry[kSize], BigEndian(uint64_t(width), 2));
            patch(&entry[kSize + 2], BigEndian(uint64_t(height), 2));
            for (const Part& box : Boxes(entry.subspan(kPicture), 0)) {
                if (box.id != BoxType("avcC") && box.id != BoxType("hvcC")) continue;
                if (config.size() > box.content.size()) return {};
                std::vector<uint8_t> content(config.begin(), config.end());
                const size_t free = box.content.size() - content.size();
                // A box needs at least 8 bytes, so a smaller gap is filled with zeros inside the
                // configuration's box.
                if (free < kBoxHead) {
                    content.resize(box.content.size());
                } else {
                    const auto size = BigEndian(free, 4);
                    // This box shrinks and a `free` box takes the rest: with room for 1024 bytes
                    // and a configuration of 40, their sizes are 48 and 984, together the 1032 of
                    // before.
                    patch(box.content.data() - kBoxHead, BigEndian(kBoxHead + config.size(), 4));
                    content.insert(content.end(), size.begin(), size.end());
                    content.insert(content.end(), {'f', 'r', 'e', 'e'});
                }
                patch(box.content.data(), std::move(content));
            }
            return patches;
        }
    }
    // No video track found yet. The empty list makes the overwrite fail, and CFileHead tries again
    // later.
    return {};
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
    // The length is spread over 4 bytes, of which the first three just say that more follow. For
    // the configuration 12 10 this looks for 05 80 80 80 02 12 10.
    std::vector<uint8_t> descriptor{5, 0x80, 0x80, 0x80, uint8_t(from.size())};
    descriptor.insert(descriptor.end(), from.begin(), from.end());
    const auto config = std::search(entry, head.end(), descriptor.begin(), descriptor.end());
    // Without the entry the second search starts at the end and finds nothing, so one test covers
    // both. The lengths must be equal because the descriptor's own length is not patched.
    if (config == head.end() || from.size() != to.size()) return {};

    const int64_t entryAt = entry - head.begin();
    const int64_t configAt = config - head.begin() + int64_t(descriptor.size() - from.size());
    // The rate is the upper half of a number with 16 bits of fraction: 48000 becomes BB 80.
    return {{entryAt + int64_t(kChannels), {0, uint8_t(channels)}},
            {entryAt + int64_t(kRate), {uint8_t(sampleRate >> 8), uint8_t(sampleRate)}},
            {configAt, {to.begin(), to.end()}}};
}

}  // namespace AVE
