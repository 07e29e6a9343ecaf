/*
 * Drives a CRecorder through its input pins with frames of an encoded clip, then judges the files
 * by decoding them, counting frames and looking for bytes. A test makes a Fixture, sends the
 * stream formats on its pins, starts a record, pushes frames and stops. The sinks note the path of
 * each record that begins or ends, so reports can be checked as well as files. Stamps count
 * 10000000 to the second, and the clip has 100 pictures in about four seconds.
 */
#include "engine/record/recorder.h"

#include <gmock/gmock.h>

#include <atomic>
#include <map>
#include <thread>

#include "engine/framework/engine_config.h"
#include "engine/record/clip.h"

namespace AVE {
namespace {

using test::Clip;
using test::CountFrames;
using test::DecodeErrors;
using test::EncodeClip;
using test::TempDir;

// A recorder behind its pins.
struct Fixture {
    Fixture() {
        recorder.SetIndex(3);
        RecordSinks& sinks = recorder.Muxer().Sinks();
        sinks.begun = [this](const RecordSettings& record) { begun.push_back(record.path); };
        sinks.ended = [this](const RecordSettings& record, RecordEnd reason) {
            ended.emplace_back(record.path, reason);
        };
        audio = recorder.GetInputPin(0);
        video = recorder.GetInputPin(1);
    }
    ~Fixture() { recorder.StopRecord(); }  // it may still tell something
    void Start(const std::string& path, uint8_t streams = kStreamBoth) {
        recorder.StartRecord({.path = path, .streams = streams});
    }
    void Push(const Clip& clip) {
        for (const Clip::Frame& f : clip.frames) Push(f);
    }
    void Push(const Clip::Frame& f) {
        std::vector<uint8_t> data = f.data;
        MediaFrame frame;
        frame.dts = f.dts;
        frame.pts = f.pts;
        frame.flags = f.isKey && f.isVideo ? uint32_t{kFrameKey} : 0;
        frame.planes[0] = {data.data(), int(data.size()), 0};
        (f.isVideo ? video : audio).Send(frame);
    }
    // A message of 4 letters, as an SEI unit behind 4 free bytes.
    void PushSideInfo(const char* text) {
        std::vector<uint8_t> data{0, 0, 0, 0, 0x06, 245, 4};
        data.insert(data.end(), text, text + 4);
        data.push_back(0x80);
        MediaFrame frame;
        frame.format.codec = kCodecH264;
        frame.planes[0] = {data.data(), int(data.size()), 0};
        recorder.PushSideInfo(frame);
    }

