#pragma once

#include <vector>

#include "engine/codec/video/video_encoder.h"

class ISVCEncoder;

namespace AVE {

// H.264 through OpenH264. New bitrate, frame rate and key-frame interval reach the running
// encoder; rate control and quality wait until it is opened again.
class COpenH264Enc : public VideoEncoder {
private:
    struct Closer {
        void operator()(ISVCEncoder* encoder) const;
    };

    bool OpenLibrary() override;
    bool ApplyParams() override;
    bool EncodePicture(const YuvPicture& picture, bool forceKeyFrame, EncodedFrame* out) override;

    std::unique_ptr<ISVCEncoder, Closer> m_encoder;
    std::vector<uint8_t> m_payload;
};

}  // namespace AVE
