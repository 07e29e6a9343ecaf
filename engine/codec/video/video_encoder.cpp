/*
 * Holds what the encoders share, while the library work is left to the class that Create picks.
 * Open fixes the size and, for picture formats the encoder doesn't take, prepares a converter and
 * one picture that it fills again each time. Encode then converts if needed and passes on what the
 * encoder gives. Until Open succeeds, SetEncodeParams and Encode return -1.
 */
#include "engine/codec/video/video_encoder.h"

#include "engine/codec/video/openh264_encoder.h"
#include "engine/codec/video/vp8_encoder.h"
#include "engine/codec/video/x264_encoder.h"
#include "engine/codec/video/x265_encoder.h"
#include "engine/framework/log.h"
#include "engine/video/picture.h"

namespace AVE {

std::unique_ptr<VideoEncoder> VideoEncoder::Create(int type) {
    switch (type) {
        case kX264:
            return std::make_unique<CXAvcEnc>();
        case kOpenH264:
            return std::make_unique<COpenH264Enc>();
        case kX265:
            return std::make_unique<CX265Enc>();
        case kVp8:
            return std::make_unique<CVP8EncSync>();
        default:
            return nullptr;
    }
}

int VideoEncoder::Open(const MediaFormat& pictures, const VideoEncodeParams& params) {
    // Cleared first, so that an Open that fails halfway leaves the encoder closed.
    m_open = false;
    m_format = pictures;
    m_params = params;
    // 4:2:0 chroma has half the luma's width and height, so odd sides lose their last column or
    // row: 641 becomes 640.
    m_width = pictures.width & ~1;
    m_height = pictures.height & ~1;
    if (!Takes(pictures.codec)) {
        m_converted.blockPool = CDataBlockPool::Create();
        if (AllocPicture(m_converted, kPictureI420, pictures.width, pictures.height) != 0 ||
            m_converter.Config(pictures, m_converted.format) != 0) {
            Log("[ERROR] venc: config converter failed\n");
            return -1;
        }
    }
    // A side of 1 has become 0 by now and is refused before the library sees it.
    m_open = m_width > 0 && m_height > 0 && OpenLibrary();
    if (!m_open)
        Log("[ERROR] venc -- cannot open encoder, width: %d, height: %d, bps: %d, fps: %d\n",
            pictures.width, pictures.height, params.bitrate, params.fps);
    return m_open ? 0 : -1;
}

int VideoEncoder::SetEncodeParams(const VideoEncodeParams& params) {
    if (!m_open) return -1;
    if (params == m_params) return 0;
    // ApplyParams gets no arguments, so the new values must be in place before it runs. They are
    // put back if it fails, and the same request then counts as a change and is tried again.
    const VideoEncodeParams old = std::exchange(m_params, params);
    if (ApplyParams()) return 0;
    m_params = old;
    Log("[ERROR] venc -- encoder refuses bps: %d, fps: %d\n", params.bitrate, params.fps);
    return -1;
}

int VideoEncoder::Encode(const MediaFrame& picture, bool forceKeyFrame,
                         const EncodedFrameCallback& onFrame) {
    if (!m_open) return -1;
    const bool otherSize =
        picture.format.width != m_format.width || picture.format.height != m_format.height;
    if ((picture.flags & kFrameFormat) && otherSize) return -1;  // its format is still to come
    const bool convert = !Takes(m_format.codec);
    if (convert && m_converter.Convert(picture, m_converted) != 0) return -1;
    const MediaFrame& source = convert ? m_converted : picture;
    // Unconverted pictures are read with the strides given to Open, so a change of strides needs a
    // new Open.
    const int32_t* strides = convert ? m_converted.format.strides : m_format.strides;
    const YuvPicture input{{source.planes[0].data, source.planes[1].data, source.planes[2].data},
                           {strides[0], strides[1], strides[2]},
                           picture.dts};
    EncodedFrame frame{.time = picture.dts};
    if (!EncodePicture(input, forceKeyFrame, &frame)) return -1;
    // An empty payload is no failure: the picture was taken, but there is no frame to hand on yet.
    if (!frame.payload.empty()) onFrame(frame);
    return 0;
}

}  // namespace AVE
