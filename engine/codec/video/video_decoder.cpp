/*
 * Picks the decoder for a codec number: one class serves H.264, layered H.264 and H.265, the other
 * VP8.
 */
#include "engine/codec/video/video_decoder.h"

#include "engine/codec/video/libav_video_decoder.h"
#include "engine/codec/video/vp8_decoder.h"

namespace AVE {

std::unique_ptr<VideoDecoder> VideoDecoder::Create(int32_t codec) {
    switch (codec) {
        case kCodecH264:
        case kCodecH264Layered:
        case kCodecH265: {
            auto decoder = std::make_unique<CVideoDecImpl>();
            // A decoder whose Init fails is destroyed here, so the caller never holds one that
            // isn't ready.
            return decoder->Init(codec) ? std::move(decoder) : nullptr;
        }
        case kCodecVp8: {
            auto decoder = std::make_unique<CVDecVP8Sync>();
            return decoder->Init() ? std::move(decoder) : nullptr;
        }
        default:
            return nullptr;
    }
}

}  // namespace AVE
