/*
 * Moves video frames from the feeding thread to "vdec" and hands out what comes of them. A frame
 * is checked against the limits, copied and posted; its task then picks the decoder, sends side
 * information out, decodes, and delivers each picture. Tasks reach the module only through the
 * shared Run, whose owner is cleared at the end, so late ones find nobody. Run's mutex is held
 * while the module works but not while a picture decodes. The statistics have a mutex of their
 * own, taken inside the other and released before anyone is called.
 */
#include "engine/codec/video/video_dec_proxy.h"

#include <algorithm>

#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"
#include "engine/framework/retired_threads.h"
#include "engine/framework/tick_ms.h"
#include "engine/video/h264_parser.h"
#include "engine/video/media_side_info.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {

constexpr int kStartCode = 4;
// Small things that must not get lost wait beyond the limit for frames, up to this.
constexpr int kMaxQueuedSmall = 2 * CVideoDecProxy::kMaxQueued;
constexpr int kMaxQueuedCommands = 1000;

// SEI, or H.264 units whose types the standard leaves free.
bool IsSideInfo(std::span<const uint8_t> nalu, bool h265) {
    if (h265) return H265NaluType(nalu) == kH265NaluPrefixSei;
    return H264NaluType(nalu) == kH264NaluSei || H264NaluType(nalu) >= kH264NaluCustom;
}

// Strides count as well, so a picture of the same size with other strides makes the format go out
// again.
bool SameGeometry(const MediaFormat& a, const MediaFormat& b) {
    return a.width == b.width && a.height == b.height && std::ranges::equal(a.strides, b.strides);
}

}  // namespace

ModulePin CVideoDecProxy::GetInputPin(int /*index*/) {
    return {.data = Bind(this, &CVideoDecProxy::OnFrame),
            .command = Bind(this, &CVideoDecProxy::OnCommand)};
}

int CVideoDecProxy::SetOutputPin(int /*index*/, const ModulePin& pin) {
    m_output = pin;
    return 0;
}

CVideoDecProxy::~CVideoDecProxy() {
    Uninit();
    RetireThread(std::move(m_thread));
}

int CVideoDecProxy::Init() {
    if (m_run->owner) return 0;
    // Tasks left from an earlier run keep the old Run with its null owner. Reusing it would bring
    // them back to life and mix their counts with the new ones.
    m_run = std::make_shared<Run>();
    m_run->owner = this;
    return m_thread->Start("vdec") ? 0 : -1;
}

int CVideoDecProxy::Start() {
    std::lock_guard lock(m_statsMutex);
    // Forgetting the format makes the next picture announce its size again, even if that is
    // unchanged.
    m_pictureFormat = {};
    return 0;
}

int CVideoDecProxy::Uninit() {
    // Cleared before the lock, so that tasks still waiting for it find no owner. Taking the lock
    // then waits for a delivery under way, which is why a hook or receiver on "vdec" must not call
    // this: it runs with the mutex held.
    m_run->owner = nullptr;
    std::lock_guard lock(m_run->mutex);
    m_decoder.reset();
    m_codec = 0;
    return 0;
}

int CVideoDecProxy::OnFrame(MediaFrame& frame) {
    if (frame.planes[0].length <= kStartCode + 1) return 0;
    return frame.flags & kFrameFormat ? Queue(frame) : 0;
}

int CVideoDecProxy::Queue(MediaFrame& frame) {
    const int32_t bytes = frame.planes[0].length;
    if (bytes > kMaxFrameBytes) {
        if (!std::exchange(m_toldSize, true))
            LogError("[ERROR] vdec -- frame too large, len: %d, channel index:%d\n", bytes,
                     m_channel);
        m_waitForKeyFrame = true;
        return 0;  // offered again it would be as large
    }
    // A frame that fills the limit exactly still fits. As no frame is over 4 MiB, an empty queue
    // has room for any.
    const bool isFull = m_run->queuedBytes + bytes > kMaxQueuedBytes;
    const bool isSmall = frame.flags & (kFrameConfig | kFrameSideInfo);
    if (!isSmall) {
        const FrameId id{frame.dts, frame.sequence};
        // The same id again is a second offer of the refused frame, and nothing is lost. Another
        // id means that the refused one won't come, so what refers to it can't be decoded.
        if (m_refused && *m_refused != id) m_waitForKeyFrame = true;  // it was given up
        m_refused.reset();
        // Dropped with 0, not -1, so that the feeder doesn't offer it again.
        if (m_waitForKeyFrame && !(frame.flags & kFrameKey)) return 0;
        if (isFull || m_run->queued >= kMaxQueued) {
            m_refused = id;
            return -1;
        }
        // Only a frame that finds room ends the wait. A key frame refused above leaves it in force
        // for the frames behind it.
        m_waitForKeyFrame = false;
    } else if (isFull || m_run->queued >= kMaxQueuedSmall) {
        return -1;
    }

    Ref<CRefDataBuffer> copy = m_pool.Alloc();
    if (!copy || copy->CopyFrom(&frame) != 0) return -1;
    // Added before posting, because the task may run and subtract before Post returns.
    m_run->queuedBytes += bytes;
    const bool posted = Post([copy, bytes](Run& run) {
        Decode(run, *copy);
        run.queuedBytes -= bytes;
    });
    if (!posted) m_run->queuedBytes -= bytes;
    return 0;
}

