#include <gtest/gtest.h>

#include "engine/framework/engine_config.h"
#include "engine/video/media_side_info_receiver.h"
#include "engine/video/media_side_info_sender.h"

namespace AVE {
namespace {

using Bytes = std::vector<uint8_t>;

Bytes Sei(const Bytes& payload, int type, bool h265) {
    Bytes out(payload.size() + payload.size() / 255 + 64);
    int size = int(out.size());
    EXPECT_EQ(CMediaSideInfo::BuildSeiNalu(payload.data(), int(payload.size()), type, h265,
                                           out.data(), &size),
              0);
    out.resize(size);
    return out;
}

Bytes Custom(const Bytes& payload, int kind) {
    Bytes out(payload.size() + 9);
    int size = int(out.size());
    EXPECT_EQ(CMediaSideInfo::BuildCustomNalu(payload.data(), int(payload.size()), kind, out.data(),
                                              &size),
              0);
    return out;
}

TEST(MediaSideInfo, SizesSurviveTheRoundTrip) {
    for (const size_t size : {0, 1, 254, 255, 256, 300, 510, 4000}) {
        for (const bool h265 : {false, true}) {
            const Bytes payload(size, 0x41);
            const Bytes nalu = Sei(payload, kSeiUser, h265);
            CMediaSideInfo::Message message;
            ASSERT_TRUE(
                CMediaSideInfo::ParseSeiPayload(std::span(nalu).subspan(4), h265, &message));
            EXPECT_EQ(Bytes(message.payload.begin(), message.payload.end()), payload);
            EXPECT_EQ(message.kind, kSideInfoUser);

            Bytes tooSmall(nalu.size() - 1);
            int room = int(tooSmall.size());
            EXPECT_EQ(CMediaSideInfo::BuildSeiNalu(payload.data(), int(size), kSeiUser, h265,
                                                   tooSmall.data(), &room),
                      -1);
            EXPECT_EQ(room, 0);
        }
    }
}

TEST(MediaSideInfo, MixedStreamsTakeMessagesAlone) {
    const struct {
        const char* what;
        Bytes unit;  // behind 4 bytes
        bool h265, taken;
    } cases[] = {
        {"user", Sei({1, 2}, kSeiUser, false), false, true},
        {"user, H.265", Sei({1, 2}, kSeiUser, true), true, true},
        {"picture timing", Sei({1, 2}, 1, false), false, false},
        {"captions", Sei({1, 2}, 4, true), true, false},
        {"custom", Custom({1, 2}, kSideInfoUser), false, true},
        {"free type", {0, 0, 0, 1, 0x19, 'a', 'b'}, false, false},
        {"too long", Sei(Bytes(100000, 'x'), kSeiUser, false), false, false},
        {"too long, custom", Custom(Bytes(100000, 'x'), kSideInfoUser), false, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(CMediaSideInfo::HoldsMessage(std::span(c.unit).subspan(4), c.h265), c.taken)
            << c.what;
}

TEST(MediaSideInfo, EmulationPreventionIsUndone) {
    const Bytes plain = {0, 0, 0, 0, 1, 0, 0, 3, 5, 0, 0, 4, 0, 0};
    const Bytes safe = CMediaSideInfo::InsertEmulationPrevention(plain);
    EXPECT_EQ(safe, (Bytes{0, 0, 3, 0, 0, 3, 1, 0, 0, 3, 3, 5, 0, 0, 4, 0, 0}));
    EXPECT_EQ(CMediaSideInfo::RemoveEmulationPrevention(safe), plain);
}

TEST(MediaSideInfoReceiver, DeliversTheKindAndTheData) {
    struct {
        const char* what;
        bool h265;
        Bytes nalu;
        Bytes delivered;
    } cases[] = {
        {"H.265 SEI",
         true,
         {0x4E, 1, 0xF5, 3, 'A', 'B', 'C', 0x80},
         {0, 0, 3, 0xE9, 'A', 'B', 'C'}},
        {"internal", true, {0x4E, 1, 0xF4, 1, 'A', 0x80}, {}},
        {"unknown type", true, {0x4E, 1, 0x01, 1, 'A', 0x80}, {}},
        {"size beyond the unit", true, {0x4E, 1, 0xF5, 0xFF, 0xFF}, {}},
        {"header alone", true, {0x4E, 1}, {}},
        {"whole H.264 SEI", false, {6, 5, 1, 'A', 0x80}, {0, 0, 3, 0xE8, 6, 5, 1, 'A', 0x80}},
        {"custom unit", false, {0x18, 0, 0, 3, 0xE9, 'A'}, {0, 0, 3, 0xE9, 'A'}},
        {"internal custom unit", false, {0x18, 0, 0, 3, 0xEA, 'A'}, {}},
        {"short custom unit", false, {0x18, 0, 0, 3}, {}}};
    for (const auto& c : cases) {
        CMediaSideInfoReceiver receiver;
        Bytes out;
        const bool got = c.h265 ? receiver.ParseSeiFiltered(c.nalu, true, &out)
                                : receiver.ParseSei(c.nalu, &out);
        EXPECT_EQ(got, !c.delivered.empty()) << c.what;
        EXPECT_TRUE(!got || out == c.delivered) << c.what;
    }
}

TEST(MediaSideInfoReceiver, FiltersUnregisteredMessages) {
    GetEngineConfig().SetConfig("unregister_sei_filter=abc");
    CMediaSideInfoReceiver receiver;
    GetEngineConfig().SetConfig("unregister_sei_filter=");
    const Bytes match = Sei({'a', 'b', 'c', 'd'}, kSeiUnregistered, false);
    const Bytes other = Sei({'a', 'b'}, kSeiUnregistered, false);
    Bytes out;
    EXPECT_TRUE(receiver.ParseSeiFiltered(std::span(match).subspan(4), false, &out));
    EXPECT_EQ(out, (Bytes{0, 0, 3, 0xEC, 'a', 'b', 'c', 'd'}));
    EXPECT_FALSE(receiver.ParseSeiFiltered(std::span(other).subspan(4), false, &out));
}

struct Frame : MediaFrame {
    explicit Frame(Bytes bytes, uint32_t frameFlags = 0) : payload(std::move(bytes)) {
        flags = frameFlags;
        planes[0].data = payload.data();
        planes[0].length = int32_t(payload.size());
    }
    Bytes payload;
};

Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

const Bytes kSps = {0, 0, 0, 2, 0x67, 1};
const Bytes kPps = {0, 0, 0, 2, 0x68, 1};
const Bytes kSlice = {0, 0, 0, 2, 0x65, 1};
const Bytes kVps265 = {0, 0, 0, 2, 0x40, 1};
const Bytes kSlice265 = {0, 0, 0, 2, 0x26, 1};

TEST(MediaSideInfoSender, InsertsInTheRecordsForm) {
    const Bytes text = {'x', 0, 0, 1};
    const Bytes safeText = {'x', 0, 0, 3, 1};
    struct {
        const char* what;
        bool h265;
        int codec;
        Bytes item, inserted;
    } cases[] = {
        {"SEI", false, kCodecH264, Sei(text, kSeiUser, false), Sei(text, kSeiUser, false)},
        {"custom", false, kCodecH264, Custom(text, 1001), Custom(text, 1001)},
        {"SEI from H.265", false, kCodecH265, Sei(text, kSeiUser, true),
         Sei(text, kSeiUser, false)},
        {"internal from H.265", false, kCodecH265, Sei(safeText, kSeiInternal, true),
         Custom(text, 1002)},
        {"SEI to H.265", true, kCodecH264, Sei(text, kSeiUser, false), Sei(text, kSeiUser, true)},
        {"custom to H.265", true, kCodecH264, Custom(text, 1001), Sei(text, kSeiUser, true)},
        {"internal to H.265", true, kCodecH264, Custom(text, 1002),
         Sei(safeText, kSeiInternal, true)},
        {"H.265", true, kCodecH265, Sei(text, kSeiUser, true), Sei(text, kSeiUser, true)},
        {"unknown unit to H.265", true, kCodecH264, {0, 0, 0, 2, 0x19, 1}, {}}};
    for (const auto& c : cases) {
        CMediaSideInfoSender sender;
        sender.SetMediaSideFlags(true, false, 1, 1);
        Bytes item = c.item;
        std::fill_n(item.begin(), 4, uint8_t{0xEE});  // a placeholder
        sender.SendMediaSideInfo(item.data(), int(item.size()), c.codec);
        const Bytes sets = c.h265 ? kVps265 : kSps + kPps;
        const Bytes slice = c.h265 ? kSlice265 : kSlice;
        Frame frame(sets + slice, kFrameKey);
        frame.dts = 77;
        MediaFrame& out = sender.InsertIntoFrame(frame, c.h265);
        EXPECT_EQ(Bytes(out.Payload().begin(), out.Payload().end()), sets + c.inserted + slice)
            << c.what;
        EXPECT_EQ(out.dts, 77);
        EXPECT_EQ(&sender.InsertIntoFrame(frame, c.h265), &frame) << "the queue is empty again";
    }
}

TEST(MediaSideInfoSender, QueueIsBounded) {
    CMediaSideInfoSender sender;
    const Bytes big = Sei(Bytes(3000, 'x'), kSeiUser, false);
    sender.SendMediaSideInfo(big.data(), int(big.size()), kCodecH264);
    EXPECT_TRUE(sender.IsQueueEmpty()) << "not started";
    sender.SetMediaSideFlags(true, false, 1, 1);
    sender.SendMediaSideInfo(big.data(), 4, kCodecH264);
    EXPECT_TRUE(sender.IsQueueEmpty()) << "no unit behind the length";
    for (int i = 0; i < 25; ++i) sender.SendMediaSideInfo(big.data(), int(big.size()), kCodecH264);
    Frame frame(kSlice);
    EXPECT_EQ(size_t(sender.InsertIntoFrame(frame, false).planes[0].length),
              kSlice.size() + 20 * big.size());
}

TEST(MediaSideInfoSender, CarriesItselfWithoutVideo) {
    CMediaSideInfoSender sender;
    std::vector<int64_t> carriers;
    int formats = 0;
    const auto onData = [&](MediaFrame& f) {
        EXPECT_EQ(f.flags, 0x823u);
        EXPECT_EQ(f.dts, f.pts);
        EXPECT_EQ(f.planes[0].length, 44);
        carriers.push_back(f.dts / 10000);
        return 0;
    };
    const auto onFormat = [&](const MediaFormat& f) {
        formats += f.codec == kCodecH264Length && f.width == 16;
        return 0;
    };
    // The second record begins at 0 again.
    for (int record = 0; record < 2; ++record) {
        sender.SetMediaSideFlags(true, false, 1, 1);
        for (int64_t ms = 0; ms < 5000; ms += 500)
            sender.SendSingleFrame(ms * 10000, onData, onFormat);
    }
    EXPECT_EQ(carriers, (std::vector<int64_t>{0, 2500, 0, 2500}));
    EXPECT_EQ(formats, 2);

    const Bytes item = Custom({'x'}, 1001);
    sender.SendMediaSideInfo(item.data(), int(item.size()), kCodecH264);
    std::vector<Bytes> sent;
    const auto keep = [&](MediaFrame& f) {
        EXPECT_EQ(f.flags, 0x803u);
        sent.emplace_back(f.Payload().begin(), f.Payload().end());
        return 0;
    };
    sender.OnTick(10000, false, keep, {});
    EXPECT_EQ(sent, std::vector<Bytes>{item});
    EXPECT_TRUE(sender.IsQueueEmpty());
}

}  // namespace
}  // namespace AVE
