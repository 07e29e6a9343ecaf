#include "engine/codec/video/libav_video_decoder.h"

extern "C" {
#include <libavutil/opt.h>
}

#include <algorithm>

#include "engine/codec/video/picture_limit.h"
#include "engine/framework/log.h"
#include "engine/video/h264_parser.h"
#include "engine/video/nal_units.h"
#include "engine/video/picture.h"

namespace AVE {
namespace {

// Streams that don't say are BT.601, as most players of files have it.
ColorMatrix MatrixOf(const AVFrame& frame) {
    switch (frame.colorspace) {
        case AVCOL_SPC_BT709:
            return ColorMatrix::kBt709;
        case AVCOL_SPC_BT2020_NCL:
        case AVCOL_SPC_BT2020_CL:
            return ColorMatrix::kBt2020;
        default:
            return ColorMatrix::kBt601;
    }
}

// The library's "J" formats are the plain ones in full range. libswscale takes them too, but writes
// a warning to stderr each time.
int WithoutRange(int format) {
    switch (format) {
        case AV_PIX_FMT_YUVJ420P:
            return AV_PIX_FMT_YUV420P;
        case AV_PIX_FMT_YUVJ422P:
            return AV_PIX_FMT_YUV422P;
        case AV_PIX_FMT_YUVJ444P:
            return AV_PIX_FMT_YUV444P;
        default:
            return format;
    }
}

// Where the second picture of an H.264 frame begins, if it is a key picture: at its start code.
// Frames hold one, but not those of every sender. libavcodec takes two as well, and writes a
// warning to stderr each time.
size_t FirstPictureSize(std::span<const uint8_t> frame) {
    constexpr int kIdrSlice = 5;
    CStartCodeUnits units(frame);
    std::span<const uint8_t> unit;
    for (bool hasSlice = false; units.Next(&unit);) {
        if (unit.size() < 2) continue;
        const int type = H264NaluType(unit);
        // The number of its first block: 0 is a single bit, and with so many zeros it is none.
        const bool isFirst = unit[1] & 0x80 || (unit.size() > 2 && unit[1] == 0 && unit[2] == 0);
        if (hasSlice && type == kIdrSlice && isFirst) return size_t(unit.data() - frame.data()) - 3;
        hasSlice |= type == 1 || type == kIdrSlice;
    }
    return frame.size();
}

}  // namespace

CVideoDecImpl::CVideoDecImpl()
    : m_packet(av_packet_alloc()),
      m_pictures(CGenericRefObjAllocator<AVFrameBlock>::Create()),
      m_converted(CDataBlockPool::Create()) {}

bool CVideoDecImpl::Init(int32_t codec) {
    const AVCodec* decoder =
        avcodec_find_decoder(codec == kCodecH265 ? AV_CODEC_ID_HEVC : AV_CODEC_ID_H264);
    m_context.reset(decoder ? avcodec_alloc_context3(decoder) : nullptr);
    if (m_context && m_packet) {
        m_context->thread_count = 1;
        m_context->max_pixels = kMaxDecodedPixels;
        m_context->opaque = this;
        m_context->get_buffer2 = &CVideoDecImpl::AllocPictureBuffers;
        // Failures are logged here; libavcodec would write each of them to stderr as well.
        m_context->log_level_offset = AV_LOG_TRACE;
        if (avcodec_open2(m_context.get(), decoder, nullptr) == 0) return true;
    }
    m_context.reset();
    LogError("[ERROR] vdec -- cannot open the decoder of codec %d\n", codec);
    return false;
}

int CVideoDecImpl::AllocPictureBuffers(AVCodecContext* context, AVFrame* frame, int flags) {
    const auto& inUse = static_cast<CVideoDecImpl*>(context->opaque)->m_pictureBytes;
    if (*inUse >= kMaxPictureBytes) return AVERROR(ENOMEM);
    const int result = avcodec_default_get_buffer2(context, frame, flags);
    if (result < 0) return result;

    // An empty buffer beside the planes, which goes with the last reference to the picture.
    AVBufferRef** const slot = std::ranges::find(frame->buf, nullptr);
    if (slot == std::end(frame->buf)) return AVERROR_BUG;
    int64_t bytes = 0;
    for (const AVBufferRef* plane : std::span(frame->buf, slot)) bytes += int64_t(plane->size);
    struct Share {
        std::shared_ptr<std::atomic<int64_t>> inUse;
        int64_t bytes;
    };
    auto share = std::make_unique<Share>(inUse, bytes);
    const auto release = [](void* opaque, uint8_t*) {
        const std::unique_ptr<Share> ended(static_cast<Share*>(opaque));
        *ended->inUse -= ended->bytes;
    };
    static uint8_t nothing;
    *slot = av_buffer_create(&nothing, 1, release, share.get(), 0);
    if (!*slot) return AVERROR(ENOMEM);
    *share.release()->inUse += bytes;
    return 0;
}

void CVideoDecImpl::Decode(const MediaFrame& frame, const DecodedFrameCallback& onPicture) {
    // An empty packet would end the stream for libavcodec.
    if (!m_context || frame.planes[0].length < 1) return;
    std::span rest(frame.planes[0].data, size_t(frame.planes[0].length));
    const bool isH264 = m_context->codec_id == AV_CODEC_ID_H264;
    constexpr int kMaxPictures = 4;  // in one frame; more are left out
    for (int i = 0; i < kMaxPictures && !rest.empty(); ++i) {
        const size_t size = isH264 ? FirstPictureSize(rest) : rest.size();
        DecodePicture(rest.first(size), frame.flags & kFrameConfig, onPicture);
        rest = rest.subspan(size);
    }
}

void CVideoDecImpl::DecodePicture(std::span<uint8_t> data, bool isConfig,
                                  const DecodedFrameCallback& onPicture) {
    // libavcodec copies the data, as it needs zeros behind it.
    m_packet->data = data.data();
    m_packet->size = int(data.size());
    int result = avcodec_send_packet(m_context.get(), m_packet.get());
    const int sent = result;
    for (;;) {
        // A block of its own for each picture: receivers may still hold the former.
        const Ref<AVFrameBlock> block = m_pictures->Alloc();
        if (!block || !block->Frame()) return;
        result = avcodec_receive_frame(m_context.get(), block->Frame());
        if (result < 0) break;
        Deliver(block, onPicture);
    }
    if (isConfig) return;  // it keeps the parameter sets, and misses a picture
    const bool failed = sent < 0 || result != AVERROR(EAGAIN);
    if (failed && !m_failed) {
        char text[AV_ERROR_MAX_STRING_SIZE] = {};
        av_strerror(sent < 0 ? sent : result, text, sizeof text);
        LogError("[ERROR] vdec -- decode failed: %s, len: %d\n", text, m_packet->size);
    }
    m_failed = failed;
}

void CVideoDecImpl::Deliver(const Ref<AVFrameBlock>& block, const DecodedFrameCallback& onPicture) {
    const AVFrame& frame = *block->Frame();
    if (frame.format != AV_PIX_FMT_YUV420P || frame.color_range == AVCOL_RANGE_JPEG) {
        if (!Convert(frame)) return;
        m_converted.format.matrix = MatrixOf(frame);
        onPicture(m_converted);
        m_converted.Reset();
        return;
    }
    MediaFrame picture;
    const PictureLayout layout = LayOutPicture(kPictureI420, frame.width, frame.height);
    for (int i = 0; i < layout.planes; ++i) {
        picture.planes[i] = {.data = frame.data[i], .length = frame.linesize[i] * layout.rows[i]};
        picture.blocks[i] = block;
    }
    const int32_t strides[4] = {frame.linesize[0], frame.linesize[1], frame.linesize[2]};
    picture.format.SetVideo(kPictureI420, frame.width, frame.height, strides, layout.planes);
    picture.format.matrix = MatrixOf(frame);
    picture.flags = kFrameFormat;
    picture.pooled = true;
    onPicture(picture);
}

bool CVideoDecImpl::Convert(const AVFrame& frame) {
    const int format = WithoutRange(frame.format);
    const bool fullRange = frame.color_range == AVCOL_RANGE_JPEG;
    const int wanted[3] = {format * 2 + fullRange, frame.width, frame.height};
    if (!m_converter || !std::ranges::equal(wanted, m_converterFormat)) {
        m_converter.reset(sws_alloc_context());
        if (!m_converter) return false;
        const std::pair<const char*, int> options[] = {
            {"srcw", frame.width},    {"srch", frame.height}, {"dstw", frame.width},
            {"dsth", frame.height},   {"src_format", format}, {"dst_format", AV_PIX_FMT_YUV420P},
            {"src_range", fullRange}, {"dst_range", 0},       {"sws_flags", SWS_BILINEAR},
        };
        for (const auto& [name, value] : options) av_opt_set_int(m_converter.get(), name, value, 0);
        if (sws_init_context(m_converter.get(), nullptr, nullptr) < 0) {
            LogError("[ERROR] vdec -- cannot convert pictures of format %d\n", frame.format);
            m_converter.reset();
            return false;
        }
        std::ranges::copy(wanted, m_converterFormat);
    }
    if (AllocPicture(m_converted, kPictureI420, frame.width, frame.height) != 0) return false;
    uint8_t* const planes[] = {m_converted.planes[0].data, m_converted.planes[1].data,
                               m_converted.planes[2].data, nullptr};
    return sws_scale(m_converter.get(), frame.data, frame.linesize, 0, frame.height, planes,
                     m_converted.format.strides) == frame.height;
}

}  // namespace AVE
