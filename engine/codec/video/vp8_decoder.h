#pragma once

#include <vpx/vpx_decoder.h>

#include "engine/codec/video/video_decoder.h"

namespace AVE {

// VP8 through libvpx. Begins with the first key frame. Pictures have even sizes: an odd last
// column or row is cut off.
class CVDecVP8Sync : public VideoDecoder {
public:
    CVDecVP8Sync();
    ~CVDecVP8Sync() override;

    // False, after logging: no decoder.
    bool Init();
    void Decode(const MediaFrame& frame, const DecodedFrameCallback& onPicture) override;

private:
    // Null, after logging: nothing to show.
    const vpx_image_t* DecodeImage(const MediaFrame& frame);

    vpx_codec_ctx_t m_context{};
    bool m_open = false;
    bool m_waitForKeyFrame = true;
    bool m_failed = false;  // the last frame; one line is logged for a row of failures
    MediaFrame m_picture;
};

}  // namespace AVE
