/*
 * Encodes short clips, records them through the muxer into a temporary directory and judges the
 * result by the files and by the notices sent along the way. A test hands frames to TestRecord,
 * stops the muxer, then counts frames, looks for decode errors and measures durations. Two
 * parameterized suites cover the containers with their codecs and the tracks that start late;
 * single tests cover a record that replaces another, a slow close, and formats announced after the
 * record has begun. Stop has to come before a file is checked, because writing goes on in the
 * muxer's own thread.
 */
#include "engine/record/muxer.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <future>

#include "engine/record/test_record.h"

namespace AVE {
namespace {

using test::Clip;
using test::CountFrames;
using test::DecodeErrors;
using test::EncodeClip;
using test::TempDir;
using test::TestRecord;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

// Every container holds every frame of what it was given, and plays without a complaint. Nor does
// the application's stderr get any.
struct Case {
    // Becomes the end of the test's name, so it must be unique in the table and hold just letters,
    // digits and underscores.
    const char* name;
    const char* file;
    MuxType type;
    // What the record is asked for, as bits tested against kStreamVideo and kStreamAudio; 3 asks
    // for both. The clip may hold less than that.
    int streams;
    // For MP4 a value other than 0 asks for a fragmented file, which changes the number of audio
    // frames to expect.
    int seconds;
    // Encoder names for EncodeClip. An empty one leaves that medium out of the clip while streams
    // may still ask for it.
    const char* videoCodec;
    const char* audioCodec;
};

// GoogleTest finds this by argument-dependent lookup when it prints a parameter. Without it a
// failure would show the raw bytes of the struct.
void PrintTo(const Case& c, std::ostream* out) {
    *out << c.name;
}

class MuxerContainer : public testing::TestWithParam<Case> {};

TEST_P(MuxerContainer, HoldsEveryFrame) {
    const Case& c = GetParam();
    const Clip& clip = EncodeClip({.video = c.videoCodec, .audio = c.audioCodec});
    const TempDir dir;
    const std::string path = dir.File(c.file);
    TestRecord record;
    testing::internal::CaptureStderr();
    record.Record(clip, c.type, path, c.streams, c.seconds);
    // Stop comes before the capture ends, so that complaints made while the file is being closed
    // are caught too.
    record.muxer.Stop();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    EXPECT_THAT(record.Events(),
                ElementsAre(TestRecord::kAccepted, TestRecord::kBegun, kRecordEndedWell));
    EXPECT_EQ(DecodeErrors(path), "");
    // A medium is expected if it was both asked for and present in the clip. FlvWithoutAudio asks
    // for 3, but its clip has no audio frames, so audio is false and the file must hold none.
    const bool video = c.streams & kStreamVideo && clip.Count(true);
    const bool audio = c.streams & kStreamAudio && clip.Count(false);
    EXPECT_EQ(CountFrames(path, "v"), video ? clip.Count(true) : 0);
    // A fragmented file can't begin without its audio; one silent frame stands in.
    const bool silence = c.streams & kStreamAudio && !audio && c.type == MuxType::Mp4 && c.seconds;
    // The bool counts as 0 or 1. FragmentedMp4WithoutAudio has seconds 1 and no audio, so one
    // frame is expected; Mp4WithoutAudio has seconds 0 and expects none.
    EXPECT_EQ(CountFrames(path, "a"), audio ? clip.Count(false) : silence);
    EXPECT_NEAR(test::DurationSeconds(path), 4.0, 0.2);
}

// No frame is lost between Start and the begin of the record on the muxer's thread, and the clocks
// of the two have nothing to do with each other.
TEST(Muxer, ReplacingRecordBeginsWithTheNextFrame) {
    const Clip& clip = EncodeClip();
    const TempDir dir;
    TestRecord record;
    // The first clip's times lie far ahead of the second's. If the second record took over the
    // start time of the first, its duration would not come out near 4 seconds.
    record.Record(clip.MovedBy(72000000000), MuxType::Flv, dir.File("a.flv"));
    record.Record(clip, MuxType::Mp4, dir.File("b.mp4"));
    record.muxer.Stop();
    // The new one doesn't wait for the old one's file.
    EXPECT_THAT(record.Events(),
                UnorderedElementsAre(TestRecord::kAccepted, TestRecord::kBegun,
                                     TestRecord::kAccepted, TestRecord::kBegun, kRecordEndedWell));
    // Two records begin but a single end is told, so the replaced record ends without a notice of
    // its own. The matcher above ignores order, hence this check that the end comes last.
    EXPECT_EQ(record.Events().back(), kRecordEndedWell);
    for (const char* name : {"a.flv", "b.mp4"}) {
        EXPECT_EQ(DecodeErrors(dir.File(name)), "");
        EXPECT_EQ(CountFrames(dir.File(name), "v"), 100);
        EXPECT_NEAR(test::DurationSeconds(dir.File(name)), 4.0, 0.2);
    }
}

// A slow disk closes the former file. Notices keep their order all the same.
TEST(Muxer, TheNextRecordWaitsForNoOtherFileThanItsOwn) {
    const Clip& clip = EncodeClip();
    for (const bool isSamePath : {false, true}) {
        SCOPED_TRACE(isSamePath);
        const TempDir dir;
        const std::string path = dir.File(isSamePath ? "a.flv" : "b.flv");
        TestRecord record;
        std::promise<void> disk;
        // The hook blocks until the promise is fulfilled and so plays the slow disk. A shared
        // future can be copied along with the lambda and waited on more than once, which a plain
        // future can't.
        record.settings.closeBeside = [wait = disk.get_future().share()] { wait.wait(); };
        record.Record(clip, MuxType::Flv, dir.File("a.flv"));
        record.muxer.Finish();
        // Cleared before the second Record, so that just the first file's close hangs.
        record.settings.closeBeside = {};
        record.Record(clip, MuxType::Flv, path);
        const auto isWritten = [&] { return record.muxer.GetStatus().timeMs > 3000; };
        // The wait is short where nothing may happen and long where something must: 20 rounds of
        // 10 ms give 200 ms for the same path, 1000 rounds give up to 10 s for another path, and
        // that loop leaves as soon as the time passes 3000 ms.
        for (int i = 0; i < (isSamePath ? 20 : 1000) && !isWritten(); ++i) usleep(10000);
        EXPECT_EQ(isWritten(), !isSamePath);
        // Must come before Stop. The record on the same path is still waiting for this close, and
        // both records are expected to have ended once Stop returns.
        disk.set_value();
        record.muxer.Stop();
        std::vector<int> events = record.Events();
        // The place of kAccepted among the other notices isn't fixed, so it is taken out. What
        // remains must be strictly paired: with b.flv the second record is past 3 seconds while
        // the first is still closing, and yet its kBegun has to follow the first one's end.
        std::erase(events, TestRecord::kAccepted);
        EXPECT_THAT(events, ElementsAre(TestRecord::kBegun, kRecordEndedWell, TestRecord::kBegun,
                                        kRecordEndedWell));
        EXPECT_EQ(DecodeErrors(path), "");
    }
}

// The columns are name, file, type, streams, seconds, video encoder and audio encoder. The file's
// extension is that of the type asked for, even in the rows where the codec leads to another
// container.
constexpr Case kCases[] = {
    {"Flv", "a.flv", MuxType::Flv, 3, 0, "libx264", "aac"},
    {"Mp4", "a.mp4", MuxType::Mp4, 3, 0, "libx264", "aac"},
    {"FragmentedMp4", "a.mp4", MuxType::Mp4, 3, 1, "libx264", "aac"},
    {"Matroska", "a.mkv", MuxType::Matroska, 3, 0, "libx264", "aac"},
    {"MpegTs", "a.ts", MuxType::MpegTs, 3, 0, "libx264", "aac"},
    {"Hls", "a.m3u8", MuxType::Hls, 3, 2, "libx264", "aac"},
    {"Mp3", "a.mp3", MuxType::Mp3, 1, 0, "libx264", "libmp3lame"},
    {"Aac", "a.aac", MuxType::Aac, 1, 0, "libx264", "aac"},
    {"FlvVideoOnly", "a.flv", MuxType::Flv, 2, 0, "libx264", "aac"},
    {"FlvAudioOnly", "a.flv", MuxType::Flv, 1, 0, "libx264", "aac"},
    {"Mp4AudioOnly", "a.mp4", MuxType::Mp4, 1, 0, "libx264", "aac"},
    {"TsAudioOnly", "a.ts", MuxType::MpegTs, 1, 0, "libx264", "aac"},
    {"FlvMp3", "a.flv", MuxType::Flv, 3, 0, "libx264", "libmp3lame"},
    {"TsMp3", "a.ts", MuxType::MpegTs, 3, 0, "libx264", "libmp3lame"},
    {"H265Mp4", "a.mp4", MuxType::Mp4, 3, 0, "libx265", "aac"},
    {"H265FragmentedMp4", "a.mp4", MuxType::Mp4, 3, 1, "libx265", "aac"},
    {"H265InFlvBecomesMp4", "a.flv", MuxType::Flv, 3, 0, "libx265", "aac"},
    {"H265Ts", "a.ts", MuxType::MpegTs, 3, 0, "libx265", "aac"},
    {"H265Hls", "a.m3u8", MuxType::Hls, 3, 2, "libx265", "aac"},
    {"Vp8Matroska", "a.mkv", MuxType::Matroska, 3, 0, "libvpx", "aac"},
    {"Vp8InMp4BecomesMatroska", "a.mp4", MuxType::Mp4, 3, 0, "libvpx", "aac"},
    // Streams that never bring what was asked for.
    {"FlvWithoutAudio", "a.flv", MuxType::Flv, 3, 0, "libx264", ""},
    {"FlvWithoutVideo", "a.flv", MuxType::Flv, 3, 0, "", "aac"},
    {"Mp4WithoutAudio", "a.mp4", MuxType::Mp4, 3, 0, "libx264", ""},
    {"Mp4WithoutVideo", "a.mp4", MuxType::Mp4, 3, 0, "", "aac"},
    {"MatroskaWithoutAudio", "a.mkv", MuxType::Matroska, 3, 0, "libx264", ""},
    {"MatroskaWithoutVideo", "a.mkv", MuxType::Matroska, 3, 0, "", "aac"},
    {"TsWithoutAudio", "a.ts", MuxType::MpegTs, 3, 0, "libx264", ""},
    {"TsWithoutVideo", "a.ts", MuxType::MpegTs, 3, 0, "", "aac"},
    {"FragmentedMp4WithoutAudio", "a.mp4", MuxType::Mp4, 3, 1, "libx264", ""},
    {"FragmentedMp4WithoutVideo", "a.mp4", MuxType::Mp4, 3, 1, "", "aac"},
};
// One medium begins two seconds after the other, when containers are open already.
struct LateCase {
    // Also the source of the test's name, so two entries of the same type need different files.
    const char* file;
    MuxType type;
    int seconds;
};
// The bool tells which medium is late: true for video, false for audio.
class MuxerLateTrack : public testing::TestWithParam<std::tuple<LateCase, bool>> {};

TEST_P(MuxerLateTrack, GoesIntoTheSameFile) {
    const auto& [c, videoIsLate] = GetParam();
    Clip clip = EncodeClip({.seconds = 8});
    // Removes the beginning of the late medium from a copy of the clip. Its format stays in the
    // clip, so the record knows from the start what will come.
    std::erase_if(clip.frames, [&](const Clip::Frame& f) {
        return f.isVideo == videoIsLate && f.dts < 59000000;
    });
    const TempDir dir;
    const std::string path = dir.File(c.file);
    TestRecord record;
    record.Record(clip, c.type, path, kStreamBoth, c.seconds);
    record.muxer.Stop();
    EXPECT_EQ(DecodeErrors(path), "");
    EXPECT_EQ(CountFrames(path, "v"), clip.Count(true));
    // Late audio in a fragmented MP4 costs one silent frame at the beginning, which is counted on
    // top of the real ones. Late video needs no such filler.
    const bool silence = c.type == MuxType::Mp4 && c.seconds && !videoIsLate;
    EXPECT_EQ(CountFrames(path, "a"), clip.Count(false) + silence);
    // The file lasts the full 8 seconds whichever medium is late. The beginning of the file is
    // printed on failure, which is readable for an HLS playlist.
    EXPECT_NEAR(test::DurationSeconds(path), 8.0, 0.2) << test::ReadFile(path).substr(0, 1500);
}

// Gathers the decoder configuration from the key frames, as bytes to search for in a recorded
// file. Both parsers are fed, and the clip's codec decides whose record is returned.
std::vector<uint8_t> VideoConfig(const Clip& clip) {
    CAvcConfig avc;
    CHevcConfig hevc;
    for (const Clip::Frame& f : clip.Only(true).frames) {
        if (!f.isKey) continue;
        avc.Update(f.data);
        hevc.Update(f.data);
    }
    return clip.video.codec == kCodecH265Length ? hevc.Record() : avc.Record();
}

// A picture that comes later than audio can wait for it meets a container that is open already.
TEST(MuxerLateVideo, IsDescribedAsItIs) {
    for (const char* codec : {"libx264", "libx265"}) {
        for (const LateCase& c :
             {LateCase{"f.mp4", MuxType::Mp4, 2}, LateCase{"a.mkv", MuxType::Matroska, 0}}) {
            Clip clip = EncodeClip({.video = codec, .seconds = 16});
            std::erase_if(clip.frames,
                          [](const Clip::Frame& f) { return f.isVideo && f.dts < 129000000; });
            const TempDir dir;
            const std::string path = dir.File(c.file);
            // H.265 goes into MP4, which without fragments has its description at the end.
            if (codec == std::string("libx265") && c.type == MuxType::Matroska) continue;
            TestRecord record;
            // The record begins with the codec known but the size not. The true format follows in
            // OnVideoFormat, right before the first picture, and has to find its way into the open
            // file.
            MediaFormat unknownSize = clip.video;
            unknownSize.width = unknownSize.height = 0;
            record.Record({.video = unknownSize, .audio = clip.audio, .frames = {}}, c.type, path,
                          kStreamBoth, c.seconds);
            bool announced = false;
            for (const Clip::Frame& f : clip.frames) {
                if (f.isVideo && !announced) record.muxer.OnVideoFormat(clip.video);
                announced |= f.isVideo;
                // The file follows each second, and must not change its mind at its end.
                if (&f == &clip.frames.back()) sleep(2);
                record.Push(f);
            }
            record.muxer.Stop();
            EXPECT_EQ(DecodeErrors(path), "");
            EXPECT_EQ(CountFrames(path, "v"), clip.Count(true));
            // The description must stand near the beginning, where a player reads it before the
            // frames.
            const std::string head = test::ReadFile(path).substr(0, 4096);
            const auto config = VideoConfig(clip);
            // The configuration is searched as a string with an explicit length, since it may
            // contain zero bytes.
            EXPECT_NE(head.find(std::string(config.begin(), config.end())), head.npos) << path;
            // Widths are searched as two bytes, the higher one first: 320 is 1 * 256 + 64, or 01
            // 40, and 640 is 2 * 256 + 128, or 02 80. Neither has a zero byte, so a plain literal
            // will do.
            EXPECT_NE(head.find("\x01\x40"), head.npos) << "a width of 320";
            EXPECT_EQ(head.find("\x02\x80"), head.npos) << "a width of 640";
        }
    }
}

// What was announced for audio that had not come yet is corrected when it comes.
TEST(MuxerLateAudio, IsDescribedAsItIs) {
    const Clip& full = EncodeClip({.seconds = 8, .audioChannels = 1});
    for (const LateCase& c :
         {LateCase{"f.mp4", MuxType::Mp4, 1}, {"a.mkv", MuxType::Matroska, 0}}) {
        Clip clip = full;
        std::erase_if(clip.frames,
                      [](const Clip::Frame& f) { return !f.isVideo && f.dts < 59000000; });
        const TempDir dir;
        const std::string path = dir.File(c.file);
        TestRecord record;
        record.Announce({.video = clip.video});
        // No audio format is given here, although both streams are asked for. It comes with
        // OnAudioFormat just before the first audio frame.
        record.Record({.video = clip.video, .frames = {}}, c.type, path, kStreamBoth, c.seconds);
        bool announced = false;
        for (const Clip::Frame& f : clip.frames) {
            if (!f.isVideo && !announced) record.muxer.OnAudioFormat(clip.audio);
            announced |= !f.isVideo;
            record.Push(f);
        }
        record.muxer.Stop();
        EXPECT_EQ(DecodeErrors(path), "");
        // One frame of tolerance leaves room for the silent frame of a fragmented MP4.
        EXPECT_NEAR(CountFrames(path, "a"), clip.Count(false), 1);
        const std::string remuxed = dir.File("x.flv");  // only what the file tells
        // Starts at 6 seconds, well after the audio has set in, and copies without decoding.
        EXPECT_EQ(test::RunCommand("ffmpeg -v error -ss 6 -i " + path + " -c copy " + remuxed), "");
        // ffprobe prints fields in its own order, not in the order asked for: first the sample
        // rate, then the single channel the clip was encoded with.
        EXPECT_EQ(test::RunCommand("ffprobe -v error -select_streams a -show_entries "
                                   "stream=channels,sample_rate -of csv=p=0 " +
                                   remuxed),
                  "44100,1\n")
            << path;
        EXPECT_TRUE(record.Files().empty());
    }
}

TEST(MuxerLateAudio, MayHaveAnotherCodecThanExpected) {
    Clip clip = EncodeClip({.audio = "libmp3lame", .seconds = 8});
    std::erase_if(clip.frames, [](const Clip::Frame& f) { return !f.isVideo && f.dts < 39000000; });
    for (const LateCase& c : {LateCase{"a.ts", MuxType::MpegTs, 0},
                              {"a.flv", MuxType::Flv, 0},
                              {"a.m3u8", MuxType::Hls, 10}}) {
        const TempDir dir;
        const std::string path = dir.File(c.file);
        TestRecord record;
        record.Record({.video = clip.video, .audio = {}, .frames = {}}, c.type, path, kStreamBoth,
                      c.seconds);
        bool announced = false;
        for (const Clip::Frame& f : clip.frames) {
            if (!f.isVideo && !announced) record.muxer.OnAudioFormat(clip.audio);
            announced |= !f.isVideo;
            record.Push(f);
        }
        record.muxer.Stop();
        EXPECT_EQ(DecodeErrors(path), "");
        // The count is exact, as no silent frame is put into these containers.
        EXPECT_EQ(CountFrames(path, "a"), clip.Count(false)) << path;
    }
}

// A channel's MP3 record tells nothing of the next one, whose pictures may come first.
TEST(MuxerLateAudio, OwesNothingToTheRecordBefore) {
    const Clip& clip = EncodeClip();
    for (const LateCase& c :
         {LateCase{"a.mp4", MuxType::Mp4, 0}, {"a.mkv", MuxType::Matroska, 0}}) {
        const TempDir dir;
        TestRecord record;
        record.Record(EncodeClip({.audio = "libmp3lame"}), MuxType::Mp3, dir.File("a.mp3"),
                      kStreamAudio);
        record.muxer.Stop();
        const Clip pictures = clip.Only(true), sound = clip.Only(false);
        // One picture is enough to begin the second record, and no audio format is passed along.
        record.Record({.video = clip.video, .frames = {pictures.frames[0]}}, c.type,
                      dir.File(c.file));
        // Waits for the second kBegun, the first being that of the MP3 record. Otherwise the audio
        // format could arrive before the container is open, and the case would not be tested.
        while (std::ranges::count(record.Events(), TestRecord::kBegun) < 2)
            std::this_thread::yield();
        record.muxer.OnAudioFormat(clip.audio);
        record.Push(sound);
        record.muxer.Stop();
        EXPECT_EQ(CountFrames(dir.File(c.file), "a"), clip.Count(false)) << c.file;
    }
}

// Both MP4 entries have the same type; f.mp4 is the fragmented one.
constexpr LateCase kLateCases[] = {{"a.flv", MuxType::Flv, 0},   {"a.mp4", MuxType::Mp4, 0},
                                   {"f.mp4", MuxType::Mp4, 1},   {"a.mkv", MuxType::Matroska, 0},
                                   {"a.ts", MuxType::MpegTs, 0}, {"a.m3u8", MuxType::Hls, 2}};
INSTANTIATE_TEST_SUITE_P(All, MuxerLateTrack,
                         testing::Combine(testing::ValuesIn(kLateCases), testing::Bool()),
                         [](const auto& info) {
                             // Dots aren't allowed in test names. The file f.mp4 with late video
                             // becomes f_mp4_video.
                             std::string name = std::get<0>(info.param).file;
                             std::replace(name.begin(), name.end(), '.', '_');
                             return name + (std::get<1>(info.param) ? "_video" : "_audio");
                         });

INSTANTIATE_TEST_SUITE_P(All, MuxerContainer, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace AVE
