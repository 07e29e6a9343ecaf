#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "engine/codec/video/color_space_converter.h"
#include "engine/framework/media_frame.h"
#include "engine/framework/member_delegate.h"

namespace AVE {

// kLibraryDefault is OpenH264's own way; the others take it as constant quality.
enum class RateControl { kAverageBitrate = 0, kConstantQuality = 1, kLibraryDefault = 2 };

struct VideoEncodeParams {
    int32_t bitrate = 600000;  // bit/s
    int32_t fps = 15;
    int32_t keyFrameSeconds = 2;  // at most between two key frames
    RateControl rateControl = RateControl::kAverageBitrate;
    int32_t quality = 23;  // for kConstantQuality; lower is better

    bool operator==(const VideoEncodeParams&) const = default;
};

struct EncodedFrame {
    bool isKey = false;
    int64_t time = 0;  // that of its picture, 100 ns
    // H.264 and H.265: NAL units behind their lengths, the parameter sets in front of every key
    // frame. Valid during the call only.
    std::span<const uint8_t> payload;
};
using EncodedFrameCallback = MemberDelegate<void(const EncodedFrame&)>;

// Encodes pictures of one format, one in, at most one out, on one thread at a time.
class VideoEncoder {
public:
    enum Type { kX264 = 0, kOpenH264 = 1, kX265 = 2, kVp8 = 3 };

    // Null for any other type.
    static std::unique_ptr<VideoEncoder> Create(int type);
    virtual ~VideoEncoder() = default;

    // Once: opens the encoder for pictures of this format. An odd last column or row is left out:
    // the codecs want even sizes. -1, after logging, when the format or the library refuses.
    int Open(const MediaFormat& pictures, const VideoEncodeParams& params);
    // From the next picture on. -1: the encoder goes on as before.
    int SetEncodeParams(const VideoEncodeParams& params);
    // Calls back before it returns. -1, after logging: the picture is lost.
    int Encode(const MediaFrame& picture, bool forceKeyFrame, const EncodedFrameCallback& onFrame);

    int Width() const { return m_width; }
    int Height() const { return m_height; }
    const VideoEncodeParams& Params() const { return m_params; }

protected:
    struct YuvPicture {
        std::array<uint8_t*, 3> planes;
        std::array<int32_t, 3> strides;
        int64_t time;  // 100 ns
    };

    // Whether the library takes pictures of this format as they are. Others are converted to I420.
    virtual bool Takes(int32_t codec) const { return codec == kPictureI420; }
    // Opens the library, or opens it anew, for m_params, m_width and m_height. False: what was
    // open stays.
    virtual bool OpenLibrary() = 0;
    // Gives m_params to the library.
    virtual bool ApplyParams() { return OpenLibrary(); }
    // False: lost. An empty payload: the library left the picture out.
    virtual bool EncodePicture(const YuvPicture& picture, bool forceKeyFrame,
                               EncodedFrame* out) = 0;

    // At most this many pictures from one key frame to the next.
    int KeyFrameInterval() const { return m_params.fps * m_params.keyFrameSeconds; }

    VideoEncodeParams m_params;
    int m_width = 0;
    int m_height = 0;
    MediaFormat m_format;  // of the pictures

private:
    CColorSpaceConverter m_converter;
    MediaFrame m_converted;
    bool m_open = false;
};

}  // namespace AVE