bool CVideoDecProxy::Post(std::function<void(Run&)> task) {
    ++m_run->queued;
    const bool posted = m_thread->Post([run = m_run, task = std::move(task)] {
        // The count drops only after the task, so the frame being decoded still takes one of the
        // places.
        task(*run);
        --run->queued;
        return 0;
    });
    if (!posted) --m_run->queued;
    return posted;
}

int CVideoDecProxy::OnCommand(const ModuleCommand& command) {
    if (command.code == ModuleCommand::kBeginOfStream ||
        command.code == ModuleCommand::kEndOfStream) {
        // A new or ended stream owes nothing to the frames lost before it, so its first frame
        // needn't be a key frame to get in.
        m_refused.reset();
        m_waitForKeyFrame = false;
    }
    if (m_run->queued >= kMaxQueuedCommands) {
        Log("[WARNING] vdec -- command %d dropped, channel index:%d\n", command.code, m_channel);
        return -1;
    }
    const bool posted = Post([command](Run& run) {
        std::lock_guard lock(run.mutex);
        if (auto* owner = run.owner.load()) owner->HandleCommand(command);
    });
    return posted ? 0 : -1;
}

void CVideoDecProxy::HandleCommand(const ModuleCommand& command) {
    const bool ends = command.code == ModuleCommand::kEndOfStream;
    if (ends) {
        m_decoder.reset();
        // With no codec noted, the next frame differs from it and gets a new decoder.
        m_codec = 0;
    }
    if (ends || command.code == ModuleCommand::kBeginOfStream) {
        std::lock_guard lock(m_statsMutex);
        m_stats = {};
        m_countedPictures = 0;
        m_countedAt = GetTickMs();
        // After a mere begin the format stays known, so pictures of the same geometry don't
        // announce it again.
        if (ends) m_pictureFormat = {};
    }
    m_output.Send(command);
}

void CVideoDecProxy::Decode(Run& run, const MediaFrame& frame) {
    std::unique_lock lock(run.mutex);
    auto* const owner = run.owner.load();
    const auto decoder = owner ? owner->TakeFrame(frame) : nullptr;
    // Decoding goes on without the lock, so Uninit needn't wait for it. The local pointer keeps
    // the decoder alive even if Uninit resets the member meanwhile.
    lock.unlock();
    if (!decoder) return;
    decoder->Decode(frame, [&run](MediaFrame& picture) {
        std::lock_guard delivery(run.mutex);
        // The owner is read anew for each picture, since Uninit may have come since the frame was
        // taken.
        if (auto* owner = run.owner.load()) owner->OnDecodedFrame(picture);
    });
}

std::shared_ptr<VideoDecoder> CVideoDecProxy::TakeFrame(const MediaFrame& frame) {
    const bool isDecoded = !(frame.flags & kFrameSideInfo);
    if (frame.format.codec != m_codec ||
        (isDecoded && m_parameterSets.NeedsNewDecoder(frame.Payload()))) {
        if (m_decoder)
            LogWithLevel(3, "[DEBUG] vdec -- reset[%d->%d]\n", m_codec, frame.format.codec);
        m_codec = frame.format.codec;
        // When this gives null, the codec stays noted: later frames of it are dropped, side
        // information included, and creation is tried again only if the parameter sets ask for a
        // new decoder.
        m_decoder = VideoDecoder::Create(m_codec);
        m_parameterSets = {};
        m_toldRefusal = false;
    }
    return m_decoder && TakeSideInfo(frame) ? m_decoder : nullptr;
}

