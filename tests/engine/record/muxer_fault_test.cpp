// Records on bad streams, bad disks and in processes that die.

#include <gmock/gmock.h>
#include <malloc.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <random>

#include "engine/record/muxer.h"
#include "engine/record/test_record.h"

namespace AVE {
namespace {

using test::Clip;
using test::CountFrames;
using test::DecodeErrors;
using test::DurationSeconds;
using test::EncodeClip;
using test::TempDir;
using test::TestRecord;
using testing::Contains;
using testing::ElementsAre;

// Times count in 100 ns. Clips begin at about one second, so 3 * kSecond is two seconds into a
// clip.
constexpr int64_t kSecond = 10000000;

// Stamps of the second half of the clip, or of one frame, are changed.
struct JumpCase {
    const char* name;
    // The range includes from but not to.
    int64_t from, to;  // frames with dts in this range
    int64_t offset;
};
// GoogleTest finds this by the type of its argument and prints the name instead of the bytes of
// the struct.
void PrintTo(const JumpCase& c, std::ostream* out) {
    *out << c.name;
}

// The stream value serves as index, so it must be 1 to 3: "Restart" with 3 becomes "RestartBoth".
std::string NameOf(const std::tuple<JumpCase, int>& param) {
    const char* const streams[] = {"", "Audio", "Video", "Both"};
    return std::string(std::get<0>(param).name) + streams[std::get<1>(param)];
}

class MuxerTimeJump : public testing::TestWithParam<std::tuple<JumpCase, int>> {};

TEST_P(MuxerTimeJump, LeavesTheRightLength) {
    const auto& [c, streams] = GetParam();
    Clip clip = EncodeClip();
    // A clip cut down to one kind counts 0 for the other, so the checks below fit all three
    // choices.
    if (streams != kStreamBoth) clip = clip.Only(streams == kStreamVideo);
    for (Clip::Frame& f : clip.frames) {
        if (f.dts < c.from || f.dts >= c.to) continue;
        f.dts += c.offset;
        f.pts += c.offset;
    }
    const TempDir dir;
    const std::string path = dir.File("a.flv");
    TestRecord record;
    record.Record(clip, MuxType::Flv, path, streams);
    record.muxer.Stop();
    EXPECT_EQ(DecodeErrors(path), "");
    EXPECT_EQ(CountFrames(path, "v"), clip.Count(true));
    // A frame may fall into time that silence has filled.
    EXPECT_NEAR(CountFrames(path, "a"), clip.Count(false), 3);
    EXPECT_NEAR(DurationSeconds(path), 4.0, 0.5);
}

// Clips end at about 5 s, so 9 s means up to the end. Restart takes 3 s back to 0, before the
// clip's begin. 300000 is 30 ms, less than the 40 ms between two pictures, so at most one picture
// is hit.
constexpr JumpCase kJumps[] = {
    {"Restart", 3 * kSecond, 9 * kSecond, -3 * kSecond},
    {"Forward", 3 * kSecond, 9 * kSecond, 7200 * kSecond},
    {"OneFrameFarAhead", 3 * kSecond, 3 * kSecond + 300000, 7200 * kSecond},
    {"OneFrameFarBack", 3 * kSecond, 3 * kSecond + 300000, -7200 * kSecond},
    {"FirstFramesFarAhead", 0, kSecond + 300000, 7200 * kSecond},
};
INSTANTIATE_TEST_SUITE_P(All, MuxerTimeJump,
                         testing::Combine(testing::ValuesIn(kJumps), testing::Values(1, 2, 3)),
                         [](const auto& info) { return NameOf(info.param); });

TEST(MuxerFault, OneDisplayTimeHoursAwayLeavesTheRightLength) {
    Clip clip = EncodeClip();
    // Just the display time moves, by two hours, while the decode times stay in order.
    clip.frames[clip.frames.size() / 2].pts += 7200 * kSecond;
    clip.frames[clip.frames.size() / 2 + 1].pts += 7200 * kSecond;  // one of the two is a picture
    for (const MuxType type : {MuxType::Flv, MuxType::Mp4, MuxType::Matroska}) {
        const TempDir dir;
        TestRecord record;
        record.Record(clip, type, dir.File("a"));
        record.muxer.Stop();
        EXPECT_NEAR(test::DurationSeconds(dir.File("a")), 4, 0.2) << int(type);
    }
}

TEST(MuxerFault, PicturesOfTheSameTimeFollowEachOther) {
    Clip clip = EncodeClip({.keyFrameEvery = 1}).Only(true);  // without reordered ones
    // Each second picture takes the time of the one before: 0, 40, 80, 120 ms become 0, 0, 80, 80.
    for (size_t i = 1; i < clip.frames.size(); i += 2)
        clip.frames[i].dts = clip.frames[i].pts = clip.frames[i - 1].dts;
    const TempDir dir;
    const std::string path = dir.File("a.flv");
    TestRecord record;
    record.Record(clip, MuxType::Flv, path, kStreamVideo);
    record.muxer.Stop();
    EXPECT_EQ(DecodeErrors(path), "");
    EXPECT_EQ(CountFrames(path, "v"), clip.Count(true));
}

TEST(MuxerFault, JoinedInTheMiddleOfAPictureGroup) {
    // Half a second into the clip, behind its first key frame. Pictures can start with the next
    // one, which leaves 75 of 100, while the sound is kept from the beginning.
    const Clip clip = EncodeClip().From(kSecond + kSecond / 2);
    const TempDir dir;
    const std::string path = dir.File("a.flv");
    TestRecord record;
    record.Record(clip, MuxType::Flv, path);
    record.muxer.Stop();
    EXPECT_EQ(DecodeErrors(path), "");
    EXPECT_EQ(CountFrames(path, "v"), 75);
    EXPECT_EQ(CountFrames(path, "a"), clip.Count(false));
}

// The muxer runs in a process of its own, which is killed while frames still come.
class MuxerKilled : public testing::TestWithParam<std::tuple<const char*, MuxType, int>> {};

TEST_P(MuxerKilled, LeavesAPlayableFile) {
    const auto& [file, type, seconds] = GetParam();
    // Encoded before the fork, so that the child has the clip at hand and loses no time with
    // ffmpeg.
    const Clip& clip = EncodeClip();
    const TempDir dir;
    const std::string path = dir.File(file);
    const pid_t child = fork();
    if (child == 0) {
        TestRecord record;
        record.Record(clip.From(0), type, path, kStreamBoth, seconds);
        // Real time from here on: the file must follow within about a second.
        for (int i = 0; i < 60; ++i) {
            Clip later = clip.Only(false).MovedBy(4 * kSecond + i * kSecond / 20);
            // Two frames of sound, about 23 ms each, fill most of the 50 ms by which each round
            // moves on.
            later.frames.resize(2);
            record.Push(later);
            usleep(25000);
        }
        // Cannot be caught, so no destructor gets to finish the file. It also keeps the child from
        // running on into the other tests.
        kill(getpid(), SIGKILL);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(DecodeErrors(path), "");
    // Of 100 pictures two may be missing. The MP4 row records with a value of one second and may
    // lack another 25, which leaves 73.
    EXPECT_GE(CountFrames(path, "v"), 98 - 25 * seconds);
}
INSTANTIATE_TEST_SUITE_P(All, MuxerKilled,
                         testing::Values(std::tuple("a.flv", MuxType::Flv, 0),
                                         std::tuple("a.ts", MuxType::MpegTs, 0),
                                         std::tuple("a.mkv", MuxType::Matroska, 0),
                                         std::tuple("f.mp4", MuxType::Mp4, 1)),
                         [](const auto& info) {
                             std::string name = std::get<0>(info.param);
                             // Test names may not contain dots: "a.flv" becomes "a_flv".
                             std::replace(name.begin(), name.end(), '.', '_');
                             return name;
                         });

TEST(MuxerFault, FullDiskEndsTheRecordWithItsReason) {
    for (const auto& [file, type] :
         {std::pair("a.flv", MuxType::Flv), std::pair("a.mp4", MuxType::Mp4)}) {
        const TempDir dir;
        const std::string path = dir.File(file);
        // /dev/full can be opened, but writing to it fails for lack of space. So the record begins
        // before it ends with its reason.
        std::filesystem::create_symlink("/dev/full", path);
        TestRecord record;
        record.Record(EncodeClip(), type, path);
        record.muxer.Stop();
        // The exact list: Stop must not report a second end.
        EXPECT_THAT(record.Events(),
                    ElementsAre(TestRecord::kAccepted, TestRecord::kBegun, kRecordDiskFull));
    }
}

TEST(MuxerFault, DeletedFileIsNoGoodRecord) {
    const TempDir dir;
    const std::string path = dir.File("a.flv");
    TestRecord record;
    record.Record(EncodeClip(), MuxType::Flv, path);
    while (!std::filesystem::exists(path)) usleep(1000);
    // Must happen while the record is on. Linux lets a process go on writing to a file that has
    // lost its name, so no write tells of it.
    std::filesystem::remove(path);
    record.muxer.Stop();
    EXPECT_EQ(record.Events().back(), kRecordWriteFailed);
}

// What is on the disk when it fills up stays a good file, even one that needs its index.
TEST(MuxerFault, FullDiskLeavesAPlayableFile) {
    const TempDir dir;
    if (mount("tmpfs", dir.Path().c_str(), "tmpfs", 0, "size=6m") != 0)
        GTEST_SKIP() << "needs the right to mount";
    for (const auto& [file, type] :
         {std::pair("a.mp4", MuxType::Mp4), std::pair("a.flv", MuxType::Flv),
          std::pair("a.ts", MuxType::MpegTs)}) {
        const std::string path = dir.File(file);
        TestRecord record;
        const Clip& clip = EncodeClip();
        record.Record(clip, type, path);
        for (int i = 1; i < 200 && record.muxer.IsRecording(); ++i) {
            record.Push(clip.MovedBy(i * 4 * kSecond));
            // Waits until the muxer has caught up, so that the disk ends the record and not a full
            // queue. IsRecording is asked as well, since the time stands still once the record is
            // over.
            while (record.muxer.GetStatus().timeMs < uint32_t(i * 4000) &&
                   record.muxer.IsRecording())
                usleep(1000);
        }
        EXPECT_TRUE(record.WaitFor(kRecordDiskFull));
        record.muxer.Stop();
        EXPECT_THAT(record.Events(),
                    ElementsAre(TestRecord::kAccepted, TestRecord::kBegun, kRecordDiskFull));
        // At least half of the 6 MB disk must have been used. The file is removed below to make
        // room for the next type.
        EXPECT_GT(std::filesystem::file_size(path), 3u << 20);
        EXPECT_EQ(DecodeErrors(path), "") << file;
        std::filesystem::remove(path);
    }
    // Detaches at once, even if something still uses the mount.
    umount2(dir.Path().c_str(), MNT_DETACH);
}

// The file ends with the last byte that the disk took, whatever was still to come.
TEST(MuxerFault, BrokenDiskLeavesNoEmptyTail) {
    const TempDir dir;
    std::atomic<uint64_t> total{0};
    CRecordFile file(0, CRecordFile::kMinCache, total);
    ASSERT_TRUE(file.Open(dir.File("a")));
    // Asks for far more room than will be written. None of it may be left in the file at the end.
    file.Reserve(1 << 20);
    const std::vector<uint8_t> block(50000, 1);
    ASSERT_TRUE(file.Write(block.data(), block.size()) && file.Flush());

    rlimit old{};
    getrlimit(RLIMIT_FSIZE, &old);
    const rlimit small{60000, old.rlim_max};
    // Writing beyond the limit raises SIGXFSZ, which would kill the process if it were not
    // ignored.
    const auto oldHandler = signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    // The second block would reach from 50000 to 100000, so the disk takes 10000 bytes of it.
    // Write still succeeds, and the failure shows in Flush.
    EXPECT_TRUE(file.Write(block.data(), block.size()));
    EXPECT_FALSE(file.Flush());
    // The limit holds for the whole process, so it is lifted before anything else writes.
    setrlimit(RLIMIT_FSIZE, &old);
    signal(SIGXFSZ, oldHandler);

    file.Close();
    EXPECT_EQ(file.Failure(), kRecordWriteFailed);
    EXPECT_EQ(std::filesystem::file_size(dir.File("a")), 60000u);
}

TEST(MuxerFault, SlowDiskEndsTheRecordInsteadOfFillingMemory) {
    TestRecord record;
    // Stands for the disk: while the test holds it, the sink does not return. It is locked before
    // the record begins, so nothing gets out while 100 clips pile up.
    std::mutex disk;
    record.muxer.Sinks().data = [&](const auto&, const uint8_t*, int size) {
        std::lock_guard lock(disk);
        return size;
    };
    record.muxer.Sinks().seek = [](const auto&, int64_t, int) { return 0; };
    record.settings.toSink = true;
    const Clip& clip = EncodeClip();
    disk.lock();
    record.Record(clip, MuxType::MpegTs, "sink");
    for (int i = 1; i < 100; ++i) record.Push(clip.MovedBy(i * 4 * kSecond));
    // The muxer may be stuck in the sink, and the end of the record could not be reported before
    // that call returns.
    disk.unlock();
    EXPECT_TRUE(record.WaitFor(kRecordWriteFailed));
    // Needed before the end of the scope, where the mutex that the sink uses goes before the
    // record does.
    record.muxer.Stop();
    EXPECT_EQ(record.Events().size(), 3u);
}

// Whoever publishes may send frames of one byte, and a million of them are no 10 MB.
TEST(MuxerFault, TinyFramesDontFillMemoryEither) {
    TestRecord record;
    std::mutex disk;
    record.muxer.Sinks().data = [&](const auto&, const uint8_t*, int size) {
        std::lock_guard lock(disk);
        return size;
    };
    record.settings.toSink = true;
    const Clip& clip = EncodeClip();
    record.Record(clip, MuxType::MpegTs, "sink", kStreamAudio);
    disk.lock();
    // Bytes of the heap in use, taken while the sink is blocked, so that the growth below is what
    // the muxer keeps.
    const size_t before = mallinfo2().uordblks;
    Clip::Frame tiny = clip.frames.back();
    tiny.isVideo = false;
    tiny.data = {1};
    for (int i = 0; i < 1000000; ++i) {
        // 23 ms, about the length of an AAC frame at 44.1 kHz.
        tiny.dts += 230000;
        record.Push(tiny);
    }
    // 20 MiB for a million frames is about 21 bytes for each, whatever is stored along with the
    // one byte of data.
    EXPECT_LT(mallinfo2().uordblks, before + (20 << 20));
    disk.unlock();
    EXPECT_TRUE(record.WaitFor(kRecordWriteFailed));
    record.muxer.Stop();
}

// Frames damaged on their way: cut short, or with wrong bytes where lengths and headers stand.
TEST(MuxerFault, DamagedFramesEndNothing) {
    // A fixed seed, so that each run damages the same bytes.
    std::mt19937 random(1);
    for (const auto& [video, type] :
         {std::pair("libx264", MuxType::Mp4), std::pair("libx264", MuxType::MpegTs),
          std::pair("libx265", MuxType::Mp4), std::pair("libx265", MuxType::MpegTs),
          std::pair("libvpx", MuxType::Matroska), std::pair("libx264", MuxType::Flv),
          std::pair("libx264", MuxType::Aac)}) {
        const TempDir dir;
        TestRecord record;
        testing::internal::CaptureStderr();  // nor does anybody else get to hear of each
        // Begins without any frames. The formats follow with Announce in the rounds below.
        record.Record({}, type, dir.File("a"));
        for (int round = 0; round < 20; ++round) {
            Clip clip = EncodeClip({.video = video}).MovedBy(round * 4 * kSecond);
            for (Clip::Frame& f : clip.frames) {
                // About a quarter of the frames are cut to a random length, which may be zero.
                // Then up to three bytes among the first 120 are overwritten.
                if (random() % 4 == 0) f.data.resize(random() % (f.data.size() + 1));
                for (int i = random() % 4; i > 0 && !f.data.empty(); --i)
                    f.data[random() % std::min<size_t>(f.data.size(), 120)] = uint8_t(random());
                // 0xFF is how the sync word of ADTS and MP3 begins, so the sound looks as if it
                // had a header.
                if (!f.isVideo && random() % 4 == 0)
                    f.data.insert(f.data.begin(), {0xFF, uint8_t(random())});
            }
            record.Announce(clip);
            record.Push(clip);
        }
        record.muxer.Stop();
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "") << video;
        EXPECT_EQ(record.Events().back(), kRecordEndedWell);
    }
}

// Matroska tells times relative to a cluster, within 32 s.
TEST(MuxerFault, SlowSoundLeavesStderrAlone) {
    const Clip& clip = EncodeClip();
    Clip::Frame picture = clip.Only(true).frames.back();
    Clip::Frame sound = clip.Only(false).frames.back();
    const TempDir dir;
    TestRecord record;
    testing::internal::CaptureStderr();
    record.Record(clip, MuxType::Matroska, dir.File("a.mkv"));
    for (int i = 0; i < 1500; ++i) {
        // Pictures go on by 40 ms a round and sound by 4 ms. After 1500 rounds that is 60 s
        // against 6 s, so the two end 54 s apart.
        picture.dts = picture.pts += kSecond / 25;
        sound.dts = sound.pts += kSecond / 250;
        record.Push(picture);
        record.Push(sound);
    }
    record.muxer.Stop();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    EXPECT_EQ(record.Events().back(), kRecordEndedWell);
    EXPECT_EQ(CountFrames(dir.File("a.mkv"), "a"), clip.Count(false) + 1500);
}

// A fragment waits in memory until its time is over.
TEST(MuxerFault, TimesThatHardlyAdvanceDontFillMemory) {
    const Clip& clip = EncodeClip();
    Clip::Frame last = clip.Only(true).frames.back();
    // With 1 MiB for each picture, the 40 below make 40 MiB.
    last.data.resize(1 << 20);
    const TempDir dir;
    TestRecord record;
    record.Record(clip, MuxType::Mp4, dir.File("a.mp4"), kStreamBoth, 10);
    const auto waitFor = [](auto condition) {
        for (int i = 0; i < 1000 && !condition(); ++i) usleep(10000);
    };
    for (int i = 0; i < 40; ++i) {
        // 40 steps of 20 ms are 0.8 s. With the 4 s of the clip, that stays below the 10 s given
        // to Record, so time alone does not end the fragment.
        last.dts = last.pts += kSecond / 50;
        record.Push(last);
        // The queue has room for so many.
        const int64_t lengthMs = (last.dts - clip.frames.front().dts) / kMs;
        if (i % 6 == 5) waitFor([&] { return record.muxer.GetStatus().timeMs + 30 > lengthMs; });
    }
    // 24 MiB must be written while the record is still running, before Stop could bring them out.
    waitFor([&] { return record.muxer.GetStatus().bytes >= (24 << 20); });
    EXPECT_GE(record.muxer.GetStatus().bytes, 24u << 20);
    record.muxer.Stop();
}

// Small pictures claim an hour in a second, and a frame of sound now and then wants the rest of it
// filled.
TEST(MuxerFault, SilenceLastsNoLongerThanTheRecordTook) {
    const Clip& clip = EncodeClip();
    Clip::Frame picture = clip.Only(true).frames.back();
    picture.data.resize(20);
    Clip::Frame sound = clip.Only(false).frames.back();
    const TempDir dir;
    TestRecord record;
    record.Record(clip, MuxType::Flv, dir.File("a.flv"));
    for (int i = 1; i <= 36000 && record.muxer.IsRecording(); ++i) {
        // Steps of 100 ms: 36000 of them claim 3600 s, and a sound each 80 pictures leaves gaps of
        // 8 s.
        picture.dts = picture.pts = clip.frames.back().dts + i * kSecond / 10;
        sound.dts = sound.pts = picture.dts;
        record.Push(picture);
        if (i % 80 == 0) record.Push(sound);
        // Lets the muxer catch up after each 8000 pictures, so that the queue does not end the
        // record.
        while (i % 8000 == 0 && record.muxer.IsRecording() &&
               record.muxer.GetStatus().timeMs < uint32_t(i * 100))
            usleep(1000);
    }
    record.muxer.Stop();
    // 4 s of the clip and 3600 s of pictures: the length follows the stamps, while the size limits
    // how much silence was put in.
    EXPECT_NEAR(DurationSeconds(dir.File("a.flv")), 3604, 10);
    EXPECT_LT(std::filesystem::file_size(dir.File("a.flv")), 6u << 20);
}

// Whoever publishes decides when the codec changes, and each change begins a file.
TEST(MuxerFault, AStreamCannotFillTheDiskWithFiles) {
    const TempDir dir;
    Clip clips[] = {EncodeClip(), EncodeClip({.video = "libx265"})};
    // Leaves the first picture of each codec, a key frame, so that each push can begin a file.
    for (Clip& clip : clips) clip.frames = {clip.Only(true).frames.front()};
    TestRecord record;
    record.Record({}, MuxType::Flv, dir.File("a.flv"));
    for (int i = 0; i < 100; ++i) {
        record.Announce(clips[i % 2]);
        record.Push(clips[i % 2].MovedBy(i * kSecond));
    }
    EXPECT_TRUE(record.WaitFor(kRecordContainerFailed));
    record.muxer.Stop();
    // The first file and the allowed number of changes. The next change ends the record.
    EXPECT_EQ(record.Files().size(), size_t{CRecord::kFileChangesAtOnce + 1});
}

// As of a camera that goes off at once, in a mix, whose sound comes first.
TEST(MuxerFault, OnePictureOlderThanAllSoundIsARecord) {
    const TempDir dir;
    Clip sound = EncodeClip().Only(false), picture = EncodeClip().Only(true);
    sound.frames.resize(10);
    picture.frames.resize(1);
    TestRecord record;
    // The sound is moved 20 ms later and pushed first. The picture comes after it but carries the
    // earlier time.
    record.Record(sound.MovedBy(kSecond / 50), MuxType::Mp4, dir.File("a.mp4"));
    record.Announce(picture);
    record.Push(picture);
    record.muxer.Stop();
    EXPECT_EQ(record.Events().back(), kRecordEndedWell);
    EXPECT_EQ(CountFrames(dir.File("a.mp4"), "v"), 1);
}

TEST(MuxerFault, RefusalsEndWithTheirReason) {
    TestRecord record;
    record.muxer.Start({.path = "/nowhere/a.flv"});
    // Waits for the first refusal, so that the second Start does not meet a record that is still
    // ending.
    record.WaitFor(kRecordFileNotOpened);
    record.muxer.Start({.path = "/nowhere/a.flv", .separateAudio = SeparateAudio::Aac});
    record.muxer.Stop();
    // A path of 1020 characters is refused by Start itself with -1, but its reason is reported
    // like the others.
    EXPECT_EQ(record.muxer.Start({.path = std::string(1020, 'a')}), -1);
    EXPECT_THAT(record.Events(),
                ElementsAre(kRecordFileNotOpened, kRecordFileNotOpened, kRecordPathTooLong));
}

}  // namespace
}  // namespace AVE
