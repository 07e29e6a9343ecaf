/*
 * Runs the video decoder module between a sending pin and a recording sink, and checks what comes
 * out, in which order, and what is refused. Decoding goes on behind a queue while the test
 * continues, and the sink's records have no lock, so they are read only after a marker command has
 * come through and the decoder has been shut down. Several tests block or slow the decoded-picture
 * callback to control how full the queue is. Others capture stderr, because a bad unit that
 * reaches a codec library shows itself there. Input comes from the engine's encoders, from ffmpeg,
 * or is written bit by bit.
 */
#include "engine/codec/video/video_dec_proxy.h"

#include <gtest/gtest.h>

#include <future>

#include "engine/codec/video/encoded_stream.h"
#include "engine/framework/engine_config.h"
#include "engine/video/bit_writer.h"
#include "engine/video/media_side_info.h"

using namespace test;

namespace AVE {
namespace {

// A unit as it travels: with a start code, and nothing inside that looks like one.
std::vector<uint8_t> WithStartCode(const std::vector<uint8_t>& unit) {
    std::vector<uint8_t> out{0, 0, 0, 1};
    int zeros = 0;
    for (const uint8_t byte : unit) {
        // After two zeros, a byte from 0 to 3 gets a 3 put before it: 0 0 1 becomes 0 0 3 1. The
        // count starts again at that point and then includes the current byte, so 0 0 0 0 becomes
        // 0 0 3 0 0.
        if (zeros >= 2 && byte <= 3) {
            out.push_back(3);
            zeros = 0;
        }
        zeros = byte == 0 ? zeros + 1 : 0;
        out.push_back(byte);
    }
    return out;
}

// The module between a source and a sink, which a test reads after Finish().
class VideoDecProxy : public testing::Test {
protected:
    VideoDecProxy() {
        decoder.SetOutputPin(0,
                             {.data =
                                  [this](MediaFrame& frame) {
                                      EXPECT_EQ(frame.format.codec, kPictureI420);
                                      events.push_back("picture");
                                      pictures.emplace_back().CopyFrom(&frame);
                                      return 0;
                                  },
                              .format =
                                  [this](const MediaFormat& format) {
                                      events.push_back("format " + std::to_string(format.width) +
                                                       "x" + std::to_string(format.height));
                                      return 0;
                                  },
                              .command =
                                  [this](const ModuleCommand& command) {
                                      // The marker of Finish() is not recorded, so tests can
                                      // compare `events` without it.
                                      if (command.code == kLast) {
                                          last.set_value();
                                          return 0;
                                      }
                                      events.push_back("command " + std::to_string(command.code));
                                      return 0;
                                  }});
        decoder.SetChannelIndex(7);
        decoder.SetVideoSizeCallback(
            [this](int width, int height) { sizes.emplace_back(width, height); });
    }

    void Start() {
        decoder.Init();
        decoder.Start();
    }
    void Finish() {
        // A promise can be fulfilled only once, so each call needs a new one, in place before the
        // marker is sent. The marker comes out behind everything queued earlier; without that
        // wait, Uninit() would discard pictures still in the queue.
        last = {};
        input.Send(ModuleCommand{.code = kLast});
        last.get_future().wait();
        decoder.Uninit();
    }

    int Send(int32_t codec, const Encoded& encoded) {
        MediaFrame frame(CDataBlockPool::Create());
        // Copies only the header part, with times and flags. The format is set afterwards so that
        // it is the one named by `codec`.
        static_cast<MediaFrameHeader&>(frame) = encoded.header;
        frame.AllocBuffer(int32_t(encoded.payload.size()));
        std::ranges::copy(encoded.payload, frame.planes[0].data);
        frame.planes[0].length = int32_t(encoded.payload.size());
        // The size is left at 0x0, so the sizes a test sees have been read from the stream.
        frame.format.SetVideo(codec, 0, 0);
        frame.flags |= kFrameFormat;
        return input.Send(frame);
    }
    // Counts as a key frame unless told otherwise, so that a lone payload is not dropped for want
    // of an earlier one.
    int Send(int32_t codec, std::vector<uint8_t> payload, uint32_t flags = kFrameKey) {
        return Send(codec, {{.dts = 1, .flags = flags}, std::move(payload)});
    }