// Hands side information on. True when there is something to decode.
bool CVideoDecProxy::TakeSideInfo(const MediaFrame& frame) {
    if (m_codec != kCodecVp8) return TakeNalUnits(frame, m_codec == kCodecH265);
    if (!(frame.flags & kFrameSideInfo)) return true;
    // VP8 has no units of its own for it: it comes apart, in the form that H.264 has.
    const auto nalu = frame.Payload().subspan(kStartCode);
    if (IsSideInfo(nalu, false)) SendSideInfo(frame, nalu);
    return false;
}

bool CVideoDecProxy::TakeNalUnits(const MediaFrame& frame, bool h265) {
    CStartCodeUnits units(frame.Payload());
    std::span<const uint8_t> nalu;
    bool hasPicture = false, isRefused = false;
    while (units.Next(&nalu)) {
        if (nalu.empty()) continue;
        if (nalu[0] & 0x80) return false;  // no NAL unit: the frame is damaged
        // Stands before the size check and runs for every unit up to here, even after a refusal,
        // so that the guard misses none. The loop goes on too, and side information of a refused
        // frame still goes out.
        isRefused |= m_parameterSets.IsRefused(nalu, h265);
        if (nalu.size() <= 2) continue;
        if (IsSideInfo(nalu, h265))
            SendSideInfo(frame, nalu);
        else
            hasPicture = true;
    }
    if (units.HasTooMany()) return false;
    if (isRefused && !std::exchange(m_toldRefusal, true))
        LogError("[ERROR] vdec -- pictures too large or parameters wrong, channel index:%d\n",
                 m_channel);
    return hasPicture && !isRefused && !(frame.flags & kFrameSideInfo);
}

void CVideoDecProxy::SendSideInfo(const MediaFrame& frame, std::span<const uint8_t> nalu) {
    if (!m_onSideInfo) return;
    MediaFrame unit;
    uint8_t* out = unit.AllocOwnBuffer(kStartCode + int32_t(nalu.size()));
    // The number 1 in four bytes, 00 00 00 01, is the start code itself.
    WriteU32(out, 1);
    std::ranges::copy(nalu, out + kStartCode);
    unit.format.codec = frame.format.codec;
    m_onSideInfo(m_channel, unit);
}

void CVideoDecProxy::OnDecodedFrame(MediaFrame& picture) {
    const MediaFormat format = picture.format;
    // Side information that travels alone comes with a tiny picture.
    if (format.width <= 16 && format.height <= 16 &&
        GetEngineConfig().Get(config::kDropTinyPictures))
        return;
    bool isNewSize;
    {
        std::lock_guard lock(m_statsMutex);
        // The first picture differs from the empty format, so receivers get a format before any
        // picture.
        isNewSize = !SameGeometry(format, m_pictureFormat);
        m_pictureFormat = format;
        m_stats.width = format.width;
        m_stats.height = format.height;
        // The first measurement begins with the first picture.
        if (m_stats.frameRate <= 0 && m_stats.pictures == m_countedPictures)
            m_countedAt = GetTickMs();
        ++m_stats.pictures;
    }
    // The statistics mutex is free again here, so a hook may ask for the size or the statistics.
    if (isNewSize) {
        m_output.Send(format);
        if (m_onSize) m_onSize(format.width, format.height);
    }
    if (m_onPicture) m_onPicture(m_channel, picture);
    m_output.Send(picture);
}

void CVideoDecProxy::GetVideoSize(int32_t* width, int32_t* height) const {
    std::lock_guard lock(m_statsMutex);
    const bool known = m_pictureFormat.kind == MediaFormat::kVideo;
    *width = known ? m_pictureFormat.width : -1;
    *height = known ? m_pictureFormat.height : -1;
}

int CVideoDecProxy::GetDecodeStats(VideoDecodeStats* stats) {
    std::lock_guard lock(m_statsMutex);
    const uint32_t now = GetTickMs();
    const int32_t elapsedMs = ElapsedMs(m_countedAt, now);
    if (elapsedMs > 999) {
        // With 75 pictures at the last measurement, 125 now and 2000 ms between, the rate is 50 *
        // 1000 / 2000 = 25. Calls less than a second apart get the previous rate. All callers
        // share one measurement, and each that completes it starts the next.
        m_stats.frameRate = (m_stats.pictures - m_countedPictures) * 1000.0 / elapsedMs;
        m_countedPictures = m_stats.pictures;
        m_countedAt = now;
    }
    *stats = m_stats;
    return 0;
}

}  // namespace AVE
