/*
 * Feeds FLV tags to CFlvDemuxer and configuration records to the two parsers it needs, and
 * compares what comes out byte by byte. A configuration record becomes parameter sets behind start
 * codes, which go ahead of the first picture; the pictures have the lengths of their units
 * replaced by start codes as well. Tag times are in ms, frame times in units of 100 ns. The
 * fixture connects both output pins to one sink and starts a play, since the demuxer sends its end
 * events only during one. Reset begins a new stream within a test.
 */
#include "engine/modules/net-src/rtmp-src/flv_demuxer.h"

#include <gtest/gtest.h>

#include <atomic>

#include "engine/codec/audio/aac_config.h"
#include "engine/framework/frame_limit.h"
#include "engine/framework/log.h"
#include "engine/modules/net-src/rtmp-src/frame_sink.h"
#include "engine/modules/net-src/rtmp-src/parameter_sets.h"

namespace AVE {
namespace {

using Bytes = std::vector<uint8_t>;

// One SPS and one PPS, each behind a length of two bytes. The low five bits of 0xE1 count the SPS;
// the 1 after the SPS counts the PPS.
const Bytes kAvcRecord{1, 100, 0, 31, 0xFF, 0xE1, 0, 2, 0x67, 1, 1, 0, 2, 0x68, 2};
const Bytes kAvcSets{0, 0, 0, 1, 0x67, 1, 0, 0, 0, 1, 0x68, 2};

// Puts the 23 bytes of fixed fields before the arrays; the last of those bytes counts the arrays,
// and count may claim more than there are.
Bytes HevcRecord(const Bytes& arrays, uint8_t count) {
    Bytes record(23);
    record[0] = 1;
    record[22] = count;
    record.insert(record.end(), arrays.begin(), arrays.end());
    return record;
}

TEST(ParameterSets, ReadsRecordsAndNeverBeyondTheirEnd) {
    // An array is a type, a count of two bytes, and units with a length of two bytes each: two
    // units of type 32 here, then one of type 33.
    const Bytes hevcArrays{32, 0, 2, 0, 1, 0xA, 0, 2, 0xB, 0xB, 33, 0, 1, 0, 1, 0xC};
    const Bytes hevcSets{0, 0, 0, 1, 0xA, 0, 0, 0, 1, 0xB, 0xB, 0, 0, 0, 1, 0xC};
    const struct {
        const char* what;
        bool (*parse)(std::span<const uint8_t>, Bytes&);
        Bytes record, sets;
        size_t smallest;  // a record cut shorter than this is refused
    } cases[] = {
        {"AVC", ParseAvcConfig, kAvcRecord, kAvcSets, kAvcRecord.size()},
        {"HEVC", ParseHevcConfig, HevcRecord(hevcArrays, 2), hevcSets, 23 + hevcArrays.size()},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Bytes out;
        EXPECT_TRUE(c.parse(c.record, out));
        EXPECT_EQ(out, c.sets);
        for (size_t size = 0; size < c.smallest; ++size) {
            const Bytes cut(c.record.begin(), c.record.begin() + size);  // ASan guards its end
            EXPECT_FALSE(c.parse(cut, out)) << size;
            // A failed parse also clears out, which still held the sets of the parse before.
            EXPECT_TRUE(out.empty());
        }
    }

    Bytes out;
    // 0xE2 announces two SPS, of one byte each, and the 2 after them two PPS.
    const Bytes twoOfEach{1, 100,  0, 31, 0xFF, 0xE2, 0, 1, 0x67, 0,
                          1, 0x67, 2, 0,  1,    0x68, 0, 1, 8};
    EXPECT_TRUE(ParseAvcConfig(twoOfEach, out));
    EXPECT_EQ(out, (Bytes{0, 0, 0, 1, 0x67, 0, 0, 0, 1, 0x67, 0, 0, 0, 1, 0x68, 0, 0, 0, 1, 8}));
    EXPECT_FALSE(ParseAvcConfig(Bytes{1, 100, 0, 31, 0xFF, 0xE0, 1, 0, 1, 0x68}, out)) << "no SPS";
    Bytes extended = kAvcRecord;
    extended.insert(extended.end(), {0xFD, 0xF8, 0xF8, 0});
    EXPECT_TRUE(ParseAvcConfig(extended, out)) << "High profile appends fields";
    // The array claims 65535 units, but the record ends after the first, which is empty.
    EXPECT_FALSE(ParseHevcConfig(HevcRecord({32, 255, 255, 0, 0}, 255), out));
}

TEST(ParameterSets, AreKeptUpToWhatEncodersMake) {
    constexpr uint8_t kSps = 0x67, kPps = 0x68, kSei = 6;
    constexpr uint8_t kHevcVps = 32 << 1, kHevcSps = 33 << 1, kHevcPps = 34 << 1,
                      kHevcSei = 39 << 1;
    // 6740 bytes of units are still kept, 9030 are too many. A SEI that is too long is left out
    // and the sets before it stay; sets that are too long cost the whole record.
    const struct {
        const char* what;
        bool hevc;
        std::vector<std::pair<uint8_t, size_t>> units;  // first byte and size
        size_t kept;                                    // of them, from the first on
    } cases[] = {
        {"scaling lists and the encoder's settings",
         true,
         {{kHevcVps, 40}, {kHevcSps, 2100}, {kHevcPps, 2100}, {kHevcSei, 2500}},
         4},
        {"a long SEI", true, {{kHevcVps, 40}, {kHevcSps, 60}, {kHevcPps, 8}, {kHevcSei, 60000}}, 3},
        {"a long SEI among the sets", false, {{kSps, 30}, {kPps, 8}, {kSei, 60000}}, 2},
        {"long sets", true, {{kHevcVps, 40}, {kHevcSps, 60}, {kHevcPps, 9000}}, 0},
        {"long together", false, {{kSps, 30}, {kPps, 3000}, {kPps, 3000}, {kPps, 3000}}, 0},
    };
    for (const auto& c : cases) {
        const auto count = uint8_t(c.units.size());
        // The HEVC array gives its type as 0, so nothing but a unit's own first byte says what it
        // is.
        Bytes record = c.hevc ? HevcRecord({0, 0, count}, 1) : Bytes{1, 100, 0, 31, 0xFF, 0xE1};
        Bytes sets, out;
        for (size_t i = 0; i < count; ++i) {
            const auto [type, size] = c.units[i];
            // An AVC record counts its PPS before the second unit; a SEI among them is counted as
            // one too.
            if (!c.hevc && i == 1) record.push_back(count - 1);
            record.insert(record.end(), {uint8_t(size >> 8), uint8_t(size)});
            record.insert(record.end(), size, type);
            if (i >= c.kept) continue;
            sets.insert(sets.end(), {0, 0, 0, 1});
            sets.insert(sets.end(), size, type);
        }
        EXPECT_EQ((c.hevc ? ParseHevcConfig : ParseAvcConfig)(record, out), c.kept > 0) << c.what;
        EXPECT_EQ(out, sets) << c.what;
    }

    Bytes padded = kAvcRecord, out;
    // The length becomes 0x4002, which the 0x4000 zeros added below fill exactly. Zeros at the end
    // of a set are dropped before its size is judged, so the result is that of the short record.
    padded[11] = 0x40;  // the upper byte of the last set's length
    padded.resize(padded.size() + 0x4000);
    EXPECT_TRUE(ParseAvcConfig(padded, out));
    EXPECT_EQ(out, kAvcSets);
}

class FlvDemuxer : public testing::Test {
protected:
    FlvDemuxer() {
        demuxer.SetOutputPin(0, sink.Pin(true));
        demuxer.SetOutputPin(1, sink.Pin(false));
        demuxer.Reset();
        demuxer.OnPlayStarted();
    }
    // Takes the tag by value, so one that is sent twice starts out the same whatever the demuxer
    // does to its bytes.
    void Video(Bytes tag, uint32_t timeMs) {
        demuxer.OnVideoTag(tag.data(), static_cast<int>(tag.size()), timeMs);
    }
    void Audio(Bytes tag, uint32_t timeMs) {
        demuxer.OnAudioTag(tag.data(), static_cast<int>(tag.size()), timeMs);
    }
    // Sends a record as a key frame tag: codec in the low four bits, packet type 0 for
    // configuration, then three bytes of composition time.
    void Header(uint8_t codec, const Bytes& record) {
        Bytes tag{static_cast<uint8_t>(0x10 | codec), 0, 0, 0, 0};
        tag.insert(tag.end(), record.begin(), record.end());
        Video(tag, 0);
    }

