#pragma once

#include <vpx/vpx_encoder.h>

#include "engine/codec/video/video_encoder.h"

namespace AVE {

// VP8 through libvpx. A new bitrate reaches the running encoder; the rest waits until it is opened
// again. There is no constant quality.
class CVP8EncSync : public VideoEncoder {
public:
    CVP8EncSync();
    ~CVP8EncSync() override;

private:
    bool OpenLibrary() override;
    bool ApplyParams() override;
    bool EncodePicture(const YuvPicture& picture, bool forceKeyFrame, EncodedFrame* out) override;

    vpx_codec_ctx_t m_context{};
    vpx_codec_enc_cfg_t m_config{};
    bool m_open = false;
    int64_t m_time = 0;  // in units of 1/90000 s
};

}  // namespace AVE
