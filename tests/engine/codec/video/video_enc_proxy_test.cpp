/*
 * Feeds made-up pictures into a video encoder module's input pin and keeps the formats and frames
 * that leave its output pin in an EncodedSink. A stream is a format, then pictures, then an
 * end-of-stream command. The encoder type can change only between streams, so the tests that loop
 * over types close each round with that command. One test sends video that is encoded already, and
 * one goes past the module and opens an H.265 encoder directly.
 */
#include "engine/codec/video/video_enc_proxy.h"

#include <gtest/gtest.h>

#include "engine/codec/video/encoded_stream.h"
#include "engine/video/media_side_info.h"
#include "engine/video/nal_units.h"

using namespace test;

namespace AVE {
namespace {

class VideoEncProxy : public testing::Test {
protected:
    VideoEncProxy() { encoder.SetOutputPin(0, sink.Pin()); }

    void SendPictures(int count, int width = 320, int height = 180) {
        for (int i = 0; i < count; ++i) {
            MediaFrame picture = MakePicture(width, height, kGreen);
            // time is raised first and kept between calls, so the first picture has 10000 and
            // timestamps go on rising when a test sends in several batches.
            picture.dts = picture.pts = ++time * 10000;
            EXPECT_EQ(input.Send(picture), 0);
        }
    }
    std::vector<int> UnitTypes(const Encoded& frame, bool h265 = false) {
        std::vector<int> types;
        for (const auto nalu : NalUnits(frame.payload.data(), frame.payload.size()))
            types.push_back(h265 ? H265NaluType(nalu) : H264NaluType(nalu));
        return types;
    }