    test::FrameSink sink;
    NetSourceStatus status;
    NetSourceCallbacks callbacks;
    CFlvDemuxer demuxer{status, callbacks};
};

TEST_F(FlvDemuxer, PictureFollowsItsParameterSets) {
    Header(7, kAvcRecord);
    // Key frame at 40 ms with a composition time of 80, so it is decoded at 400000 and shown at
    // 1200000. It holds two units, of 7 bytes and of 1.
    Video({0x17, 1, 0, 0, 80, 0, 0, 0, 7, 0x65, 9, 9, 9, 9, 9, 9, 0, 0, 0, 1, 0x41}, 40);
    // 0xFFFFFF is -1 in 24 bits, so this one is shown at 79 ms, before its decoding time.
    Video({0x27, 1, 0xFF, 0xFF, 0xFF, 0, 0, 0, 1, 0x41}, 80);

    const auto frames = sink.Frames();
    ASSERT_EQ(frames.size(), 3u);
    EXPECT_EQ(frames[0].flags, 0x163u);
    EXPECT_EQ(frames[0].payload, kAvcSets);
    // The header came at 0, but the sets wait for the first picture and take its time.
    EXPECT_EQ(frames[0].dts, 400000);
    EXPECT_EQ(frames[1].flags, 0x123u);
    EXPECT_EQ(frames[1].codec, kCodecH264);
    EXPECT_EQ(frames[1].payload, (Bytes{0, 0, 0, 1, 0x65, 9, 9, 9, 9, 9, 9, 0, 0, 0, 1, 0x41}));
    EXPECT_EQ(frames[1].dts, 400000);
    EXPECT_EQ(frames[1].pts, 1200000);
    EXPECT_EQ(frames[2].flags, 0x103u);
    EXPECT_EQ(frames[2].pts, 790000) << "composition times may be negative";
}

TEST_F(FlvDemuxer, HevcKeepsItsOwnCodec) {
    Header(12, HevcRecord({32, 0, 1, 0, 1, 0xA}, 1));
    Video({0x1C, 1, 0, 0, 0, 0, 0, 0, 2, 0x26, 1}, 0);
    const auto frames = sink.Frames();
    ASSERT_EQ(frames.size(), 2u);
    EXPECT_EQ(frames[0].payload, (Bytes{0, 0, 0, 1, 0xA}));
    EXPECT_EQ(frames[1].codec, kCodecH265);
    EXPECT_EQ(frames[1].flags, 0x123u);
}

TEST_F(FlvDemuxer, MarksFramesOfSideInformation) {
    Header(7, kAvcRecord);
    const Bytes picture(20, 1);
    const struct {
        const char* what;
        Bytes units;
        bool side;
    } cases[] = {
        {"one SEI", {0, 0, 0, 2, 6, 1}, true},
        {"SEI and picture", {0, 0, 0, 1, 6, 0, 0, 0, 1, 0x41}, false},
        {"unit type beyond the standard", {0, 0, 0, 1, 0x1E}, true},
        {"empty unit, then SEI", {0, 0, 0, 0, 0, 0, 0, 1, 6}, false},
        {"IDR without a picture in it", {0, 0, 0, 1, 0x65}, true},
        {"no units at all", {}, false},
    };
    for (const auto& c : cases) {
        Bytes tag{0x27, 1, 0, 0, 0};
        tag.insert(tag.end(), c.units.begin(), c.units.end());
        Video(tag, 0);
        EXPECT_EQ((sink.Frames().back().flags & kFrameSideInfo) != 0, c.side) << c.what;
        EXPECT_EQ(sink.Frames().back().payload.size(), c.units.size()) << c.what;
    }
    // Whole tags are counted, with 5 bytes in front of the units: 6, 5 and 5 bytes of units in the
    // three flagged cases.
    EXPECT_EQ(status.Report(0).bytes[NetSourceReport::kFlaggedVideoBytes].bytes, 11u + 10 + 10);
}

TEST_F(FlvDemuxer, DropsMalformedTags) {
    Header(7, kAvcRecord);
    const size_t before = sink.Frames().size();
    for (const Bytes& tag :
         {Bytes{}, Bytes{0x17}, Bytes{0x17, 1, 0, 0}, Bytes{0x12, 1, 0, 0, 0, 1}})
        Video(tag, 0);
    for (const Bytes& tag : {Bytes{}, Bytes{0xAF}, Bytes{0xAF, 2, 1}, Bytes{0xFF, 1, 1}})
        Audio(tag, 0);
    // The configuration is still held back as well, since no valid picture has come.
    EXPECT_EQ(sink.Frames().size(), before);

    Video({0x27, 1, 0, 0, 0, 0, 0, 0, 3, 0x41, 1}, 0);  // a unit longer than the frame
    // The sets went ahead but the picture was dropped, so they are the last frame. The next one
    // claims 0xFFFFFFFF bytes and is dropped in the same way.
    EXPECT_TRUE(sink.Frames().back().IsConfig());
    Video({0x27, 1, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF, 0x41}, 0);
    EXPECT_TRUE(sink.Frames().back().IsConfig());
}

TEST_F(FlvDemuxer, TimeGoesOnAcrossTheWrapOfItsField) {
    // A time counts as wrapped when it falls from just below 2^31 or 2^32 to near 0; then the sum
    // goes on, 0x7FFFFFF0 to 0x80000018. 2600000000 ms, 30 days, is near neither, so a fall to 0
    // is a new stream.
    const struct {
        const char* what;
        std::vector<uint32_t> in;
        std::vector<int64_t> out;
    } cases[] = {
        {"FLV, 32 bits", {0xFFFFFFF0, 0x18, 0x40}, {0xFFFFFFF0, 0x100000018, 0x100000040}},
        {"RTMP, 31 bits", {0x7FFFFFF0, 0x18}, {0x7FFFFFF0, 0x80000018}},
        {"24 bits are no border", {0xFFFFF0, 0x1000018}, {0xFFFFF0, 0x1000018}},
        {"back a little", {1000, 960}, {1000, 960}},
        {"stream begun anew after a month", {2600000000, 0, 40}, {2600000000, 0, 40}},
        {"joined after a month", {0, 2600000000}, {0, 2600000000}},
    };
    for (const auto& c : cases) {
        demuxer.Reset();
        // A configuration frame leads even here, where no header tag was sent.
        const size_t first = sink.Frames().size() + 1;  // behind the configuration
        for (const uint32_t t : c.in) Video({0x27, 1, 0, 0, 0, 0, 0, 0, 1, 0x41}, t);
        std::vector<int64_t> out;
        const auto frames = sink.Frames();
        for (size_t i = first; i < frames.size(); ++i) out.push_back(frames[i].dts / 10000);
        EXPECT_EQ(out, c.out) << c.what;
    }
}

TEST_F(FlvDemuxer, SwitchingOffAndOnEndsTheStreamOnceAndBeginsItAnew) {
    Header(7, kAvcRecord);
    const Bytes frame{0x27, 1, 0, 0, 0, 0, 0, 0, 1, 0x41};
    Video(frame, 0);
    EXPECT_FALSE(demuxer.SetActive(CNetSource::kVideo, true)) << "no change";
    EXPECT_TRUE(demuxer.SetActive(CNetSource::kVideo, false));
    EXPECT_TRUE(demuxer.SetActive(CNetSource::kVideo, true));
    Video(frame, 40);
    EXPECT_EQ(sink.TakeEvents(), "video:end ");
    // Configuration and picture, twice. The header tag isn't sent again, so its sets have to
    // outlast the switch.
    ASSERT_EQ(sink.Frames().size(), 4u);
    EXPECT_TRUE(sink.Frames()[2].flags & kFrameConfig) << "the decoder behind is a new one";

    demuxer.SetActive(CNetSource::kVideo, false);
    Video(frame, 80);
    EXPECT_EQ(sink.Frames().size(), 4u);

    // Nothing to end while nothing plays.
    sink.TakeEvents();
    demuxer.OnPlayEnded();
    demuxer.SetActive(CNetSource::kAudio, false);
    demuxer.SetActive(CNetSource::kAudio, true);
    Audio({0xAF, 1, 0}, 80);
    EXPECT_EQ(sink.TakeEvents(), "");
}

// What they hold is not known before.
TEST_F(FlvDemuxer, SendsNoAacBeforeItsConfiguration) {
    // AAC at 44100 with two channels.
    const Bytes config{0x12, 0x10};
    const auto silence = GetAacSilentFrame(config.data(), 2);
    Bytes frame{0xAF, 1};
    frame.insert(frame.end(), silence.begin(), silence.end());
    for (int play = 0; play < 2; ++play) {
        // The second round shows that Reset forgets the configuration: the frame is dropped until
        // it comes again.
        demuxer.Reset();
        const size_t before = sink.Frames().size();
        Audio(frame, 0);
        EXPECT_EQ(sink.Frames().size(), before) << "play " << play;
        Audio({0xAF, 0, 0x12, 0x10}, 23);
        Audio(frame, 23);
        EXPECT_EQ(sink.Frames().size(), before + 1);
        EXPECT_EQ(sink.Formats().back().sampleRate, 44100);
    }
}

TEST_F(FlvDemuxer, LeavesOutSoundFramesThatNoEncoderMakes) {
    const Bytes config{0x12, 0x10};
    const auto silence = GetAacSilentFrame(config.data(), 2);
    Audio({0xAF, 0, config[0], config[1]}, 0);
    for (const size_t size : {1 << 20, kMaxSoundFrame, kMaxSoundFrame + 1}) {
        Bytes tag(2 + size);
        tag[0] = 0xAF, tag[1] = 1;
        // Real silence leads and zeros follow, so the decoder has something valid to read and size
        // alone decides.
        std::ranges::copy(silence, &tag[2]);
        Audio(tag, 0);
    }
    ASSERT_EQ(sink.Frames().size(), 1u);
    // Exactly the limit passes; one byte more doesn't.
    EXPECT_EQ(sink.Frames()[0].payload.size(), size_t{kMaxSoundFrame});
}

// Each change costs codecs here and behind.
TEST_F(FlvDemuxer, FollowsTheSoundOnlyThroughSoManyChanges) {
    for (int i = 0; i < 200; ++i) {
        // Changes between mono and stereo each time.
        const Bytes config{0x12, uint8_t(i % 2 ? 0x10 : 0x08)};
        const auto silence = GetAacSilentFrame(config.data(), 2);
        Bytes frame{0xAF, 1};
        frame.insert(frame.end(), silence.begin(), silence.end());
        Audio({0xAF, 0, config[0], config[1]}, i * 20);
        Audio(frame, i * 20);
    }
    EXPECT_GE(sink.Formats().size(), 10u);
    EXPECT_LE(sink.Formats().size(), 30u);
    // Each change that is followed gives one format and one frame. Equal counts mean that sound
    // after the limit is dropped and not sent under the last format.
    EXPECT_EQ(sink.Frames().size(), sink.Formats().size()) << "none under a foreign format";
}

TEST_F(FlvDemuxer, ReportsAMissingDecoderOnce) {
    int missing = 0;
    // The demuxer was built with a reference to callbacks, so one set this late is still heard.
    callbacks.decoderMissing = [&](int, int) { ++missing; };
    for (int i = 0; i < 3; ++i) Audio({0x6E, 1, 2, 3}, i * 20);  // Nellymoser
    EXPECT_EQ(missing, 1);
    EXPECT_TRUE(sink.Frames().empty());
    // Three tags of 4 bytes: sound counts as received even when nothing can decode it.
    EXPECT_EQ(status.Report(0).bytes[NetSourceReport::kAudioBytes].bytes, 12u);
}

TEST_F(FlvDemuxer, SaysOnceThatItDoesNotKnowASound) {
    // Static, since the callback has no captures to reach a local by.
    static std::atomic<int> lines;
    SetLogCallback([](int, const char*) { ++lines; });
    for (int i = 0; i < 100; ++i) Audio({0xB0, 1, 2}, i);
    // The callback holds for the whole process, so it is taken back before other tests log.
    SetLogCallback(nullptr);
    EXPECT_EQ(lines, 1);
}

}  // namespace
}  // namespace AVE
