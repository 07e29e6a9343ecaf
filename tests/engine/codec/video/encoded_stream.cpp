/*
 * Makes compressed input for the decoder tests, either with the engine's own encoder or with the
 * ffmpeg command. Encoder output is gathered in a sink and read straight after the last picture is
 * sent, so it has to arrive within Send(). H.264 and H.265 payloads are then rewritten from length
 * prefixes to start codes.
 */
#include "engine/codec/video/encoded_stream.h"

#include <algorithm>
#include <cstdio>

#include "engine/video/nal_units.h"

// x265 3.5 keeps some 9 KB of every encoder that is closed.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions();
// LeakSanitizer finds this hook by its plain C name, which therefore has to stay visible. Leaks
// that don't match the text are still reported.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libx265";
}

namespace test {

int EncodedSink::KeyFrames() const {
    return int(std::ranges::count_if(frames, &Encoded::IsKey));
}

std::vector<Encoded> EncodeColors(int encoderType, int width, int height,
                                  const std::vector<Yuv>& pictures, int32_t* codec) {
    AVE::CVideoEncProxy encoder;
    EncodedSink sink;
    encoder.SetOutputPin(0, sink.Pin());
    encoder.SetEncoderType(encoderType);
    encoder.SetBitrate(2000000);
    const AVE::ModulePin input = encoder.GetInputPin(0);
    input.Send(MakePicture(width, height, kBlack).format);
    int64_t time = 0;
    for (const Yuv& color : pictures) {
        AVE::MediaFrame picture = MakePicture(width, height, color);
        // The sum is assigned from right to left, so the first picture has time 400000, not 0.
        picture.dts = picture.pts = time += 400000;
        input.Send(picture);
    }
    // at() throws if the encoder gave no format. The caller is told the start-code kind of the
    // codec, to match the payloads rewritten below.
    const int32_t sent = sink.formats.at(0).codec;
    *codec = sent == AVE::kCodecVp8          ? sent
             : sent == AVE::kCodecH265Length ? AVE::kCodecH265
                                             : AVE::kCodecH264;
    if (sent != AVE::kCodecVp8)
        for (Encoded& frame : sink.frames) frame.payload = WithStartCodes(std::move(frame.payload));
    return sink.frames;
}

// Length and start code both take four bytes, so the units stay where they are.
std::vector<uint8_t> WithStartCodes(std::vector<uint8_t> payload) {
    for (const auto nalu : AVE::WritableNalUnits(payload.data(), payload.size()))
        AVE::WriteU32(nalu.data() - 4, 1);
    return payload;
}

// The closing "-" is the output, so `arguments` must end with the output's options. The exit
// status is dropped: a failed run gives whatever was written, often nothing.
std::vector<uint8_t> RunFfmpeg(const std::string& arguments) {
    std::vector<uint8_t> out;
    FILE* pipe = popen(("timeout 60 ffmpeg -v error " + arguments + " -").c_str(), "r");
    if (!pipe) return out;
    uint8_t buffer[65536];
    while (const size_t count = fread(buffer, 1, sizeof buffer, pipe))
        out.insert(out.end(), buffer, buffer + count);
    pclose(pipe);
    return out;
}

}  // namespace test
