/*
 * Turns VP8 frames into I420 pictures, one frame per call and without a queue. Init() must succeed
 * before Decode() does anything. Decode() has DecodeImage() check the frame and run libvpx, copies
 * the image, which still belongs to the library, into a picture of its own, and passes that to the
 * callback before returning. Two flags carry over from frame to frame: one holds decoding back
 * until a key frame has succeeded, the other keeps a row of failures to one log line.
 */
#include "engine/codec/video/vp8_decoder.h"

#include <libyuv/convert.h>
#include <vpx/vp8dx.h>

#include "engine/codec/video/picture_limit.h"
#include "engine/framework/log.h"
#include "engine/video/picture.h"

namespace AVE {
namespace {

constexpr long kRealTime = 1;  // the library's fastest decoding

}  // namespace

CVDecVP8Sync::CVDecVP8Sync() : m_picture(CDataBlockPool::Create()) {}

CVDecVP8Sync::~CVDecVP8Sync() {
    if (m_open) vpx_codec_destroy(&m_context);
}

bool CVDecVP8Sync::Init() {
    const vpx_codec_dec_cfg_t config{.threads = 1};
    const vpx_codec_err_t error = vpx_codec_dec_init(&m_context, vpx_codec_vp8_dx(), &config, 0);
    m_open = error == VPX_CODEC_OK;
    if (m_open)
        LogWithLevel(3, "[DEBUG] vp8_decoder -- create\n");
    else
        LogError("[ERROR] vp8_decoder --  create failed: %s.\n", vpx_codec_err_to_string(error));
    return m_open;
}

void CVDecVP8Sync::Decode(const MediaFrame& frame, const DecodedFrameCallback& onPicture) {
    if (!m_open || frame.planes[0].length <= 0) return;
    const vpx_image_t* image = DecodeImage(frame);
    // Set after DecodeImage(), which still needs the previous frame's result to decide whether to
    // log.
    m_failed = !image;
    if (!image) return;
    // Clearing the lowest bit turns 175x143 into 174x142, so that each chroma plane is exactly
    // half as wide and high.
    const int width = static_cast<int>(image->d_w) & ~1;
    const int height = static_cast<int>(image->d_h) & ~1;
    if (AllocPicture(m_picture, kPictureI420, width, height) != 0) return;
    const int32_t* strides = m_picture.format.strides;
    libyuv::I420Copy(image->planes[0], image->stride[0], image->planes[1], image->stride[1],
                     image->planes[2], image->stride[2], m_picture.planes[0].data, strides[0],
                     m_picture.planes[1].data, strides[1], m_picture.planes[2].data, strides[2],
                     width, height);
    onPicture(m_picture);
    m_picture.Reset();
}

const vpx_image_t* CVDecVP8Sync::DecodeImage(const MediaFrame& frame) {
    const uint8_t* data = frame.planes[0].data;
    const auto length = static_cast<unsigned>(frame.planes[0].length);
    // VP8 marks a key frame with a 0 in the lowest bit of its first byte. Decode() has turned
    // empty frames away, so there is a byte to read.
    const bool isKey = (data[0] & 1) == 0;
    if (m_waitForKeyFrame && !isKey) {
        if (!m_failed) LogError("[ERROR] vp8_decoder -- decode, frame no keyframe\n");
        return nullptr;
    }
    vpx_codec_stream_info_t info{.sz = sizeof info};
    vpx_codec_err_t error = VPX_CODEC_OK;
    if (isKey) {
        error = vpx_codec_peek_stream_info(vpx_codec_vp8_dx(), data, length, &info);
        // Only key frames carry a size, so too large a picture is refused here, before the library
        // decodes it.
        if (int64_t{info.w} * info.h > kMaxDecodedPixels) error = VPX_CODEC_UNSUP_BITSTREAM;
    }
    if (error == VPX_CODEC_OK)
        error = vpx_codec_decode(&m_context, data, length, nullptr, kRealTime);
    if (error != VPX_CODEC_OK) {
        if (!m_failed)
            LogError("[ERROR] vp8_decoder -- decode failed: %s, %d, len: %u\n",
                     vpx_codec_err_to_string(error), data[0] & 1, length);
        return nullptr;
    }
    // Reached only after a successful decode: a key frame that fails leaves the wait in place.
    m_waitForKeyFrame = false;

    vpx_codec_iter_t iterator = nullptr;
    const vpx_image_t* image = vpx_codec_get_frame(&m_context, &iterator);
    if (!image && !m_failed) LogError("[ERROR] vp8_decoder -- decode, get frame failed\n");
    return image;
}

}  // namespace AVE
