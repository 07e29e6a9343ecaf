#pragma once

#include <cstdint>
#include <memory>

#include "engine/framework/media_frame.h"
#include "engine/framework/member_delegate.h"

namespace AVE {

// Receives each decoded picture, I420. Its planes lie in blocks that a copy shares, and are not
// written again while one does. The frame itself is valid during the call only.
using DecodedFrameCallback = MemberDelegate<void(MediaFrame& picture)>;

// Decodes one stream of one codec, on one thread at a time. Decoders log their failures and go on
// with the next frame.
class VideoDecoder {
public:
    // For kCodecH264, kCodecH264Layered, kCodecH265 (all with start codes) and kCodecVp8.
    // Null for other codecs, and, after logging, when the library refuses.
    static std::unique_ptr<VideoDecoder> Create(int32_t codec);
    virtual ~VideoDecoder() = default;

    // One whole access unit in plane 0. Calls back before it returns, once for each picture that
    // is ready: none, or several, when the codec reorders them.
    virtual void Decode(const MediaFrame& frame, const DecodedFrameCallback& onPicture) = 0;
};

}  // namespace AVE
