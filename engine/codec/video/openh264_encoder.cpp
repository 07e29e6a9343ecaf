/*
 * Encodes I420 pictures to H.264 with OpenH264. OpenLibrary stores the encoder only once it is
 * fully set up; ApplyParams and EncodePicture use it without a check, so they need an opening that
 * succeeded. The units of each picture are gathered in m_payload, each behind its length.
 */
#include "engine/codec/video/openh264_encoder.h"

#include <wels/codec_api.h>

#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"
#include "engine/video/nal_units.h"

namespace AVE {

// Also closes an encoder that OpenLibrary gives up on, whose initialization may have failed.
void COpenH264Enc::Closer::operator()(ISVCEncoder* encoder) const {
    encoder->Uninitialize();
    WelsDestroySVCEncoder(encoder);
}

bool COpenH264Enc::OpenLibrary() {
    ISVCEncoder* created = nullptr;
    if (WelsCreateSVCEncoder(&created) != 0 || !created) {
        Log("[Error] OpenH264 encoder create failed\n");
        return false;
    }
    // Owned from here on, so that a failure below destroys it and leaves m_encoder as it was.
    std::unique_ptr<ISVCEncoder, Closer> encoder(created);
    SEncParamExt param{};
    // Fills in the whole structure, so it has to come before the settings below.
    encoder->GetDefaultParams(&param);
    param.iUsageType = CAMERA_VIDEO_REAL_TIME;
    param.iPicWidth = m_width;
    param.iPicHeight = m_height;
    param.fMaxFrameRate = static_cast<float>(m_params.fps);
    param.uiIntraPeriod = static_cast<unsigned>(KeyFrameInterval());
    param.eSpsPpsIdStrategy = CONSTANT_ID;
    // With skipping on, the encoder could drop pictures to hold the bitrate.
    param.bEnableFrameSkip = false;
    param.iMultipleThreadIdc = 1;
    param.iTargetBitrate = m_params.bitrate;
    param.iMaxBitrate = m_params.bitrate;
    param.bEnableSceneChangeDetect = false;
    // Any other rate control keeps the library's default mode.
    if (m_params.rateControl == RateControl::kAverageBitrate) {
        param.iRCMode = RC_BITRATE_MODE;
    } else if (m_params.rateControl == RateControl::kConstantQuality) {
        param.iRCMode = RC_QUALITY_MODE;
        param.iComplexityMode = MEDIUM_COMPLEXITY;
        // The quality is used as a quantizer, where less is finer: 24 gives the encoder the range
        // from 24 to 42.
        param.iMinQp = m_params.quality;
        param.iMaxQp = 42;
        param.bEnableDenoise = false;
        param.bEnableBackgroundDetection = true;
        param.bEnableAdaptiveQuant = true;
    }
    // The layer has its own size, frame rate and bitrate, which repeat those of the whole stream.
    SSpatialLayerConfig& layer = param.sSpatialLayers[0];
    layer.iVideoWidth = m_width;
    layer.iVideoHeight = m_height;
    layer.fFrameRate = param.fMaxFrameRate;
    layer.iSpatialBitrate = m_params.bitrate;
    layer.iMaxSpatialBitrate = m_params.bitrate;
    layer.uiProfileIdc = PRO_BASELINE;
    layer.uiLevelIdc = LEVEL_5_1;

    Log("[Info] openH264 -- encode thread number: %d\n", param.iMultipleThreadIdc);
    int format = videoFormatI420;
    // The input format can be set only on an initialized encoder, hence the order.
    if (encoder->InitializeExt(&param) != cmResultSuccess ||
        encoder->SetOption(ENCODER_OPTION_DATAFORMAT, &format) != cmResultSuccess)
        return false;
    m_encoder = std::move(encoder);
    return true;
}

bool COpenH264Enc::ApplyParams() {
    // The maximum first when it rises, last when it falls: the target must stay below it.
    SBitrateInfo bitrate{.iLayer = SPATIAL_LAYER_ALL, .iBitrate = m_params.bitrate};
    // Starts at 0, so if the maximum can't be read, a positive bitrate counts as a rise.
    SBitrateInfo current{.iLayer = SPATIAL_LAYER_ALL};
    m_encoder->GetOption(ENCODER_OPTION_MAX_BITRATE, &current);
    ENCODER_OPTION first = ENCODER_OPTION_BITRATE;
    ENCODER_OPTION second = ENCODER_OPTION_MAX_BITRATE;
    // From 500000 to 800000 the maximum moves first; from 800000 to 500000 the target does.
    if (m_params.bitrate > current.iBitrate) std::swap(first, second);
    float fps = static_cast<float>(m_params.fps);
    int interval = KeyFrameInterval();
    // Stops at the first option refused; those set before it stay in effect.
    return m_encoder->SetOption(first, &bitrate) == cmResultSuccess &&
           m_encoder->SetOption(second, &bitrate) == cmResultSuccess &&
           m_encoder->SetOption(ENCODER_OPTION_FRAME_RATE, &fps) == cmResultSuccess &&
           m_encoder->SetOption(ENCODER_OPTION_IDR_INTERVAL, &interval) == cmResultSuccess;
}

bool COpenH264Enc::EncodePicture(const YuvPicture& picture, bool forceKeyFrame, EncodedFrame* out) {
    // Acts on the next picture encoded, so it must come before EncodeFrame.
    if (forceKeyFrame) m_encoder->ForceIntraFrame(true);
    SSourcePicture in{};
    in.iColorFormat = videoFormatI420;
    in.iPicWidth = m_width;
    in.iPicHeight = m_height;
    // OpenH264 counts time in milliseconds.
    in.uiTimeStamp = picture.time / kMs;
    for (int i = 0; i < 3; ++i) {
        in.pData[i] = picture.planes[i];
        in.iStride[i] = picture.strides[i];
    }
    SFrameBSInfo encoded{};
    if (m_encoder->EncodeFrame(&in, &encoded) != cmResultSuccess) {
        Log("[Info] video encoder -- openH264 encode error\n");
        return false;
    }
    // An intra picture that isn't IDR doesn't count as key, since later pictures may still refer
    // to ones before it.
    out->isKey = encoded.eFrameType == videoFrameTypeIDR;
    m_payload.clear();
    for (const SLayerBSInfo& layer :
         std::span(encoded.sLayerInfo, static_cast<size_t>(encoded.iLayerNum))) {
        // The units of a layer lie back to back, and each length includes the start code.
        const uint8_t* unit = layer.pBsBuf;
        for (int size : std::span(layer.pNalLengthInByte, static_cast<size_t>(layer.iNalCount))) {
            // A length takes the place of the unit's start code of 4 bytes.
            const size_t begin = m_payload.size();
            m_payload.insert(m_payload.end(), unit, unit + size);
            // A unit of 104 bytes stays 104 bytes long and begins with the length 100.
            WriteU32(&m_payload[begin], static_cast<uint32_t>(size - 4));
            unit += size;
        }
    }
    // When the encoder gives no layers, the payload is empty and the result still true.
    out->payload = m_payload;
    return true;
}

}  // namespace AVE
