/*
 * Compresses I420 or I422 pictures to H.265 with x265, without delay. OpenLibrary() prepares a
 * fresh parameter set and swaps it in together with its encoder only after everything has
 * succeeded. EncodePicture() still needs those parameters to describe each picture, so the two are
 * kept side by side. It gathers the units of a picture in m_payload and looks at their types to
 * tell key frames. After one encoding error it refuses every further picture.
 */
#include "engine/codec/video/x265_encoder.h"

#include <x265.h>

#include <algorithm>

#include "engine/framework/log.h"

namespace AVE {

void CX265Enc::Closer::operator()(x265_encoder* encoder) const {
    x265_encoder_close(encoder);
}
void CX265Enc::ParamFreer::operator()(x265_param* param) const {
    x265_param_free(param);
}

CX265Enc::CX265Enc() {
    Log("[INFO] venc -- CX265Enc::CX265Enc [%p]\n", static_cast<void*>(this));
}
CX265Enc::~CX265Enc() {
    Log("[INFO] venc -- CX265Enc::~CX265Enc [%p]\n", static_cast<void*>(this));
}

bool CX265Enc::OpenLibrary() {
    const int side = std::min(m_width, m_height);
    if (side < 16) {
        Log("[ERROR] venc -- Image size is too small (%dx%d).[%p]\n", m_width, m_height,
            static_cast<void*>(this));
        return false;
    }
    std::unique_ptr<x265_param, ParamFreer> param(x265_param_alloc());
    if (!param) {
        Log("[ERROR] venc -- could not allocate x265 param structure.[%p]\n",
            static_cast<void*>(this));
        return false;
    }
    if (x265_param_default_preset(param.get(), "ultrafast", "zerolatency") != 0) {
        Log("[ERROR] venc -- x265 preset wrong.[%p]\n", static_cast<void*>(this));
        return false;
    }
    param->logLevel = X265_LOG_NONE;
    // One frame thread, so that no picture is held back while others are encoded in parallel.
    param->frameNumThreads = 1;
    param->numaPools = "none";
    param->sourceWidth = m_width;
    param->sourceHeight = m_height;
    const bool is422 = m_format.codec == kPictureI422;
    param->internalCsp = is422 ? X265_CSP_I422 : X265_CSP_I420;
    // The coding block mustn't be larger than the picture: a shorter side of 180 gives 64, one of
    // 48 gives 32, one of 20 gives 16. That is also why sides below 16 are refused above.
    param->maxCUSize = side >= 64 ? 64 : side >= 32 ? 32 : 16;
    param->fpsNum = static_cast<uint32_t>(m_params.fps);
    param->fpsDenom = 1;
    param->keyframeMax = KeyFrameInterval();
    param->bOpenGOP = 0;
    param->bframes = 0;
    param->bFrameAdaptive = 0;
    param->bRepeatHeaders = 1;
    param->bAnnexB = 0;
    param->bEmitInfoSEI = 0;
    param->bEnableSAO = 0;
    const int kbits = m_params.bitrate / 1000;
    param->rc.vbvMaxBitrate = kbits;
    if (m_params.rateControl == RateControl::kAverageBitrate) {
        param->rc.rateControlMode = X265_RC_ABR;
        param->rc.bitrate = kbits;
        // Target, cap and buffer are all the same number, so the buffer holds one second and the
        // rate stays close to constant.
        param->rc.vbvBufferSize = kbits;
        param->rc.bStrictCbr = 1;
    } else {
        param->rc.rateControlMode = X265_RC_CRF;
        // Half a second at the cap: 300 kbit for 600000 bit/s.
        param->rc.vbvBufferSize = kbits / 2;
    }
    // The main profile holds 4:2:0 only, so 4:2:2 needs the wider one, although its name speaks of
    // 10 bits.
    if (x265_param_apply_profile(param.get(), is422 ? "main422-10" : "main") != 0) return false;

    x265_encoder* encoder = x265_encoder_open(param.get());
    if (!encoder) {
        Log("[ERROR] venc -- cannot open encoder.[%p]\n", static_cast<void*>(this));
        return false;
    }
    // The old encoder is closed before the next line frees the parameters it was opened with.
    m_encoder.reset(encoder);
    m_libraryParams = std::move(param);
    m_pictures = 0;
    Log("[INFO] venc -- reset done[%p]\n", static_cast<void*>(this));
    return true;
}

bool CX265Enc::EncodePicture(const YuvPicture& picture, bool /*forceKeyFrame*/, EncodedFrame* out) {
    if (m_failed) {
        Log("[ERROR] sw venc -- encode error [%p]\n", static_cast<void*>(this));
        return false;
    }
    x265_picture in;
    x265_picture_init(m_libraryParams.get(), &in);
    in.pts = m_pictures++;
    // Must name the layout that the planes really have; OpenLibrary() chose it from the format of
    // the pictures.
    in.colorSpace = m_libraryParams->internalCsp;
    std::ranges::copy(picture.planes, in.planes);
    std::ranges::copy(picture.strides, in.stride);

    x265_nal* nals = nullptr;
    uint32_t count = 0;
    if (x265_encoder_encode(m_encoder.get(), &nals, &count, &in, nullptr) < 0) {
        m_failed = true;
        return false;
    }
    m_payload.clear();
    for (const x265_nal& nal : std::span(nals, count)) {
        // The range covers the random access pictures, types 16 to 21, with IDR at 19 and 20.
        // Parameter sets have higher numbers and don't count as key by themselves.
        if (nal.type >= NAL_UNIT_CODED_SLICE_BLA_W_LP && nal.type <= NAL_UNIT_CODED_SLICE_CRA)
            out->isKey = true;
        m_payload.insert(m_payload.end(), nal.payload, nal.payload + nal.sizeBytes);
    }
    out->payload = m_payload;
    return true;
}

}  // namespace AVE
