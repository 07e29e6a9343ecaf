#pragma once

#include <vector>

#include "engine/codec/video/video_encoder.h"

struct x264_t;

namespace AVE {

// H.264 through x264. New parameters open the library anew, so that the next picture is a key
// frame.
class CXAvcEnc : public VideoEncoder {
private:
    struct Closer {
        void operator()(x264_t* encoder) const;
    };

    bool OpenLibrary() override;
    bool EncodePicture(const YuvPicture& picture, bool forceKeyFrame, EncodedFrame* out) override;

    std::unique_ptr<x264_t, Closer> m_encoder;
    int64_t m_pictures = 0;
    std::vector<uint8_t> m_payload;
};

}  // namespace AVE
