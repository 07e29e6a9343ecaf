#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswscale/swscale.h>
}

#include <atomic>
#include <memory>
#include <span>

#include "engine/codec/video/video_decoder.h"

namespace AVE {

// H.264 and H.265 through libavcodec. Pictures leave without a copy: their planes lie in
// libavcodec's own frames, which pool blocks keep alive. Only pictures that aren't 8-bit 4:2:0 in
// limited range are converted.
class CVideoDecImpl : public VideoDecoder {
public:
    CVideoDecImpl();

    // False, after logging: no decoder.
    bool Init(int32_t codec);
    void Decode(const MediaFrame& frame, const DecodedFrameCallback& onPicture) override;

private:
    // Holds one decoded frame of libavcodec.
    class AVFrameBlock : public IRefDataBlock {
    public:
        ~AVFrameBlock() override { av_frame_free(&m_frame); }
        int Reserve(int32_t) override { return -1; }
        uint8_t* Data() const override { return m_frame ? m_frame->data[0] : nullptr; }
        int32_t Capacity() const override { return 0; }
        void OnRecycle() { av_frame_unref(m_frame); }
        AVFrame* Frame() const { return m_frame; }

    private:
        AVFrame* m_frame = av_frame_alloc();
    };
    struct Deleter {
        void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
        void operator()(AVPacket* packet) const { av_packet_free(&packet); }
        void operator()(SwsContext* converter) const { sws_freeContext(converter); }
    };

    // Gives libavcodec the memory of a picture, up to kMaxPictureBytes in all.
    static int AllocPictureBuffers(AVCodecContext* context, AVFrame* frame, int flags);
    void DecodePicture(std::span<uint8_t> data, bool isConfig,
                       const DecodedFrameCallback& onPicture);
    void Deliver(const Ref<AVFrameBlock>& block, const DecodedFrameCallback& onPicture);
    // Into m_converted. False: no memory, or no conversion.
    bool Convert(const AVFrame& frame);

    // In use, also by receivers after the decoder's end.
    const std::shared_ptr<std::atomic<int64_t>> m_pictureBytes =
        std::make_shared<std::atomic<int64_t>>(0);
    std::unique_ptr<AVCodecContext, Deleter> m_context;
    std::unique_ptr<AVPacket, Deleter> m_packet;
    Ref<CGenericRefObjAllocator<AVFrameBlock>> m_pictures;
    bool m_failed = false;  // the last frame; one line is logged for a row of failures

    std::unique_ptr<SwsContext, Deleter> m_converter;
    int m_converterFormat[3] = {};  // pixel format, width, height
    MediaFrame m_converted;
};

}  // namespace AVE
