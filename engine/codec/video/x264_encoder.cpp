/*
 * Compresses I420 pictures to baseline H.264 with x264, without delay and on one thread.
 * OpenLibrary() builds the parameters from scratch and replaces the encoder only when the new one
 * has opened. EncodePicture() numbers the pictures itself and returns either the library's own
 * buffer or, when SEI units have to go, a copy in m_payload.
 */
#include "engine/codec/video/x264_encoder.h"

#include <x264.h>

#include <algorithm>
#include <cstdint>

namespace AVE {

void CXAvcEnc::Closer::operator()(x264_t* encoder) const {
    x264_encoder_close(encoder);
}

bool CXAvcEnc::OpenLibrary() {
    x264_param_t param;
    if (x264_param_default_preset(&param, "veryfast", "zerolatency") != 0) return false;
    param.i_log_level = X264_LOG_NONE;
    param.i_threads = 1;
    param.i_width = m_width;
    param.i_height = m_height;
    param.i_csp = X264_CSP_I420;
    param.b_vfr_input = 0;
    param.i_fps_num = static_cast<uint32_t>(m_params.fps);
    param.i_fps_den = 1;
    param.i_keyint_max = KeyFrameInterval();
    param.i_bframe = 0;
    param.b_repeat_headers = 1;
    // Units start with their length instead of a start code. The length is part of p_payload, so
    // EncodePicture() can copy units whole.
    param.b_annexb = 0;

    const int kbits = m_params.bitrate / 1000;
    // Caps the rate in both modes below. The buffer holds one second at that cap: 600 kbit for
    // 600000 bit/s.
    param.rc.i_vbv_max_bitrate = kbits;
    param.rc.i_vbv_buffer_size = kbits;
    param.rc.i_qp_max = 40;
    if (m_params.rateControl == RateControl::kAverageBitrate) {
        param.rc.i_rc_method = X264_RC_ABR;
        param.rc.i_bitrate = kbits;
    } else {
        // kLibraryDefault lands here too.
        param.rc.i_rc_method = X264_RC_CRF;
        param.rc.f_rf_constant = static_cast<float>(m_params.quality);
    }
    // Comes after the other settings because it restricts them to what the profile allows.
    if (x264_param_apply_profile(&param, "baseline") != 0) return false;

    x264_t* encoder = x264_encoder_open(&param);
    if (!encoder) return false;
    // Closes the former encoder. Every failure returns before this point and so leaves it running.
    m_encoder.reset(encoder);
    m_pictures = 0;
    return true;
}

bool CXAvcEnc::EncodePicture(const YuvPicture& picture, bool forceKeyFrame, EncodedFrame* out) {
    x264_picture_t in;
    x264_picture_init(&in);
    in.i_type = forceKeyFrame ? X264_TYPE_IDR : X264_TYPE_AUTO;
    in.i_pts = m_pictures++;
    in.img.i_csp = X264_CSP_I420;
    in.img.i_plane = 3;
    std::ranges::copy(picture.planes, in.img.plane);
    std::ranges::copy(picture.strides, in.img.i_stride);

    x264_nal_t* nals = nullptr;
    int count = 0;
    x264_picture_t encoded;
    const int size = x264_encoder_encode(m_encoder.get(), &nals, &count, &in, &encoded);
    if (size < 0) return false;
    // No output but no error either: the empty payload says that the picture was left out.
    if (size == 0) return true;
    out->isKey = encoded.b_keyframe != 0;
    const std::span units(nals, static_cast<size_t>(count));
    if (std::ranges::none_of(units, [](const auto& nal) { return nal.i_type == NAL_SEI; })) {
        // The units lie one behind the other.
        out->payload = {nals[0].p_payload, static_cast<size_t>(size)};
        return true;
    }
    // The first key frame names the library and its settings: nothing for a record.
    m_payload.clear();
    // m_payload is a member so that the bytes outlive this call.
    for (const x264_nal_t& nal : units)
        if (nal.i_type != NAL_SEI)
            m_payload.insert(m_payload.end(), nal.p_payload, nal.p_payload + nal.i_payload);
    out->payload = m_payload;
    return true;
}

}  // namespace AVE