    static constexpr int kLast = 1000;
    std::promise<void> last;
    std::vector<MediaFrame> pictures;
    std::vector<std::string> events;
    std::vector<std::pair<int, int>> sizes;
    // Declared behind the records its callbacks write to, so it is destroyed before them, and
    // ahead of `input`, which is made from it.
    CVideoDecProxy decoder;
    const ModulePin input = decoder.GetInputPin(0);
};

TEST_F(VideoDecProxy, DecodesEveryCodecAndChangesBetweenThem) {
    Start();
    const std::vector colors{kRed, kGreen, kBlue};
    // The last size is no multiple of 16 and has odd chroma planes, 161x91, so cropping and
    // rounding are covered too.
    const std::pair<int, int> wanted[] = {{320, 180}, {640, 360}, {176, 144}, {322, 182}};
    for (int type = 0; type < 4; ++type) {
        int32_t codec;
        for (const Encoded& frame :
             EncodeColors(type, wanted[type].first, wanted[type].second, colors, &codec))
            EXPECT_EQ(Send(codec, frame), 0);
    }
    int32_t width, height;
    Finish();
    // Every picture is kept, and none was written again by its decoder.
    ASSERT_EQ(pictures.size(), 12u);
    // Each encoder sends the same three colours: picture 7 is the second of the third encoder, and
    // 7 % 3 = 1 makes it green.
    for (size_t i = 0; i < pictures.size(); ++i)
        EXPECT_TRUE(Near(PixelAt(pictures[i], 100, 100), colors[i % 3], 6))
            << i << ": " << PixelAt(pictures[i], 100, 100);
    // Twelve pictures give only four calls: the callback reports a change of size, not each
    // picture.
    EXPECT_EQ(sizes, std::vector(std::begin(wanted), std::end(wanted)));
    EXPECT_EQ(events[0], "format 320x180");
    EXPECT_EQ(events[1], "picture");
    decoder.GetVideoSize(&width, &height);
    EXPECT_EQ(std::pair(width, height), wanted[3]);
    VideoDecodeStats stats;
    decoder.GetDecodeStats(&stats);
    EXPECT_EQ(stats.pictures, 12);
}

TEST_F(VideoDecProxy, FullQueueRefusesAndNeverWaits) {
    int32_t codec;
    // The test goes as far as frames[next + 2], so 40 frames are enough only while kMaxQueued is
    // at most 37.
    std::vector<Yuv> colors(40, kRed);
    std::vector<Encoded> frames = EncodeColors(VideoEncoder::kX264, 320, 180, colors, &codec);
    std::promise<void> release;
    // The callback waits once for each picture, which a shared future allows; after the release
    // all later waits return at once.
    auto released = release.get_future().share();
    decoder.SetDecodedFrameCallback([&](int channel, const MediaFrame&) {
        EXPECT_EQ(channel, 7);
        released.wait();
    });
    Start();
    size_t next = 0;
    while (Send(codec, frames[next]) == 0) ++next;
    // The picture held in the callback still counts as queued. If it had left the queue, one more
    // frame could be taken.
    EXPECT_EQ(next, size_t{CVideoDecProxy::kMaxQueued});
    EXPECT_EQ(Send(codec, frames[next]), -1) << "still full";
    // A command is taken even though the queue has no room for a frame, and it still keeps its
    // place behind the pictures.
    input.SendCommand(ModuleCommand::kCameraOff);
    release.set_value();

    // The refused frame is given up: what needs it isn't decoded.
    while (Send(codec, frames[next + 1]) != 0) std::this_thread::yield();
    EXPECT_EQ(Send(codec, frames[next + 2]), 0);
    Finish();
    // The two frames sent after the refused one were answered with 0 and yet dropped, as both
    // build on it. Only a new key frame ends that state.
    EXPECT_EQ(pictures.size(), next);
    EXPECT_EQ(events.back(), "command 8") << "behind the pictures";

    decoder.Init();
    EXPECT_EQ(Send(codec, frames[0]), 0) << "a key frame begins anew";
    EXPECT_EQ(Send(codec, frames[1]), 0);
    Finish();
    EXPECT_EQ(pictures.size(), next + 2);
}

TEST_F(VideoDecProxy, HugeFramesDoNotPileUp) {
    int32_t codec;
    const auto frames = EncodeColors(VideoEncoder::kX264, 320, 180, {kRed}, &codec);
    std::vector<uint8_t> large = frames[0].payload;
    large.resize(3 << 20);  // zeros behind the picture
    std::promise<void> release;
    auto released = release.get_future().share();
    decoder.SetDecodedFrameCallback([&](int, const MediaFrame&) { released.wait(); });
    Start();
    // Two frames of 3 MiB are taken; a third would make 9 MiB and has to wait. The 5 MiB one is
    // answered with 0 though no picture comes of it, since a sender that repeats refused frames
    // would otherwise never get past it.
    EXPECT_EQ(Send(codec, large), 0);
    EXPECT_EQ(Send(codec, large), 0);
    EXPECT_EQ(Send(codec, large), -1);
    EXPECT_EQ(Send(codec, std::vector<uint8_t>(5 << 20)), 0) << "it would never fit";
    release.set_value();
    Finish();
    EXPECT_EQ(pictures.size(), 2u);
}

TEST_F(VideoDecProxy, RefusedFrameMayBeOfferedAgain) {
    int32_t codec;
    const auto frames =
        EncodeColors(VideoEncoder::kVp8, 320, 180, std::vector<Yuv>(60, kBlue), &codec);
    Start();
    // Here the very frame that was refused is sent again, so nothing is missing between frames and
    // all 60 are decoded. Going on with a later frame instead loses it, as the full queue test
    // shows.
    for (const Encoded& frame : frames)
        while (Send(codec, frame) != 0) std::this_thread::yield();
    Finish();
    EXPECT_EQ(pictures.size(), 60u);
}

TEST_F(VideoDecProxy, EndingLeavesOutWhatIsQueued) {
    int32_t codec;
    const auto frames =
        EncodeColors(VideoEncoder::kX264, 320, 180, std::vector<Yuv>(10, kRed), &codec);
    std::promise<void> begun;
    int calls = 0;
    decoder.SetDecodedFrameCallback([&](int, const MediaFrame&) {
        // Signals on the first call only, as setting the promise twice would throw. With 100 ms a
        // picture, all ten would take a second, so fewer than five calls means that the rest were
        // left out.
        if (calls++ == 0) begun.set_value();
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    });
    Start();
    for (const Encoded& frame : frames) Send(codec, frame);
    begun.get_future().wait();
    decoder.Uninit();
    // `calls` is a plain int, read only once Uninit() has ended the decoding.
    const int callsBefore = calls;
    EXPECT_LT(callsBefore, 5);
    decoder.Init();
    // Had any frame outlived Uninit(), it would be decoded before the marker arrives and raise
    // `calls`.
    Finish();  // behind what was queued
    EXPECT_EQ(calls, callsBefore);
}

TEST_F(VideoDecProxy, EndOfStreamComesBehindThePictures) {
    int32_t codec;
    const auto frames = EncodeColors(VideoEncoder::kX264, 320, 180, {kRed, kRed}, &codec);
    Start();
    for (const Encoded& frame : frames) Send(codec, frame);
    input.SendCommand(ModuleCommand::kEndOfStream);
    Send(codec, frames[1]);  // of the next stream, which has had no key frame
    Finish();
    EXPECT_EQ(events,
              (std::vector<std::string>{"format 320x180", "picture", "picture", "command 2"}));
    int32_t width, height;
    decoder.GetVideoSize(&width, &height);
    // Size and counts outlive Finish() in the first test, so it is the end of the stream that
    // resets them here.
    EXPECT_EQ(width, -1);
    VideoDecodeStats stats;
    decoder.GetDecodeStats(&stats);
    EXPECT_EQ(stats.pictures, 0);
}

TEST_F(VideoDecProxy, HandsOnAllSideInformation) {
    std::vector<std::vector<uint8_t>> found;
    decoder.SetSideInfoCallback([&](int channel, const MediaFrame& unit) {
        EXPECT_EQ(channel, 7);
        found.emplace_back(unit.Payload().begin(), unit.Payload().end());
    });
    Start();
    const auto sei = [](int type, bool h265) {
        const uint8_t data[] = {'a', 'b', 'c'};
        std::vector<uint8_t> nalu(64);
        // `size` goes in as the room in the buffer and comes back as the bytes used. The unit has
        // a length in front, which becomes a start code.
        int size = 64;
        CMediaSideInfo::BuildSeiNalu(data, 3, type, h265, nalu.data(), &size);
        nalu.resize(size_t(size));
        return WithStartCodes(nalu);
    };
    int32_t codec;
    const auto frames = EncodeColors(VideoEncoder::kX264, 320, 180, {kRed}, &codec);
    const auto user = sei(kSeiUser, false);
    const auto captions = sei(4, false);
    // The low five bits of 0x19 give NAL type 25, which H.264 leaves unspecified; such units are
    // handed on as well.
    const std::vector<uint8_t> unusedType{0, 0, 0, 1, 0x19, 'a', 'b'};
    std::vector<uint8_t> frame(user.begin() + 1, user.end());  // a start code of three bytes
    frame.insert(frame.end(), captions.begin(), captions.end());
    frame.insert(frame.end(), unusedType.begin(), unusedType.end());
    frame.insert(frame.end(), frames[0].payload.begin(), frames[0].payload.end());
    Send(codec, frame);
    Send(codec, user);  // no picture in it
    Send(kCodecH265, sei(kSeiUser, true), kFrameSideInfo);
    Send(kCodecVp8, user, kFrameSideInfo);
    Finish();
    // The first three come from one frame, in stream order. `user` went in with a start code of
    // three bytes and is expected with four, so the callback sees one form whatever the sender
    // used.
    EXPECT_EQ(found, (std::vector{user, captions, unusedType, user, sei(kSeiUser, true), user}));
    EXPECT_EQ(pictures.size(), 1u);
}

TEST_F(VideoDecProxy, TinyPicturesCarryOnlySideInformation) {
    int32_t codec;
    const auto tiny = EncodeColors(VideoEncoder::kX264, 16, 16, {kRed}, &codec);
    Start();
    Send(codec, tiny[0]);
    Finish();
    // Not even a format goes out, so the sink never learns of a 16x16 picture.
    EXPECT_TRUE(events.empty());
}

TEST_F(VideoDecProxy, PicturesOfOtherKindsBecomeI420) {
    const struct {
        const char* what;
        const char* encoder;
        int32_t codec;
    } cases[] = {
        {"10 bits",
         "-pix_fmt yuv420p10le -c:v libx265 -x265-params log-level=none:bframes=0 -f hevc",
         kCodecH265},
        {"4:4:4", "-pix_fmt yuv444p -c:v libx264 -tune zerolatency -f h264", kCodecH264},
        {"full range", "-pix_fmt yuvj420p -c:v libx264 -tune zerolatency -f h264", kCodecH264},
        {"4:2:2 in full range", "-pix_fmt yuvj422p -c:v libx264 -tune zerolatency -f h264",
         kCodecH264},
        {"gray", "-pix_fmt gray -c:v libx264 -tune zerolatency -f h264", kCodecH264},
    };
    // ffmpeg runs as a child and inherits the captured stderr, so its messages would fail the test
    // too. That is why x265 is told to log nothing.
    testing::internal::CaptureStderr();
    Start();
    for (const auto& c : cases) {
        const auto stream =
            RunFfmpeg("-f lavfi -i color=white:size=322x182 -frames:v 1 " + std::string(c.encoder));
        ASSERT_FALSE(stream.empty()) << c.what;
        Send(c.codec, stream);
        // Ends each stream, so that the next case starts anew although its size is the same.
        input.SendCommand(ModuleCommand::kEndOfStream);
    }
    Finish();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    ASSERT_EQ(pictures.size(), std::size(cases));
    for (size_t i = 0; i < pictures.size(); ++i) {
        EXPECT_EQ(pictures[i].format.codec, kPictureI420);
        // White shows a missed conversion well: its luma is 235 in limited range, 255 in full
        // range and 940 in limited range with 10 bits. The pixel is the last of 322x182.
        EXPECT_TRUE(Near(PixelAt(pictures[i], 321, 181), kWhite))
            << cases[i].what << " " << PixelAt(pictures[i], 321, 181);
    }
}

TEST_F(VideoDecProxy, DamagedAndOversizedStreamsGiveNothingAndHarmNothing) {
    int32_t codec;
    const auto good = EncodeColors(VideoEncoder::kX264, 320, 180, {kRed}, &codec);
    testing::internal::CaptureStderr();
    Start();
    // 4112 is 16 pixels wider than the 4096 that another test decodes, and nothing may come of
    // either stream.
    const std::string large = "-f lavfi -i color=white:size=4112x2304 -frames:v 1 ";
    Send(kCodecH264, RunFfmpeg(large + "-c:v libx264 -preset ultrafast -f h264"));
    Send(kCodecH265, RunFfmpeg(large + "-c:v libx265 -preset ultrafast -x265-params "
                                       "log-level=none -f hevc"));
    Send(kCodecH264, std::vector<uint8_t>(5000, 0x5A));
    std::vector<uint8_t> rubbish(5000, 0x5A);
    // The first bytes of a real stream, start code included, get the rubbish past a check that
    // looks only at the beginning.
    std::copy_n(good[0].payload.begin(), 8, rubbish.begin());
    Send(kCodecH264, rubbish);
    // Starts with a good key picture, followed by 2100 tiny SEI units of six bytes each. As one
    // picture is expected in all, and the next frame gives it, the whole frame has to be refused.
    std::vector<uint8_t> countless = good[0].payload;
    for (int i = 0; i < 2100; ++i) countless.insert(countless.end(), {0, 0, 1, 6, 5, 1});
    Send(kCodecH264, countless);
    Send(kCodecH264, good[0]);
    // A VP8 key frame of 16383x16383.
    Send(kCodecVp8, {0x10, 0, 0, 0x9D, 1, 0x2A, 0xFF, 0x3F, 0xFF, 0x3F, 0, 0, 0, 0});
    Send(kCodecVp8, std::vector<uint8_t>(5000, 0x5A));
    Finish();
    EXPECT_EQ(events, (std::vector<std::string>{"format 320x180", "picture"}));
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "") << "it is the application's";
}

TEST_F(VideoDecProxy, PicturesTakeBoundedMemory) {
    int32_t codec;
    // One I420 picture of 4096x2304 takes 4096 * 2304 * 1.5 bytes, or 13.5 MiB, so holding all 16
    // would need 216 MiB. Between 9 and 14 may arrive.
    const auto frames =
        EncodeColors(VideoEncoder::kX264, 4096, 2304, std::vector<Yuv>(16, kRed), &codec);
    Start();
    for (const Encoded& frame : frames) Send(codec, frame);
    Finish();  // the test holds all of them
    EXPECT_GT(pictures.size(), 8u);
    EXPECT_LT(pictures.size(), 15u);
    // Gives the held pictures back before the decoder starts again, so that it has memory for the
    // next one.
    pictures.clear();
    Start();
    Send(codec, frames[0]);
    Finish();
    EXPECT_EQ(pictures.size(), 1u);
}

TEST_F(VideoDecProxy, TenBitsOf4KFitWithAllReferencesOfTheirLevel) {
    const auto stream = RunFfmpeg(
        "-f lavfi -i color=white:size=4096x2160 -frames:v 8 -pix_fmt yuv420p10le -c:v libx265 "
        "-preset ultrafast -x265-params log-level=none:level-idc=51:ref=5:bframes=0:aud=1 -f hevc");
    // With aud=1 every picture starts with an access unit delimiter, NAL type 35. The type sits
    // above the lowest bit of the header byte, hence the shift.
    const uint8_t delimiter[] = {0, 0, 0, 1, 35 << 1};
    Start();
    for (auto begin = stream.begin(); begin != stream.end();) {
        const auto end =
            std::search(begin + 1, stream.end(), std::begin(delimiter), std::end(delimiter));
        Send(kCodecH265, std::vector(begin, end));
        begin = end;
    }
    Finish();
    EXPECT_EQ(pictures.size(), 8u);
}

// libavcodec writes these errors to stderr whatever its context says.
TEST_F(VideoDecProxy, WrongParameterSetsStayOutOfTheDecoder) {
    const auto h264Sps = [](int firstScale) {
        BitWriter w;
        w.Bits(8, 0x67).Bits(8, 100).Bits(8, 0).Bits(8, 30).Ue(0).Ue(1).Ue(0).Ue(0).Bits(1, 0);
        // The field is signed, and an even code k stands for -k/2. So 16 means -8, which takes the
        // starting scale of 8 to 0, the sign for the default list; 900 means -450, below the
        // lowest allowed value of -128.
        w.Bits(2, 3).Ue(firstScale);  // 16, "use the default", is right
        for (int i = 1; i < 8; ++i) w.Bits(1, 0);
        w.Ue(0).Ue(2).Ue(1).Bits(1, 0).Ue(9).Ue(9).Bits(1, 1).Bits(1, 1).Bits(1, 0).Bits(1, 0);
        return w.Bytes();
    };
    BitWriter h264Pps;
    // Refers to sequence set 0, so a valid one has to be sent first. Its first scaling list holds
    // the same wrong 900.
    h264Pps.Bits(8, 0x68).Ue(0).Ue(0).Bits(2, 2).Ue(0).Ue(0).Ue(0).Bits(3, 0).Ue(0).Ue(0).Ue(0);
    h264Pps.Bits(3, 0).Bits(1, 0).Bits(2, 3).Ue(900);
    // Appends 96 bits: Main profile with its flags, and level 3.1, written as 93 because levels
    // are coded times 30.
    const auto skipProfile = [](BitWriter& w) -> BitWriter& {
        return w.Bits(8, 1).Bits(32, 0x60000000).Bits(32, 0x90000000).Bits(16, 0).Bits(8, 93);
    };
    const auto addTiming = [](BitWriter& w) -> BitWriter& {
        return w.Bits(1, 1).Bits(32, 0x10101010).Bits(32, 0x10101010).Bits(1, 0);
    };
    // Coded as the count less one, so 40 asks for 41 buffers. It is the last field in both H.265
    // sets, and what stands before it is valid, so a check has to read that far to find the fault.
    constexpr int kBuffers = 40;  // of at most 32
    BitWriter vps;
    vps.Bits(16, 32 << 9 | 1).Bits(12, 0x0C0).Bits(4, 1).Bits(16, 0xFFFF);
    skipProfile(vps).Bits(1, 1).Ue(4).Ue(0).Ue(0).Bits(6, 0).Ue(0);
    addTiming(vps).Ue(1).Ue(0).Bits(2, 0).Bits(1, 1).Ue(0).Ue(kBuffers);
    BitWriter h265Sps;
    h265Sps.Bits(16, 33 << 9 | 1).Bits(8, 1);
    skipProfile(h265Sps).Ue(0).Ue(1).Ue(320).Ue(184).Bits(1, 0).Ue(0).Ue(0).Ue(4).Bits(1, 1);
    h265Sps.Ue(4).Ue(0).Ue(0).Ue(0).Ue(3).Ue(0).Ue(3).Ue(0).Ue(0).Bits(4, 0).Ue(0).Bits(3, 0);
    h265Sps.Bits(1, 1).Bits(8, 0);  // nothing told about the picture
    addTiming(h265Sps).Bits(1, 1).Bits(2, 0).Bits(1, 1).Ue(0).Ue(kBuffers);

    // One that is right, so that the decoder has what the others refer to.
    int32_t codec;
    const auto good = EncodeColors(VideoEncoder::kX265, 320, 180, {kRed}, &codec);
    // Capturing starts after the encoding, so what the encoder may print is not counted.
    testing::internal::CaptureStderr();
    Start();
    Send(kCodecH264, WithStartCode(h264Sps(16)));
    Send(kCodecH264, WithStartCode(h264Sps(900)));
    Send(kCodecH264, WithStartCode(h264Pps.Bytes()));
    Send(codec, good[0]);
    Send(kCodecH265, WithStartCode(vps.Bytes()));
    Send(kCodecH265, WithStartCode(h265Sps.Bytes()));
    Finish();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    EXPECT_EQ(pictures.size(), 1u);
}

// A picture parameter set has more scaling lists in 4:4:4, and doesn't tell how many.
TEST_F(VideoDecProxy, ScalingListsAreReadAsTheirSequenceHasThem) {
    const auto encode = [](const std::string& format) {
        return RunFfmpeg("-f lavfi -i color=white:size=64x64 -frames:v 1 -pix_fmt " + format +
                         " -c:v libx264 -tune zerolatency -x264-params cqm=jvt -f h264");
    };
    const auto full = encode("yuv444p"), usual = encode("yuv420p");
    // Of 4:2:0 up to the picture's size; decoders refuse it for its 100 references.
    BitWriter wrongSps;
    // As decoders refuse this set, they go on reading picture sets by the 4:4:4 sequence they
    // already have. A check that believed it would expect 4:2:0 and stop before the wrong list.
    wrongSps.Bits(8, 0x67).Bits(8, 100).Bits(8, 0).Bits(8, 30).Ue(0).Ue(1).Ue(0).Ue(0).Bits(2, 0);
    wrongSps.Ue(0).Ue(2).Ue(100).Bits(1, 0).Ue(3).Ue(3).Bits(4, 0xC);
    // Wrong in a list that only 4:4:4 has.
    BitWriter pps;
    pps.Bits(8, 0x68).Ue(0).Ue(0).Bits(2, 2).Ue(0).Ue(0).Ue(0).Bits(3, 0).Ue(0).Ue(0).Ue(0);
    // The eight zero bits say that the lists 4:2:0 also has are absent. The ninth list is present
    // and starts with the wrong 900.
    pps.Bits(3, 0).Bits(2, 3).Bits(8, 0).Bits(1, 1).Ue(900);
    const auto join = [](std::vector<uint8_t> frame, BitWriter unit) {
        std::ranges::copy(WithStartCode(unit.Bytes()), std::back_inserter(frame));
        return frame;
    };

    testing::internal::CaptureStderr();
    Start();
    Send(kCodecH264, full);
    input.SendCommand(ModuleCommand::kEndOfStream);
    // Going back and forth makes each picture set depend on the sequence set sent with it, not on
    // the one before.
    for (const auto& frame : {usual, full, usual, full}) Send(kCodecH264, frame);
    Send(kCodecH264, join({}, pps));
    Send(kCodecH264, join(join({}, wrongSps), pps));
    Send(kCodecH264, join(join(full, wrongSps), pps));
    Finish();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    // One picture before the end of the stream and four after it. The last frame also holds a good
    // picture, but the wrong units behind it cost the whole frame.
    EXPECT_EQ(pictures.size(), 5u);
}

TEST_F(VideoDecProxy, TwoKeyPicturesInOneFrameAreBothDecoded) {
    int32_t codec;
    auto frames = EncodeColors(VideoEncoder::kX264, 320, 180, {kRed}, &codec);
    const auto second = EncodeColors(VideoEncoder::kX264, 320, 180, {kBlue}, &codec);
    auto& both = frames[0].payload;
    both.insert(both.end(), second[0].payload.begin(), second[0].payload.end());
    testing::internal::CaptureStderr();
    Start();
    Send(codec, frames[0]);
    Finish();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    ASSERT_EQ(pictures.size(), 2u);
    // Blue shows that the second picture was really decoded and is not the red one delivered
    // twice.
    EXPECT_TRUE(Near(PixelAt(pictures[1], 100, 100), kBlue, 6));
}

}  // namespace
}  // namespace AVE
