// The names, playlists and side files of records.

#include <gmock/gmock.h>
#include <unistd.h>

#include <clocale>
#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <set>
#include <thread>

#include "engine/codec/audio/aac_config.h"
#include "engine/record/hls_playlist.h"
#include "engine/record/record_names.h"
#include "engine/record/test_record.h"

namespace AVE {
namespace {

using test::Clip;
using test::CountFrames;
using test::EncodeClip;
using test::ReadFile;
using test::TempDir;
using test::TestRecord;
using testing::MatchesRegex;

// Frame times count in units of 100 ns, so 4 * kSecond is four seconds of stream time.
constexpr int64_t kSecond = 10000000;

// The stem ends at the first dot of the file name, while the metadata name replaces what follows
// the last one: "/rec/a.b.mp4" gives "a" but "/rec/a.b.ini". A dot in a directory counts for
// neither, as "/rec.d/a" shows.
TEST(RecordNames, SplitPathsAndTellTime) {
    const struct {
        const char *path, *directory, *stem, *metadata;
    } cases[] = {
        {"/rec/a.b.mp4", "/rec/", "a", "/rec/a.b.ini"},
        {"/rec.d/a", "/rec.d/", "a", "/rec.d/a.ini"},
        {"/a.flv", "/", "a", "/a.ini"},
        {"a.", "", "a", "a.ini"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(SplitRecordPath(c.path).directory, c.directory) << c.path;
        EXPECT_EQ(SplitRecordPath(c.path).stem, c.stem) << c.path;
        EXPECT_EQ(MetadataFileName(c.path), c.metadata) << c.path;
    }
    using namespace std::chrono;
    // The text is UTC down to the millisecond: 14 digits for 2023-11-14 22:13:20, then 007 with
    // its zeros. These 17 digits are what the patterns [0-9]{17} below look for in file names.
    EXPECT_EQ(FileTimeText(system_clock::time_point(milliseconds(1700000000007))),
              "20231114221320007");
}

TEST(HlsPlaylist, GrowsAndCorrectsItsTarget) {
    const TempDir dir;
    const std::string path = dir.File("a.m3u8");
    // Copied into a string before the next call, which may overwrite the text that setlocale
    // returned.
    const std::string old = setlocale(LC_ALL, nullptr);
    setlocale(LC_ALL, "de_DE.UTF-8");  // would print 8,2
    CHlsPlaylist list;
    ASSERT_TRUE(list.Open(path, 10));
    ASSERT_TRUE(list.AddSegment("/x/s_0.ts", 8.2));
    // head stops right before the target duration, so the checks can put the expected number
    // between head and rest.
    const std::string head = "#EXTM3U\r\n#EXT-X-VERSION:3\r\n#EXT-X-TARGETDURATION:";
    const std::string rest = "\r\n#EXT-X-MEDIA-SEQUENCE:0\r\n#EXTINF:8.200000,\r\ns_0.ts\r\n";
    EXPECT_EQ(ReadFile(path), head + "10" + rest);
    // Players may read it before its end.
    CHlsPlaylist longer;
    const std::string longerPath = dir.File("b.m3u8");
    // 12.7 is above the announced 9, so the list on disk has to say 13 before Close. The second,
    // shorter segment must not lower it again.
    ASSERT_TRUE(longer.Open(longerPath, 9) && longer.AddSegment("/x/s_0.ts", 12.7) &&
                longer.AddSegment("/x/s_1.ts", 9));
    EXPECT_EQ(ReadFile(longerPath),
              head +
                  "13\r\n#EXT-X-MEDIA-SEQUENCE:0\r\n#EXTINF:12.700000,\r\ns_0.ts\r\n"
                  "#EXTINF:9.000000,\r\ns_1.ts\r\n");
    // Close puts one digit where two stood. The whole file is compared, so nothing of the longer
    // text may remain at its end.
    ASSERT_TRUE(list.Close());
    EXPECT_EQ(ReadFile(path), head + "9" + rest + "#EXT-X-ENDLIST");
    // The locale belongs to the whole process and would otherwise change how later tests print
    // numbers.
    setlocale(LC_ALL, old.c_str());
}

// Segments end at the first key frame, or audio frame, behind their time.
TEST(RecordFiles, HlsSegments) {
    const TempDir dir;
    const Clip& clip = EncodeClip({.seconds = 8});
    TestRecord record;
    record.Record(clip, MuxType::Hls, dir.File("live.m3u8"), kStreamVideo, 3);
    record.muxer.Stop();
    // Eight seconds give 3 + 3 and a rest. At 25 pictures a second the last one stands at 7.96 s,
    // so the rest is 1.96 and not 2.
    EXPECT_THAT(ReadFile(dir.File("live.m3u8")),
                testing::ContainsRegex("#EXTINF:3.000000,\r\nlive_[0-9]{17}_0.ts\r\n"
                                       "#EXTINF:3.000000,\r\nlive_[0-9]{17}_1.ts\r\n"
                                       "#EXTINF:1.9[0-9]*,\r\nlive_[0-9]{17}_2.ts\r\n#EXT-X-END"));
    const auto files = record.Files();
    ASSERT_EQ(files.size(), 3u);
    EXPECT_EQ(files[1].kind, 2);
    // The times told to the application must agree with the 3.000000 that the playlist gives for
    // the same segment.
    EXPECT_EQ(files[1].endMs - files[1].beginMs, 3000u);
    EXPECT_EQ(test::DecodeErrors(files[1].path), "");
}

// Keeps the order of the file, so that front() and back() are the first and last packet of the
// wanted medium.
std::vector<test::Packet> Packets(const std::string& path, bool video) {
    auto packets = test::ProbePackets(path);
    std::erase_if(packets, [&](const test::Packet& p) { return p.video != video; });
    return packets;
}

// Players begin at the begin of any segment: there has to be a key frame, however rare they are.
TEST(RecordFiles, HlsSegmentsWithSoundBeginWithAKeyFrame) {
    // With segments of 2 s and a key frame each 5 s the cuts have to wait for 5, 10 and 15 s,
    // which makes four files. Key frames at 1 or 2 s allow a cut at each even second and make
    // eight.
    for (const int keySeconds : {1, 2, 5}) {
        const Clip& clip = EncodeClip({.seconds = 16, .keyFrameEvery = keySeconds * 25});
        const TempDir dir;
        TestRecord record;
        record.Record(clip, MuxType::Hls, dir.File("live.m3u8"), kStreamBoth, 2);
        record.muxer.Stop();
        const auto files = record.Files();
        ASSERT_GE(files.size(), 3u);
        // Declared outside the loop over the files because the counters have to run on from one
        // segment to the next. A fresh map for each file would hide a restart.
        std::map<int, int> counters;  // of the packets of each stream, across segments
        for (const auto& file : files) {
            const auto packets = Packets(file.path, true);
            ASSERT_FALSE(packets.empty());
            EXPECT_TRUE(packets[0].key) << keySeconds;
            const std::string ts = ReadFile(file.path);
            // MPEG-TS is a row of packets of 188 bytes. A shorter rest at the end is not read.
            for (size_t at = 0; at + 188 <= ts.size(); at += 188) {
                // The packet identifier has 13 bits: the low five of byte 1 and the whole of byte
                // 2. The cast keeps a char of 0x80 or more from spreading its sign over the upper
                // bits; for byte 1 the mask does that.
                const int stream = (ts[at + 1] & 0x1F) << 8 | uint8_t(ts[at + 2]);
                const bool hasPayload = ts[at + 3] & 0x10;
                const auto last = counters.find(stream);
                const int counter = ts[at + 3] & 0x0F;
                if (last != counters.end()) {
                    // The four-bit counter advances with packets that carry payload and stands
                    // still for the others. After 15 comes 0, since (15 + 1) & 0x0F is 0. The
                    // first packet of a stream has no predecessor and just sets the start.
                    ASSERT_EQ(counter, (last->second + hasPayload) & 0x0F) << file.path << at;
                }
                counters[stream] = counter;
            }
        }
        // Live players trust both from the begin on.
        const std::string list = ReadFile(dir.File("live.m3u8"));
        // Reading through the playlist joins the segments, so a break in the time stamps between
        // two files can show here although each file decodes by itself.
        EXPECT_EQ(test::DecodeErrors(dir.File("live.m3u8")), "");
        EXPECT_NEAR(test::DurationSeconds(dir.File("live.m3u8")), 16, 0.2) << list;
    }
}

// Sound takes over when the pictures end.
TEST(RecordFiles, HlsSegmentsGoOnWithoutPictures) {
    // A copy, as frames are taken out of it. Pictures last about four seconds, enough for two
    // segments of 2 s, while sound runs on to 16 s. Five or more files therefore prove that sound
    // alone closes segments.
    Clip clip = EncodeClip({.seconds = 16});
    std::erase_if(clip.frames,
                  [](const Clip::Frame& f) { return f.isVideo && f.dts > 4 * kSecond; });
    const TempDir dir;
    TestRecord record;
    record.Record(clip, MuxType::Hls, dir.File("live.m3u8"), kStreamBoth, 2);
    record.muxer.Stop();
    EXPECT_GE(record.Files().size(), 5u) << ReadFile(dir.File("live.m3u8"));
}

// Pictures and sound of one record go into files of their own. The clip is first bent so that
// sound arrives after the first picture yet bears an earlier time, and still no frame may be
// missing from either file.
TEST(RecordFiles, SeparateAudio) {
    struct {
        MuxType type;
        int seconds, mode;
        const char *video, *audio;
    } const cases[] = {
        {MuxType::Mp4, 0, 1, "/a_V_[0-9]{17}.mp4", "/a_A_[0-9]{17}.aac"},
        {MuxType::MpegTs, 0, 1, "/a_V_[0-9]{17}.ts", "/a_A_[0-9]{17}.ts"},
        {MuxType::Hls, 2, 2, "/a_V_[0-9]{17}.m3u8", "/a_A_[0-9]{17}.m3u8"},
    };
    for (const auto& c : cases) {
        const TempDir dir;
        Clip clip = EncodeClip();
        // Sound that comes behind the first picture may yet begin a little before it.
        const auto picture = std::ranges::find(clip.frames, true, &Clip::Frame::isVideo);
        // Brings the first picture to the front and moves what stood before it back by one place,
        // so the sounds keep their order.
        std::rotate(clip.frames.begin(), picture, picture + 1);
        const auto sound = std::ranges::find(clip.frames, false, &Clip::Frame::isVideo);
        // Puts the first sound 10 ms before the first picture: with the sound at 23 ms and the
        // picture at 0, late is 33 ms and the sound moves to -10 ms. The other sounds move by the
        // same amount.
        const int64_t late = sound->dts - clip.frames[0].dts + 10 * kMs;
        for (Clip::Frame& frame : clip.frames) frame.dts -= frame.isVideo ? 0 : late;
        TestRecord record;
        record.Record(clip, c.type, dir.File("a.x"), kStreamBoth, c.seconds, c.mode);
        record.muxer.Stop();
        auto files = record.Files();
        for (const auto& file : files) EXPECT_LE(file.beginMs, file.endMs) << file.path;
        std::erase_if(files, [](const auto& f) { return f.endMs != 0; });  // closed segments
        ASSERT_EQ(files.size(), 2u);
        // Brings the picture file to index 0, its kind being the greater one, whichever of the two
        // was told first.
        std::ranges::sort(files, std::greater(), &TestRecord::File::kind);
        EXPECT_THAT(files[0].path, MatchesRegex(dir.Path() + c.video));
        EXPECT_THAT(files[1].path, MatchesRegex(dir.Path() + c.audio));
        EXPECT_EQ(test::CountFrames(files[0].path, "v"), clip.Count(true));
        EXPECT_EQ(test::CountFrames(files[1].path, "a"), clip.Count(false));
        EXPECT_EQ(test::DecodeErrors(files[0].path) + test::DecodeErrors(files[1].path), "");
    }
}

// Who joins them again has them in step, though one medium came a second after the other.
TEST(RecordFiles, SeparateFilesBeginTogether) {
    const Clip& clip = EncodeClip();
    const int64_t late = clip.frames[0].dts + kSecond;
    for (const auto& [type, isVideoLate] :
         {std::pair(MuxType::Mp4, false), std::pair(MuxType::Mp4, true),
          std::pair(MuxType::Flv, true), std::pair(MuxType::Matroska, true)}) {
        const TempDir dir;
        Clip part = clip;
        // Takes the first second from one medium: from the pictures if isVideoLate is set,
        // otherwise from the sound.
        std::erase_if(part.frames,
                      [&](const auto& f) { return f.isVideo == isVideoLate && f.dts < late; });
        TestRecord record;
        record.Record(part, type, dir.File("a.x"), kStreamBoth, 0, 1);
        record.muxer.Stop();
        for (const auto& file : record.Files()) {
            if (file.kind == kStreamVideo) {
                const auto pictures = Packets(file.path, true);
                // This holds for late pictures too: the first one is placed at the begin of the
                // file instead of at 1000 ms, while the last keeps its place. Had all of them been
                // moved, the last would read about 2960 ms.
                EXPECT_NEAR(double(pictures.front().ptsMs), 0, 100) << file.path;
                EXPECT_NEAR(double(pictures.back().ptsMs), 4000, 100) << file.path;
            } else {
                // Late sound has to be made up with silence. One second is about 43 frames of 1024
                // samples at 44.1 kHz, far more than the 3 by which the count may differ.
                EXPECT_NEAR(CountFrames(file.path, "a"), clip.Count(false), 3);
            }
            EXPECT_EQ(test::DecodeErrors(file.path), "");
        }
    }
}

TEST(RecordFiles, NewCodecGoesOnInANewFile) {
    const TempDir dir;
    const Clip& h264 = EncodeClip();
    // Moved behind the four seconds of the first clip, so that stream time runs on across the
    // change of codec.
    const Clip h265 = EncodeClip({.video = "libx265"}).MovedBy(4 * kSecond);
    TestRecord record;
    record.Record(h264, MuxType::Flv, dir.File("a.flv"));
    record.muxer.OnVideoFormat(h265.video);
    record.Push(h265);
    record.muxer.Stop();
    const auto files = record.Files();
    ASSERT_EQ(files.size(), 2u);
    EXPECT_EQ(files[0].path, dir.File("a.flv"));
    // H.265 leaves FLV for MP4. The first file keeps the name that was asked for, and the second
    // has the time behind its stem.
    EXPECT_THAT(files[1].path, MatchesRegex(dir.Path() + "/a_[0-9]{17}.mp4"));
    for (const auto& file : files) {
        EXPECT_EQ(test::DecodeErrors(file.path), "");
        // No picture at the border may be lost or written to both files.
        EXPECT_EQ(test::CountFrames(file.path, "v"), 100);
        EXPECT_NEAR(test::DurationSeconds(file.path), 4, 0.2);
    }
}

TEST(RecordFiles, NewPictureSizeStaysInTheFile) {
    const Clip& small = EncodeClip();
    const Clip large = EncodeClip({.video = "libx264 -s 640x360"}).MovedBy(4 * kSecond);
    // The 1 for f.mp4 asks for MP4 in fragments: MetadataTellsWhatWasRecorded passes a 2 in that
    // place and reads fmp4=true.
    for (const auto& [name, type, seconds] :
         {std::tuple("a.flv", MuxType::Flv, 0), std::tuple("a.mp4", MuxType::Mp4, 0),
          std::tuple("f.mp4", MuxType::Mp4, 1), std::tuple("a.mkv", MuxType::Matroska, 0),
          std::tuple("a.ts", MuxType::MpegTs, 0)}) {
        const TempDir dir;
        TestRecord record;
        record.Record(small, type, dir.File(name), kStreamBoth, seconds);
        record.muxer.OnVideoFormat(large.video);
        record.Push(large);
        record.muxer.Stop();
        EXPECT_EQ(test::DecodeErrors(dir.File(name)), "") << name;
        // Looking at the first name is enough: had the record gone on in another file, the count
        // here would stop at 100.
        EXPECT_EQ(CountFrames(dir.File(name), "v"), 200) << name;
    }
}

// MP4 ends its file when stereo turns into mono, while FLV takes the new format into the same one.
// Files() lists two files for the split record and none for the FLV record, so the file asked for
// is also decoded by its name.
TEST(RecordFiles, NewAudioGoesOnInANewFileWhereItMust) {
    const TempDir dir;
    const Clip &stereo = EncodeClip(), mono = EncodeClip({.audioChannels = 1}).MovedBy(4 * kSecond);
    for (const auto& [name, type, count] :
         {std::tuple("a.mp4", MuxType::Mp4, 2u), std::tuple("a.flv", MuxType::Flv, 0u)}) {
        TestRecord record;
        record.Record(stereo, type, dir.File(name));
        record.muxer.OnAudioFormat(mono.audio);
        record.Push(mono);
        record.muxer.Stop();
        const auto files = record.Files();
        ASSERT_EQ(files.size(), count);
        EXPECT_EQ(test::DecodeErrors(dir.File(name)), "");
        for (const auto& file : files) EXPECT_EQ(test::DecodeErrors(file.path), "");
    }
}

// The first file ends before its picture has come.
TEST(RecordFiles, NewAudioBeforeTheFirstPicture) {
    // A record of both media gets one second of stereo, then mono, and its first picture at 2.5 s.
    // The change of sound thus falls into a time when no picture has come.
    const Clip stereo = EncodeClip({.video = "", .seconds = 1});
    Clip mono = EncodeClip({.audioChannels = 1}).MovedBy(kSecond);
    std::erase_if(mono.frames, [](const auto& f) { return f.isVideo && f.dts < 5 * kSecond / 2; });
    for (const auto& [name, type] :
         {std::pair("a.mkv", MuxType::Matroska), std::pair("f.mp4", MuxType::Mp4)}) {
        const TempDir dir;
        TestRecord record;
        record.Record(stereo, type, dir.File(name), kStreamBoth, 1);
        record.Announce(mono);
        record.Push(mono);
        record.muxer.Stop();
        EXPECT_EQ(test::DecodeErrors(dir.File(name)), "");
        EXPECT_EQ(CountFrames(dir.File(name), "a"), stereo.Count(false));
    }
}

// Times of FLV wrap after 24.8 days, those of MPEG-TS after 26.5 hours, and MP4 can't tell a pause
// of 6.6 hours. After its first second the stream goes on with pictures or sound alone, one second
// after each pause.
TEST(RecordFiles, GoesOnInANewFileWhereTimesWouldBeWrong) {
    // The pauses add up: the parts for FLV begin at 0, 20 and 40 days. The second fits below 24.8
    // days and the third does not, so the first file lasts 480 hours and the next one starts anew.
    // For MP4 a single pause of 7 hours is too long, hence three files.
    const struct {
        const char* name;
        MuxType type;
        int64_t pauseHours;
        bool pictures;
        std::vector<int64_t> fileHours;
    } cases[] = {{"a.flv", MuxType::Flv, 480, true, {480, 0}},
                 {"a.ts", MuxType::MpegTs, 20, true, {20, 0}},
                 {"sound.flv", MuxType::Flv, 480, false, {480, 0}},
                 {"sound.ts", MuxType::MpegTs, 20, false, {20, 0}},
                 {"a.mp4", MuxType::Mp4, 7, true, {0, 0, 0}}};
    const Clip& clip = EncodeClip({.seconds = 1});
    for (const auto& c : cases) {
        const TempDir dir;
        // Its muxer is not started. CRecord writes to its sinks directly, and Files() then tells
        // which files there were.
        TestRecord told;
        CStreamFormats formats;
        RecordClock clock;
        RecordCounters counters;
        CAvcConfig avc;
        // fillSilence is off because hours of pause would otherwise count as missing sound.
        CRecord record({.path = dir.File(c.name), .type = c.type, .fillSilence = false},
                       {told.muxer.Sinks(), formats, clock, counters, avc});
        ASSERT_TRUE(record.Open());
        for (const int64_t part : {0, 1, 2}) {
            Clip next = part == 0 ? clip : clip.Only(c.pictures);
            // Moves the key mark from the first picture after the pause to the fourth, so a new
            // file becomes due before a key frame has come.
            if (part > 0 && c.type == MuxType::Mp4)  // not all go on with a key frame
                std::swap(next.frames[0].isKey, next.frames[3].isKey);
            // frames is a member of the temporary clip, and the loop keeps that temporary alive to
            // its end.
            for (const Clip::Frame& f : next.MovedBy(part * c.pauseHours * 3600 * kSecond).frames) {
                const auto frame = MakeRef<CRefDataBuffer>();
                frame->AllocOwnBuffer(kAdtsHeaderSize + int(f.data.size()));
                // The payload begins kAdtsHeaderSize bytes into the buffer, which leaves room for
                // an ADTS header in front of it. The length counts the payload alone.
                frame->planes[0].data += kAdtsHeaderSize;
                frame->planes[0].length = int(f.data.size());
                std::ranges::copy(f.data, frame->planes[0].data);
                frame->dts = f.dts;
                frame->pts = f.pts;
                frame->flags = f.isVideo && f.isKey ? uint32_t{kFrameKey} : 0;
                frame->format = f.isVideo ? clip.video : clip.audio;
                f.isVideo ? record.WriteVideo(frame) : record.WriteAudio(frame);
            }
        }
        record.Close();
        const auto files = told.Files();
        ASSERT_EQ(files.size(), c.fileHours.size()) << c.name;
        for (size_t i = 0; i < files.size(); ++i)
            EXPECT_NEAR(test::DurationSeconds(files[i].path), double(c.fileHours[i]) * 3600 + 1, 1)
                << c.name;
    }
}

// Names tell the time, and many files may begin within a millisecond, also of records whose paths
// differ behind the first dot only.
TEST(RecordFiles, NeverTakeTheNameOfAnother) {
    const TempDir dir;
    const RecordSinks sinks;
    std::atomic<uint64_t> bytes{0};
    // One set for each thread, so no lock is needed. They are merged after the threads have
    // joined.
    std::set<std::string> names[4];
    std::vector<std::thread> records;
    for (auto& ofRecord : names) {
        records.emplace_back([&] {
            const RecordSettings settings{.path = dir.File("a.flv")};
            for (int i = 0; i < 50; ++i) {
                CRecordOutput output(settings, sinks, CRecordOutput::Part::Video, bytes);
                if (output.OpenFileFor(MuxType::Flv)) ofRecord.insert(output.LastPath());
            }
        });
    }
    for (auto& record : records) record.join();
    // merge leaves behind what names[0] already holds. A name taken twice, or a file that did not
    // open, makes the sum fall short of 4 * 50 = 200.
    for (int i : {1, 2, 3}) names[0].merge(names[i]);
    EXPECT_EQ(names[0].size(), 200u);
}

TEST(RecordFiles, RecordWithoutAFrameIsNoSuccessAndLeavesNoFile) {
    const TempDir dir;
    for (const auto& [name, type, separate] :
         {std::tuple("a.mp4", MuxType::Mp4, 0), std::tuple("a.m3u8", MuxType::Hls, 0),
          std::tuple("a.flv", MuxType::Flv, 1), std::tuple("a.m3u8", MuxType::Hls, 1)}) {
        TestRecord record;
        record.settings.writeMetadata = true;
        record.Record({}, type, dir.File(name), kStreamBoth, 2, separate);
        record.muxer.Stop();
        EXPECT_EQ(record.Events().back(), kRecordFailed) << name;
    }
    // Looks at all cases together, and also covers the metadata file that writeMetadata asks for
    // and the playlists of HLS.
    EXPECT_TRUE(std::filesystem::is_empty(dir.File("")));
}

TEST(RecordFiles, ShortRecordWithoutAPictureHoldsItsAudio) {
    const TempDir dir;
    const Clip clip = EncodeClip({.video = "", .seconds = 1});
    TestRecord record;
    record.Record(clip, MuxType::Mp4, dir.File("a.mp4"));
    // No picture came before Stop, so Stop has to leave the sound in the file instead of giving it
    // up with the missing picture.
    record.muxer.Stop();
    EXPECT_EQ(test::DecodeErrors(dir.File("a.mp4")), "");
    EXPECT_EQ(CountFrames(dir.File("a.mp4"), "a"), clip.Count(false));
}

// Audio of before the first picture is left out, and no silence stands in for the time before it.
TEST(RecordFiles, AudioThatBeginsBeforeThePicture) {
    const TempDir dir;
    // A stream time that starts at six minutes exposes silence counted from zero: it would add
    // about 15500 frames.
    Clip clip = EncodeClip().MovedBy(360 * kSecond);
    for (Clip::Frame& f : clip.frames)
        if (!f.isVideo) f.dts -= kSecond / 2;
    TestRecord record;
    record.Record(clip, MuxType::Flv, dir.File("a.flv"));
    record.muxer.Stop();
    EXPECT_EQ(test::DecodeErrors(dir.File("a.flv")), "");
    // Half a second is about 21 frames of 23.2 ms. They lie before the first picture and are
    // dropped; the margin allows for where the cut falls.
    EXPECT_NEAR(CountFrames(dir.File("a.flv"), "a"), clip.Count(false) - 20, 3);
}

// Audio stops coming: after a while silence goes on in its place.
TEST(RecordFiles, SilenceStandsInForMissingAudio) {
    const TempDir dir;
    const Clip& clip = EncodeClip();
    Clip begin = clip;
    const int64_t end = clip.frames[0].dts + kSecond / 5;
    std::erase_if(begin.frames, [end](const auto& f) { return f.dts > end; });
    TestRecord record;
    record.muxer.SetSilencePeriod(40);
    record.Record(begin, MuxType::Flv, dir.File("a.flv"));
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    record.muxer.Stop();
    // The 500 ms have room for about 21 frames of silence. Asking for just more than 4 leaves a
    // slow machine plenty of time.
    EXPECT_GT(CountFrames(dir.File("a.flv"), "a"), begin.Count(false) + 4);

    // A hole in the stream's own time is filled at once.
    record.muxer.SetSilencePeriod(10000);
    for (const int rate : {44100, 22050}) {
        const Clip& whole = EncodeClip({.audioRate = rate});
        Clip hole = whole;
        std::erase_if(hole.frames, [](const auto& f) {
            return !f.isVideo && f.dts > 2 * kSecond && f.dts < 3 * kSecond;
        });
        record.Record(hole, MuxType::Mp4, dir.File("b.mp4"));
        record.muxer.Stop();
        EXPECT_EQ(test::DecodeErrors(dir.File("b.mp4")), "") << rate;
        // The hole takes about 43 frames at 44100 and half as many at 22050, so the number of
        // silent frames has to follow the sample rate.
        EXPECT_EQ(CountFrames(dir.File("b.mp4"), "a"), whole.Count(false)) << rate;
    }
}

// Where only the number of frames tells the time, the odd ends of pauses must not add up.
TEST(RecordFiles, SoundFilesKeepTheirTimeThroughManyPauses) {
    constexpr int kPauses = 30;
    constexpr double kFrameMs = 1024 / 44.1;
    const Clip clip = EncodeClip().Only(false);
    const struct {
        const char* name;
        MuxType type;
        SeparateAudio separate;
    } cases[] = {{"a.aac", MuxType::Aac, SeparateAudio::No},
                 {"a.mp4", MuxType::Mp4, SeparateAudio::Aac}};
    for (const auto& c : cases) {
        const TempDir dir;
        TestRecord record;
        record.muxer.Start({.path = dir.File(c.name),
                            .streams = kStreamAudio,
                            .separateAudio = c.separate,
                            .type = c.type});
        record.muxer.OnAudioFormat(clip.audio);
        // The same frame is sent again and again with new times, as just the number of frames is
        // checked.
        Clip::Frame frame = clip.frames[10];
        for (int pause = 0; pause <= kPauses; ++pause) {
            for (int i = 0; i < 5; ++i) {
                // Five frames cover 116 ms of each 500, which leaves a hole of 384 ms to fill.
                frame.dts = frame.pts = int64_t((1000 + pause * 500 + i * kFrameMs) * kMs);
                record.Push(frame);
            }
        }
        record.muxer.Stop();
        // Taking the first entry works because the record leaves a single file, whatever name it
        // was given.
        const std::string file = std::filesystem::directory_iterator(dir.File(""))->path();
        // From one burst to the next there are 500 / 23.22 = 21.5 frames. Rounding each pause by
        // itself would be wrong by half a frame thirty times, about 15 in all, whereas 15000 /
        // 23.22 + 5 = 651 may be missed by one.
        EXPECT_NEAR(CountFrames(file, "a"), kPauses * 500 / kFrameMs + 5, 1) << c.name;
    }
}

// After a pause the stream goes on with the next time stamp, which silence has filled by then.
TEST(RecordFiles, AudioComesBackAfterSilence) {
    const TempDir dir;
    const Clip clip = EncodeClip({.video = "", .seconds = 4});
    TestRecord record;
    record.muxer.SetSilencePeriod(300);
    // Starts the record with the format alone. The frames follow one by one, in step with the
    // clock.
    record.Record({.video = {}, .audio = clip.audio, .frames = {}}, MuxType::Aac, dir.File("a.aac"),
                  kStreamAudio);
    for (size_t i = 0; i < 150; ++i) {
        // 23 ms is about the length of a frame, so the stream keeps to real time. The 650 ms
        // before frame 20 exceed the period of 300, and silence sets in.
        usleep(i == 20 ? 650000 : 23000);
        record.Push(clip.frames[i]);
    }
    record.muxer.Stop();
    const auto& last = clip.frames[149].data;
    // The bytes of the last frame at the very end prove that sound was taken up again, although
    // its time stamps lagged behind the silence.
    EXPECT_TRUE(test::ReadFile(dir.File("a.aac")).ends_with(std::string(last.begin(), last.end())));
}

// The connection stalls for longer than sound may be missing, and then brings all that it held.
// Frames also come with the same time, four at once.
TEST(RecordFiles, NoSoundIsLostInAStall) {
    const TempDir dir;
    Clip clip = EncodeClip();
    int sounds = 0;
    int64_t bunch = 0;
    for (Clip::Frame& f : clip.frames) {
        if (f.isVideo) continue;
        // Four sounds in a row get the time of the first of them.
        if (sounds++ % 4 == 0) bunch = f.dts;
        f.dts = f.pts = bunch;
    }
    // Stable, because the sounds of a bunch now have equal times and must keep their order.
    std::ranges::stable_sort(clip.frames, {}, &Clip::Frame::dts);
    TestRecord record;
    record.muxer.SetSilencePeriod(100);
    record.Record({.video = clip.video, .audio = clip.audio, .frames = {}}, MuxType::Flv,
                  dir.File("a.flv"));
    for (size_t i = 0; i < clip.frames.size(); ++i) {
        if (i == 20) std::this_thread::sleep_for(std::chrono::milliseconds(1500));
        record.Push(clip.frames[i]);
    }
    record.muxer.Stop();
    // An exact count rules out lost sound as well as silence left beside it: 1.5 s of that would
    // be about 64 more frames.
    EXPECT_EQ(CountFrames(dir.File("a.flv"), "a"), clip.Count(false));
}

// Servers send the last seconds at once. A pause then takes nothing from the sound that follows.
TEST(RecordFiles, SilenceDoesNotRunAheadOfTheClock) {
    const TempDir dir;
    const Clip clip = EncodeClip({.video = "", .seconds = 4});
    TestRecord record;
    record.muxer.SetSilencePeriod(100);
    record.Record({.video = {}, .audio = clip.audio, .frames = {}}, MuxType::Aac, dir.File("a.aac"),
                  kStreamAudio);
    for (size_t i = 0; i < 150; ++i) {
        // A hundred frames are 2.3 s of sound, sent in almost no time. They still cover the 500 ms
        // of waiting, so nothing is missing although the period of 100 has passed.
        if (i == 100) std::this_thread::sleep_for(std::chrono::milliseconds(500));
        record.Push(clip.frames[i]);
    }
    record.muxer.Stop();
    // Silence for the wait would have covered about 21 frames from number 100 on, and 105 lies
    // among them.
    const auto& next = clip.frames[105].data;
    EXPECT_NE(test::ReadFile(dir.File("a.aac")).find(std::string(next.begin(), next.end())),
              std::string::npos);
}

TEST(RecordFiles, MetadataTellsWhatWasRecorded) {
    const TempDir dir;
    TestRecord record;
    record.settings.writeMetadata = true;
    record.Record(EncodeClip(), MuxType::Mp4, dir.File("a.mp4"), kStreamBoth, 2);
    record.muxer.Stop();
    // The whole text has to match, which also fixes the order of the keys. The last of 100
    // pictures stands at 3960 ms, hence 39 and two more digits.
    EXPECT_THAT(ReadFile(dir.File("a.ini")),
                MatchesRegex("\\[metadata\\]\ncontainer=mp4\nfilepath=" + dir.File("a.mp4") +
                             "\nfmp4=true\naudiocodec=AAC-LC\nvideoduration_ms=39[0-9]{2}\n"
                             "audioduration_ms=40[0-9]{2}\nresolutionchange=false\n"
                             "maxwidth=320\nmaxheight=180\n"));
}

// The application gets the same bytes that a file would hold. What would be a second file, because
// the codec changed, comes behind the first one.
TEST(RecordFiles, SinkTakesTheBytes) {
    for (const MuxType type : {MuxType::Mp4, MuxType::Flv}) {
        const TempDir dir;
        const std::string path = dir.File("both");
        std::unique_ptr<FILE, int (*)(FILE*)> out(fopen(path.c_str(), "wb"), fclose);
        TestRecord record;
        record.settings.toSink = true;
        // Answers with the number of bytes taken, so a short write shows as a smaller number.
        record.muxer.Sinks().data = [&](const auto&, const uint8_t* data, int size) {
            return int(fwrite(data, 1, size_t(size), out.get()));
        };
        record.muxer.Sinks().seek = [&](const auto&, int64_t offset, int whence) {
            return fseek(out.get(), offset, whence);
        };
        record.Record(EncodeClip(), type, "of the application");
        const Clip h265 = EncodeClip({.video = "libx265"}).MovedBy(4 * kSecond);
        record.muxer.OnVideoFormat(h265.video);
        record.Push(h265);
        record.muxer.Stop();
        // Closes the file before it is read, as bytes may still wait in the buffer of stdio.
        out.reset();
        EXPECT_EQ(record.Events().back(), kRecordEndedWell);

        const std::string both = ReadFile(path);
        // The type of a box follows its four-byte size, so the second file begins 4 bytes before
        // the last "ftyp". If there is none, the result is huge and fails the upper bound; if just
        // the first file has one, it is 0 and fails the lower.
        const size_t second = both.rfind("ftyp") - 4;  // H.265 goes into MP4
        ASSERT_GT(second, 10000u);
        ASSERT_LT(second, both.size());
        // Each part has to play alone. Seeks for the second file that counted from the begin of
        // the sink would damage the first.
        for (const std::string& part : {both.substr(0, second), both.substr(second)}) {
            // The temporary stream closes at the end of the statement, so the decoder finds the
            // whole part. The second round replaces the first.
            std::ofstream(dir.File("one"), std::ios::binary) << part;
            EXPECT_EQ(test::DecodeErrors(dir.File("one")), "");
            EXPECT_EQ(test::CountFrames(dir.File("one"), "v"), 100);
        }
    }
}

}  // namespace
}  // namespace AVE