    // Both lists stand before the recorder, so they are destroyed after it and the sinks never
    // write to a dead list.
    std::vector<std::string> begun;
    std::vector<std::pair<std::string, int>> ended;
    CRecorder recorder;
    ModulePin audio, video;
};

// Looks for the bytes that PushSideInfo builds, 245 being F5, but without the 4 free ones in
// front, so it doesn't matter what a file has there.
bool HoldsSideInfo(const std::string& path, const std::string& text) {
    return test::ReadFile(path).find("\x06\xF5\x04" + text + "\x80") != std::string::npos;
}

TEST(Recorder, RecordsOneAfterTheOther) {
    const TempDir dir;
    const Clip& clip = EncodeClip();
    Fixture f;
    f.video.Send(clip.video);
    f.audio.Send(clip.audio);
    for (const char* name : {"a.flv", "b.flv"}) {
        const std::string path = dir.File(name);
        f.Start(path);
        f.Push(clip);
        f.recorder.StopRecord();
        // A second stop finds no record and must not report another end, which the count of 2
        // after the loop proves.
        f.recorder.StopRecord();
        EXPECT_EQ(f.begun.back(), path);
        EXPECT_EQ(f.ended.back(), std::pair(path, 0));
        EXPECT_EQ(DecodeErrors(path), "");
        EXPECT_EQ(CountFrames(path, "v"), 100);
    }
    EXPECT_EQ(f.ended.size(), 2u);
}

TEST(Recorder, PutsSideInformationIntoTheVideo) {
    const TempDir dir;
    const Clip& clip = EncodeClip();
    Fixture f;
    f.video.Send(clip.video);
    f.audio.Send(clip.audio);
    f.Start(dir.File("a.flv"));
    f.Push(clip);
    f.PushSideInfo("WXYZ");
    // Moves the clip on by 4 seconds, so its stamps follow those of the first pass. The message
    // adds no picture: 100 and 100 make 200.
    f.Push(clip.MovedBy(40000000));
    f.recorder.StopRecord();
    EXPECT_TRUE(HoldsSideInfo(dir.File("a.flv"), "WXYZ"));
    EXPECT_EQ(DecodeErrors(dir.File("a.flv")), "");
    EXPECT_EQ(CountFrames(dir.File("a.flv"), "v"), 200);
}

// Once it is clear that no picture comes: until then it waits for the first one.
TEST(Recorder, CarriesSideInformationWithoutVideo) {
    const TempDir dir;
    const Clip clip = EncodeClip().Only(false);
    Fixture f;
    f.audio.Send(clip.audio);
    const auto path = [&](int seconds) { return dir.File(std::to_string(seconds) + ".flv"); };
    std::map<int, int> counts;
    // Only the record of 4 seconds is long enough to give up on pictures and take the message;
    // that of 1 second ends before. Neither may lose sound while it waits, hence the count for
    // each.
    for (const int seconds : {4, 1}) {
        f.Start(path(seconds));
        f.PushSideInfo("WXYZ");
        for (const Clip::Frame& frame : clip.frames) {
            if (frame.dts >= seconds * 10000000) break;
            f.Push(frame);
            ++counts[seconds];
        }
        f.recorder.FinishRecord();
    }
    f.recorder.StopRecord();
    for (const auto& [seconds, count] : counts) {
        EXPECT_EQ(HoldsSideInfo(path(seconds), "WXYZ"), seconds == 4);
        EXPECT_EQ(CountFrames(path(seconds), "a"), count);
    }
}

// A picture of its own would take away what the next ones refer to.
TEST(Recorder, SideInformationWaitsForPicturesThatAreHeldUp) {
    const TempDir dir;
    const Clip& clip = EncodeClip();
    const Clip pictures = clip.Only(true);
    Fixture f;
    f.video.Send(clip.video);
    f.audio.Send(clip.audio);
    f.Start(dir.File("a.flv"));
    for (size_t i = 0; i < pictures.frames.size(); ++i) {
        // After 10 pictures the message and all of the clip's sound come at once, so the sound
        // runs far ahead of the other 90 pictures. The count of 100 shows that no picture was made
        // for the message.
        if (i == 10) {
            f.PushSideInfo("WXYZ");
            f.Push(clip.Only(false));
        }
        f.Push(pictures.frames[i]);
    }
    f.recorder.StopRecord();
    EXPECT_TRUE(HoldsSideInfo(dir.File("a.flv"), "WXYZ"));
    EXPECT_EQ(DecodeErrors(dir.File("a.flv")), "");
    EXPECT_EQ(CountFrames(dir.File("a.flv"), "v"), 100);
}

TEST(Recorder, LeavesOutMutedAudioOnRequest) {
    const TempDir dir;
    const Clip clip = EncodeClip().Only(false);
    GetEngineConfig().SetConfig("record_drop_mute_audio=true");
    Fixture f;
    f.audio.Send(clip.audio);
    f.Start(dir.File("a.flv"), kStreamAudio);
    for (size_t i = 0; i < clip.frames.size(); ++i) {
        // Commands go out before the frame of the same index, so 40 to 59 and 80 to 99 are left
        // out, 20 each. The new stream at 100 ends the second mute without a kMicrophoneOn.
        if (i == 40) f.audio.SendCommand(ModuleCommand::kMicrophoneOff);
        if (i == 60) f.audio.SendCommand(ModuleCommand::kMicrophoneOn);
        if (i == 80) f.audio.SendCommand(ModuleCommand::kMicrophoneOff);
        if (i == 100) f.audio.SendCommand(ModuleCommand::kBeginOfStream);  // of another stream
        f.Push(clip.frames[i]);
    }
    f.recorder.StopRecord();
    GetEngineConfig().SetConfig("record_drop_mute_audio=false");
    EXPECT_EQ(CountFrames(dir.File("a.flv"), "a"), clip.Count(false) - 40);
}

// A mix that is paused stops its clock, and its sound goes on where it ended.
TEST(Recorder, FillsNoPauseThatWasCutOut) {
    const TempDir dir;
    const Clip clip = EncodeClip().Only(false);
    Fixture f;
    f.recorder.Muxer().SetSilencePeriod(40);
    f.audio.Send(clip.audio);
    f.recorder.StartRecord(
        {.path = dir.File("a.flv"), .streams = kStreamAudio, .fillSilence = false});
    for (size_t i = 0; i < clip.frames.size(); ++i) {
        // Only real time passes here; the stamps of frames 39 and 40 still adjoin. Filling the
        // wait would make the record about 5.5 seconds long instead of 4.
        if (i == 40) std::this_thread::sleep_for(std::chrono::milliseconds(1500));
        f.Push(clip.frames[i]);
    }
    f.recorder.StopRecord();
    EXPECT_EQ(CountFrames(dir.File("a.flv"), "a"), clip.Count(false));
    EXPECT_NEAR(test::DurationSeconds(dir.File("a.flv")), 4, 0.1);
}

// Producers don't wait for a record to start or end.
TEST(Recorder, StartsAndStopsWhileFramesCome) {
    const TempDir dir;
    const Clip &clip = EncodeClip(), videoOnly = clip.Only(true), audioOnly = clip.Only(false);
    Fixture f;
    std::atomic<bool> done{false};
    const auto produce = [&](const Clip& part, const ModulePin& pin, const MediaFormat& format) {
        // With 4 seconds added each round, stamps keep rising when the clip starts over. They
        // leave the range of 32 bits at round 54, so i has 64.
        for (int64_t i = 0; !done; ++i) {
            pin.Send(format);
            for (const auto& frame : part.MovedBy(i * 40000000).frames) {
                f.Push(frame);
                if (done) break;
                std::this_thread::sleep_for(std::chrono::microseconds(50));
            }
        }
    };
    std::thread video([&] { produce(videoOnly, f.video, clip.video); });
    std::thread audio([&] { produce(audioOnly, f.audio, clip.audio); });
    for (int i = 0; i < 20; ++i) {
        f.Start(dir.File("a.flv"));
        std::this_thread::sleep_for(std::chrono::milliseconds(15));
        f.recorder.Muxer().GetStatus();
        // In rounds 0, 3 and so on up to 18 a second start comes while the first record runs. The
        // check for 20 ends shows that it adds none.
        if (i % 3 == 0) f.recorder.StartRecord({.path = dir.File("b.mp4"), .type = MuxType::Mp4});
        f.recorder.StopRecord();
    }
    done = true;
    // The threads use locals by reference, so they must be joined before those go, and before
    // ended is read.
    video.join();
    audio.join();
    EXPECT_EQ(f.ended.size(), 20u);
}

}  // namespace
}  // namespace AVE
