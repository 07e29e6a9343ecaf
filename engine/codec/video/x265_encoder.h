#pragma once

#include <vector>

#include "engine/codec/video/video_encoder.h"

struct x265_encoder;
struct x265_param;

namespace AVE {

// H.265 through x265. New parameters open the library anew, so that the next picture is a key
// frame. A key frame can't be forced.
class CX265Enc : public VideoEncoder {
public:
    CX265Enc();
    ~CX265Enc() override;

private:
    struct Closer {
        void operator()(x265_encoder* encoder) const;
    };
    struct ParamFreer {
        void operator()(x265_param* param) const;
    };

    bool Takes(int32_t codec) const override {
        return codec == kPictureI420 || codec == kPictureI422;
    }
    bool OpenLibrary() override;
    bool EncodePicture(const YuvPicture& picture, bool forceKeyFrame, EncodedFrame* out) override;

    std::unique_ptr<x265_param, ParamFreer> m_libraryParams;
    std::unique_ptr<x265_encoder, Closer> m_encoder;  // after its parameters
    int64_t m_pictures = 0;
    bool m_failed = false;  // once, and for good
    std::vector<uint8_t> m_payload;
};

}  // namespace AVE