    EncodedSink sink;
    CVideoEncProxy encoder;
    // Initialised from encoder, which therefore has to be declared before it.
    const ModulePin input = encoder.GetInputPin(0);
    int time = 0;
};

TEST_F(VideoEncProxy, EveryEncoderGivesFramesForARecorder) {
    // NAL unit types of a key frame: SPS, PPS and IDR slice for H.264; VPS, SPS, PPS and IDR
    // picture for H.265.
    const std::vector h264{7, 8, 5};
    const std::vector h265{32, 33, 34, 20};
    const struct {
        VideoEncoder::Type type;
        int32_t codec;
        std::vector<int> keyUnits;
        // With a key every 60 pictures, numbers 0 and 60 are keys, which makes 2. Counted at 15 a
        // second the distance is 30, so 0, 30 and 60 make 3.
        int keyFrames;  // of 61 at 30 a second, one every 2 s; VP8 counts as if there were 15
    } cases[] = {
        {VideoEncoder::kX264, kCodecH264Length, h264, 2},
        {VideoEncoder::kOpenH264, kCodecH264LayeredLength, h264, 2},
        {VideoEncoder::kX265, kCodecH265Length, h265, 2},
        {VideoEncoder::kVp8, kCodecVp8, {}, 3},
    };
    encoder.SetFps(30);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        // The sink and the clock start afresh for each type, so the 61st picture has 61 * 10000 =
        // 610000.
        sink = {};
        time = 0;
        ASSERT_EQ(encoder.SetEncoderType(c.type), 0);
        // Codecs want even sizes.
        input.Send(MakePicture(321, 181, kBlack).format);
        EXPECT_EQ(encoder.SetEncoderType(VideoEncoder::kX264), -1) << "while one runs";
        SendPictures(61, 321, 181);

        ASSERT_EQ(sink.formats.size(), 1u);
        EXPECT_EQ(sink.formats[0].codec, c.codec);
        EXPECT_EQ(sink.formats[0].width, 320);
        EXPECT_EQ(sink.formats[0].height, 180);
        ASSERT_EQ(sink.frames.size(), 61u) << "none held back";
        EXPECT_EQ(sink.KeyFrames(), c.keyFrames);
        EXPECT_EQ(sink.frames[0].header.flags, kFrameTimed | kFrameKey);
        EXPECT_EQ(sink.frames[1].header.flags, kFrameTimed);
        EXPECT_EQ(sink.frames[60].header.dts, 610000);
        EXPECT_EQ(sink.frames[60].header.pts, 610000);
        // VP8 has no NAL units, so there is nothing to split.
        if (!c.keyUnits.empty()) {
            EXPECT_EQ(UnitTypes(sink.frames[0], c.codec == kCodecH265Length), c.keyUnits);
        }
        input.SendCommand(ModuleCommand::kEndOfStream);
    }
}

TEST_F(VideoEncProxy, SettingsReachTheNextPicture) {
    input.Send(MakePicture(320, 180, kBlack).format);
    // This lies above kMaxBitrate and is cut to it, so setting the maximum afterwards changes
    // nothing and must not cost a key frame.
    encoder.SetBitrate(100000000);
    SendPictures(2);
    encoder.SetBitrate(CVideoEncProxy::kMaxBitrate);  // what holds already
    SendPictures(2);
    EXPECT_EQ(sink.KeyFrames(), 1);
    encoder.SetBitrate(0);
    SendPictures(2);
    EXPECT_TRUE(sink.frames[4].IsKey()) << "the encoder was opened anew";
    EXPECT_EQ(sink.KeyFrames(), 2);
    EXPECT_EQ(encoder.SetKeyFrameInterval(3), -1);
}

TEST_F(VideoEncProxy, EveryRateControlGivesPictures) {
    for (const auto type : {VideoEncoder::kX264, VideoEncoder::kOpenH264, VideoEncoder::kX265})
        for (const auto mode : {RateControl::kConstantQuality, RateControl::kLibraryDefault}) {
            SCOPED_TRACE(std::to_string(type) + " " + std::to_string(int(mode)));
            sink = {};
            encoder.SetEncoderType(type);
            encoder.SetRateControl(mode, 30);
            input.Send(MakePicture(320, 180, kBlack).format);
            SendPictures(5);
            EXPECT_EQ(sink.frames.size(), 5u);
            // Without this the next SetEncoderType would be refused and the round would run with
            // the old type.
            input.SendCommand(ModuleCommand::kEndOfStream);
        }
}

TEST(VideoEncoder, H265TakesTheFullColourOf422) {
    MediaFrame picture(CDataBlockPool::Create());
    ASSERT_EQ(AllocPicture(picture, kPictureI422, 320, 180), 0);
    for (int plane = 0; plane < 3; ++plane)
        std::memset(picture.planes[plane].data, 128, size_t(picture.planes[plane].length));
    const auto encoder = VideoEncoder::Create(VideoEncoder::kX265);
    ASSERT_EQ(encoder->Open(picture.format, {}), 0);
    std::vector<uint8_t> payload;
    EXPECT_EQ(encoder->Encode(picture, false,
                              [&](const EncodedFrame& frame) {
                                  payload.assign(frame.payload.begin(), frame.payload.end());
                              }),
              0);
    // The profile stands in the SPS, the second unit: 4 has formats beyond 4:2:0.
    std::vector<std::span<const uint8_t>> units;
    for (const auto nalu : NalUnits(payload.data(), payload.size())) units.push_back(nalu);
    ASSERT_EQ(units.size(), 4u);
    // Bytes 0 and 1 are the NAL header and byte 2 holds the VPS id and the sub-layer count. The
    // low five bits of byte 3 are the profile; the upper three are profile space and tier.
    EXPECT_EQ(units[1][3] & 0x1F, 4);
}

TEST_F(VideoEncProxy, PicturesNeedAFormatThatCanBeEncoded) {
    MediaFrame picture = MakePicture(320, 180, kBlack);
    EXPECT_EQ(input.Send(picture), -1);
    // Sizes are made even by rounding down, as 321 to 320 above, so 1x1 leaves no picture at all.
    // After the refusal pictures are still turned away.
    EXPECT_EQ(input.Send(MakePicture(1, 1, kBlack).format), -1);
    EXPECT_EQ(input.Send(picture), -1);
    EXPECT_TRUE(sink.formats.empty());
    EXPECT_TRUE(sink.frames.empty());
    input.Send(picture.format);
    EXPECT_EQ(input.Send(picture), 0);
    MediaFrame smaller = MakePicture(160, 90, kBlack);
    EXPECT_EQ(input.Send(smaller), -1);
    EXPECT_EQ(sink.frames.size(), 1u);
}

TEST_F(VideoEncProxy, EncodedVideoPassesBehindLengths) {
    MediaFormat format;
    format.SetVideo(kCodecH264, 640, 360);
    input.Send(format);
    EXPECT_EQ(sink.formats.at(0).codec, kCodecH264Length);

    std::vector<uint8_t> bytes{0, 0, 0, 1, 0x67, 1, 2, 0, 0, 1, 0x68, 3, 0, 0, 0, 1, 0x65, 4, 5, 6};
    MediaFrame frame;
    frame.dts = frame.pts = 70;
    frame.flags = kFrameKey | kFrameFormat;
    frame.planes[0] = {.data = bytes.data(), .length = int32_t(bytes.size())};
    input.Send(frame);
    ASSERT_EQ(sink.frames.size(), 1u);
    // Start codes of three bytes and of four both become a length of four, so the 20 bytes grow to
    // 21. The extra zero of a four-byte start code is not counted to the unit before it.
    EXPECT_EQ(sink.frames[0].payload,
              (std::vector<uint8_t>{0,    0, 0, 3, 0x67, 1, 2,    0, 0, 0, 2,
                                    0x68, 3, 0, 0, 0,    4, 0x65, 4, 5, 6}));
    EXPECT_EQ(sink.frames[0].header.dts, 70);
    EXPECT_TRUE(sink.frames[0].IsKey());

    // The frame points at bytes, so the change shows without building it again. 0xE7 is 0x67 with
    // the top bit set, and the whole frame is dropped for it.
    bytes[4] = 0xE7;  // the forbidden bit
    input.Send(frame);
    EXPECT_EQ(sink.frames.size(), 1u);
}

TEST_F(VideoEncProxy, KeyFramesCarrySideInformation) {
    std::string info = "x[1,2]";
    // The lambda looks at info when it is called, so the resize further down takes effect without
    // setting a source again.
    encoder.SetSideInfoSource(
        [&] { return std::span(reinterpret_cast<const uint8_t*>(info.data()), info.size()); });
    input.Send(MakePicture(320, 180, kBlack).format);
    SendPictures(2);
    // Type 6 is SEI, which has to stand after the parameter sets and before the picture's slice.
    EXPECT_EQ(UnitTypes(sink.frames.at(0)), (std::vector{7, 8, 6, 5}));
    EXPECT_EQ(UnitTypes(sink.frames.at(1)), (std::vector{1}));
    for (const auto nalu : NalUnits(sink.frames[0].payload.data(), sink.frames[0].payload.size())) {
        CMediaSideInfo::Message message;
        if (H264NaluType(nalu) != kH264NaluSei) continue;
        ASSERT_TRUE(CMediaSideInfo::ParseSeiPayload(nalu, false, &message));
        EXPECT_EQ(message.kind, kSideInfoEncoder);
        const std::string text(message.payload.begin(), message.payload.end());
        // The first byte of the source's data is not passed on: x[1,2] arrives as [1,2].
        EXPECT_TRUE(text.starts_with(R"({"ts":")") &&
                    text.ends_with(R"(","source":"vumo","info":[1,2]})"))
            << text;
    }
    info.resize(3000, ' ');  // too long: the picture goes without it
    // Sending the format again makes the next picture a key frame. Otherwise it would be of type
    // 1, which carries no side information anyway.
    input.Send(MakePicture(320, 180, kBlack).format);
    SendPictures(1);
    EXPECT_EQ(UnitTypes(sink.frames.at(2)), (std::vector{7, 8, 5}));
}

}  // namespace
}  // namespace AVE
