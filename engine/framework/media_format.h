#pragma once

#include <cstdint>
#include <span>

namespace AVE {

// What a format or frame contains. Audio and video codecs, raw pictures and the signals that
// sources send when their stream starts playing share one numbering.
enum Codec : int32_t {
    kCodecNone = 0,

    kCodecPcm = 0x1001,  // signed 16-bit, interleaved
    kCodecSilk = 0x1002,
    kCodecAac = 0x1003,  // raw AAC, its AudioSpecificConfig in the format's configuration
    kCodecEvs32000 = 0x1005,
    kCodecEvs64000 = 0x1007,
    kCodecEvs24400 = 0x1008,
    kCodecEvs16400 = 0x1009,
    kCodecOpus = 0x100A,
    kCodecMp3 = 0x100B,

    kPictureI420 = 0x2001,
    kPictureRgb24 = 0x2002,
    kPictureArgb = 0x2003,
    kPictureAbgr = 0x2004,
    kPictureBgra = 0x2005,
    kPictureRgba = 0x2006,
    kPictureYuy2 = 0x2007,
    kPictureNv12 = 0x2008,
    kPictureNv21 = 0x2009,
    kPictureI422 = 0x200B,
    kPictureUyvy = 0x200C,

    // With start codes, or with each NAL unit behind its size as a 4-byte big-endian number.
    // The recorder takes the length-prefixed ones.
    kCodecH264 = 0x200D,
    kCodecH264Length = 0x200E,
    kCodecH264Layered = 0x200F,
    kCodecH264LayeredLength = 0x2010,
    kCodecH265 = 0x2011,
    kCodecH265Length = 0x2012,
    kCodecVp8 = 0x2013,

    kSignalRtmp = 0x3000,
    kSignalTransport = 0x3001,
    kSignalHttpFlv = 0x3002,
};

// How a picture's colours are made of its luma and chroma.
enum class ColorMatrix : int32_t { kBt601, kBt709, kBt2020 };

// What the following frames contain. Copied by value; travels on a pin's format delegate, and
// with a single frame when kFrameFormat is set on it. The audio fields hold for kind kAudio, the
// video fields for kVideo; the setters below fill everything that belongs to a kind.
struct MediaFormat {
    enum Kind : int32_t { kNone = 0, kAudio = 1, kVideo = 2, kSignal = 3 };
    static constexpr int kMaxConfig = 64;

    Kind kind = kNone;
    int32_t codec = kCodecNone;  // a value of Codec
    int32_t planes = 1;          // 1 unless a raw picture

    int32_t sampleRate = 16000;
    int32_t channels = 1;
    int32_t samplesPerFrame = 160;  // of each channel
    uint8_t config[kMaxConfig] = {};
    int32_t configLength = 0;

    int32_t strides[4] = {};  // bytes a row of each plane; 0 when the producer gives none
    int32_t width = 0;
    int32_t height = 0;
    ColorMatrix matrix = ColorMatrix::kBt601;  // of a raw picture

    // 0, or -1 and no change when the configuration is longer than kMaxConfig.
    int SetAudio(int32_t codec, int32_t sampleRate, int32_t channels, int32_t samplesPerFrame,
                 std::span<const uint8_t> config = {});
    // "strides" is null or points at four.
    void SetVideo(int32_t codec, int32_t width, int32_t height, const int32_t* strides = nullptr,
                  int32_t planes = 1);
    void SetSignal(int32_t code);

    std::span<const uint8_t> Config() const { return {config, static_cast<size_t>(configLength)}; }
    // In all that SetAudio sets.
    bool IsSameAudio(const MediaFormat& other) const;
};

}  // namespace AVE
