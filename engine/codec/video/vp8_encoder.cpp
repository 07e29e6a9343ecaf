/*
 * Compresses I420 pictures to VP8 in real time with libvpx. OpenLibrary() fills m_config and opens
 * the context; the configuration is kept because ApplyParams() changes one field of it and hands
 * the whole back to the running encoder. EncodePicture() wraps the caller's planes without
 * copying, encodes them, and returns a view of the library's own output. Timestamps don't come
 * from the pictures but from m_time, which advances by one picture's duration after each success.
 */
#include "engine/codec/video/vp8_encoder.h"

#include <vpx/vp8cx.h>

#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr int kTimeBase = 90000;

}  // namespace

CVP8EncSync::CVP8EncSync() {
    LogWithLevel(3, "[DEBUG] vp8_encoder -- create\n");
}

CVP8EncSync::~CVP8EncSync() {
    // The context exists only once OpenLibrary() has succeeded; without that there is nothing to
    // destroy.
    if (m_open) vpx_codec_destroy(&m_context);
}

bool CVP8EncSync::OpenLibrary() {
    vpx_codec_err_t error = vpx_codec_enc_config_default(vpx_codec_vp8_cx(), &m_config, 0);
    if (error != VPX_CODEC_OK) {
        LogError("[ERROR] vp8_encoder -- vpx_codec_enc_config_default failed: %s, [%p]\n",
                 vpx_codec_err_to_string(error), static_cast<void*>(this));
        return false;
    }
    LogWithLevel(2, "[INFO] vp8_encoder -- InitEncoder, fps: %d, bps: %d, keyframe intv: %d\n",
                 m_params.fps, m_params.bitrate, m_params.keyFrameSeconds);
    m_config.g_w = static_cast<unsigned>(m_width);
    m_config.g_h = static_cast<unsigned>(m_height);
    m_config.g_timebase = {1, kTimeBase};
    m_config.g_pass = VPX_RC_ONE_PASS;
    m_config.g_error_resilient = VPX_ERROR_RESILIENT_DEFAULT;
    // No look-ahead: a picture's packet comes out of the same call that took the picture in, as
    // EncodePicture() needs.
    m_config.g_lag_in_frames = 0;
    m_config.rc_end_usage = VPX_CBR;
    // libvpx counts in kbit/s: 600000 becomes 600, and a remainder below 1000 is dropped.
    m_config.rc_target_bitrate = static_cast<unsigned>(m_params.bitrate / 1000);
    m_config.rc_min_quantizer = 4;
    m_config.rc_max_quantizer = 53;
    m_config.rc_undershoot_pct = 100;
    m_config.rc_overshoot_pct = 15;
    // Buffer sizes are in milliseconds of stream at the target bitrate, not in bytes: one second
    // in all, half of it filled at the start.
    m_config.rc_buf_sz = 1000;
    m_config.rc_buf_initial_sz = 500;
    m_config.rc_buf_optimal_sz = 600;
    m_config.rc_dropframe_thresh = 0;
    m_config.rc_resize_allowed = 0;
    m_config.kf_mode = VPX_KF_AUTO;
    m_config.kf_min_dist = m_config.kf_max_dist =
        static_cast<unsigned>(15 * m_params.keyFrameSeconds);
    error = vpx_codec_enc_init(&m_context, vpx_codec_vp8_cx(), &m_config, 0);
    if (error != VPX_CODEC_OK) {
        LogWithLevel(2, "[INFO] vp8_encoder -- init falid: %s, [%p]\n",
                     vpx_codec_err_to_string(error), static_cast<void*>(this));
        return false;
    }
    m_open = true;
    return true;
}

bool CVP8EncSync::ApplyParams() {
    LogWithLevel(3, "[DEBUG] vp8_encoder - SetConfig, bps: %d, fps: %d\n", m_params.bitrate,
                 m_params.fps);
    m_config.rc_target_bitrate = static_cast<unsigned>(m_params.bitrate / 1000);
    const vpx_codec_err_t error = vpx_codec_enc_config_set(&m_context, &m_config);
    if (error == VPX_CODEC_OK) return true;
    LogError("[ERROR] vp8_encoder -- reset config falid: %s, [%p]\n",
             vpx_codec_err_to_string(error), static_cast<void*>(this));
    return false;
}

bool CVP8EncSync::EncodePicture(const YuvPicture& picture, bool forceKeyFrame, EncodedFrame* out) {
    vpx_image_t image;
    vpx_img_wrap(&image, VPX_IMG_FMT_I420, static_cast<unsigned>(m_width),
                 static_cast<unsigned>(m_height), 1, picture.planes[0]);
    // vpx_img_wrap() derives the planes from one contiguous buffer. These may lie apart and have
    // strides of their own, so they are put in afterwards.
    for (int i = 0; i < 3; ++i) {
        image.planes[i] = picture.planes[i];
        image.stride[i] = picture.strides[i];
    }
    // In ticks of the time base: 15 fps gives 6000, 30 fps gives 3000.
    const int duration = kTimeBase / m_params.fps;
    const vpx_codec_err_t error =
        vpx_codec_encode(&m_context, &image, m_time, static_cast<unsigned long>(duration),
                         forceKeyFrame ? VPX_EFLAG_FORCE_KF : 0, VPX_DL_REALTIME);
    if (error != VPX_CODEC_OK) {
        LogWithLevel(2, "[INFO] vp8_encoder -- encode failed: %s, [%p]\n",
                     vpx_codec_err_to_string(error), static_cast<void*>(this));
        return false;
    }
    // Moved on only after success, so the next picture reuses the time of one that failed.
    // Timestamps must rise from picture to picture.
    m_time += duration;
    vpx_codec_iter_t iterator = nullptr;
    // Reads until the library has no more packets and passes over those that aren't frames.
    // Without a frame packet the payload stays empty, which means that the picture was left out.
    while (const vpx_codec_cx_pkt_t* packet = vpx_codec_get_cx_data(&m_context, &iterator)) {
        if (packet->kind != VPX_CODEC_CX_FRAME_PKT) continue;
        out->isKey = packet->data.frame.flags & VPX_FRAME_IS_KEY;
        out->payload = {static_cast<const uint8_t*>(packet->data.frame.buf), packet->data.frame.sz};
    }
    return true;
}

}  // namespace AVE
