#pragma once

#include <string>
#include <vector>

#include "engine/codec/video/video_enc_proxy.h"
#include "support/pictures.h"

namespace test {

struct Encoded {
    AVE::MediaFrameHeader header;
    std::vector<uint8_t> payload;

    bool IsKey() const { return header.flags & AVE::kFrameKey; }
};

// Keeps what comes out of an encoder module.
struct EncodedSink {
    std::vector<AVE::MediaFormat> formats;
    std::vector<Encoded> frames;

    AVE::ModulePin Pin() {
        return {.data =
                    [this](AVE::MediaFrame& frame) {
                        const auto payload = frame.Payload();
                        frames.push_back({frame, {payload.begin(), payload.end()}});
                        return 0;
                    },
                .format =
                    [this](const AVE::MediaFormat& format) {
                        formats.push_back(format);
                        return 0;
                    }};
    }
    int KeyFrames() const;
};

// Frames as a decoder module takes them: start codes, or VP8, with their format and time.
// `pictures` of one colour each, 40 ms apart.
std::vector<Encoded> EncodeColors(int encoderType, int width, int height,
                                  const std::vector<Yuv>& pictures, int32_t* codec);

// NAL units get start codes in place of their lengths.
std::vector<uint8_t> WithStartCodes(std::vector<uint8_t> payload);

// What ffmpeg writes to its standard output.
std::vector<uint8_t> RunFfmpeg(const std::string& arguments);

}  // namespace test
