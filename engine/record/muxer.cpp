/*
 * Hands the producers' frames to the newest record session and answers questions about it. Start
 * corrects the settings, publishes a session with the latest formats and only then finishes the
 * former one. A push finds the session, converts the time stamp, copies the payload and queues the
 * copy together with the CRecord method that will write it. Calls take a shared_ptr to the session
 * under m_newestMutex and work on it after releasing the lock, so the session stays alive while
 * they use it, even if Start replaces it.
 */
#include "engine/record/muxer.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/system.h"
#include "engine/codec/audio/aac_config.h"
#include "engine/framework/frame_limit.h"
#include "engine/framework/log.h"
#include "engine/record/silent_audio.h"
#include "engine/record/sound_frame.h"

namespace AVE {
namespace {

constexpr size_t kMaxPath = 1019;
// Repeated warnings appear on their 1st, 301st, 601st occurrence and so on.
constexpr uint32_t kLogEvery = 300;
constexpr int kPacketPadding = 64;  // libavformat may read that far behind a packet

// AudioSpecificConfigs of 44100 Hz, mono or stereo; HE-AAC ones announce half the rate.
constexpr uint8_t kFirstConfigs[][2] = {{0x13, 0x88}, {0x13, 0x90}, {0x12, 0x08}, {0x12, 0x10}};

bool IsRecordable(const MediaFormat& audio) {
    return audio.codec == kCodecAac || audio.codec == kCodecMp3;
}

}  // namespace

CMuxer::~CMuxer() {
    Finish();
}

void CMuxer::SetBufferLimit(int bytes) {
    m_cacheLimit = std::clamp(bytes, CRecordFile::kMinCache, CRecordFile::kMaxCache);
    Log("[INFO] muxer -- buffer limit size %d\n", m_cacheLimit);
}

void CMuxer::SetMediaSide(bool on) {
    Log("[INFO] Muxer -- media side:%d.\n", on);
    m_writeSideInfo = on;
}

bool CMuxer::Accepts(const RecordSettings& settings) {
    return settings.path.size() <= kMaxPath;
}

int CMuxer::Start(RecordSettings settings) {
    settings.instance = m_instance;
    // Refused before the former session is touched, so a running record goes on.
    if (!Accepts(settings)) {
        LogError("[ERROR] Muxer -- %d path too long or not end charater(\\0).\n", m_instance);
        ReportEnd(settings, kRecordPathTooLong);
        return -1;
    }
    if (settings.streams < 1 || settings.streams > kStreamBoth) {
        Log("[WARNING] Muxer -- %d nMuxStream invalid, so alert to MUX_STREAM_BOTH.\n", m_instance);
        settings.streams = kStreamBoth;
    }
    const bool audioFile = settings.type == MuxType::Mp3 || settings.type == MuxType::Aac;
    if (audioFile && settings.streams != kStreamAudio) {
        Log("[WARNING] Muxer -- %d audio file, nMuxStream must be MUX_STREAM_AUDIO.\n", m_instance);
        settings.streams = kStreamAudio;
    }

    const bool isHls = settings.type == MuxType::Hls;
    // For HLS 1 becomes 2 and 90 becomes 60; for MP4 20 becomes 10 and 0 stays 0. Every other type
    // gets 0, whatever was asked.
    settings.seconds = isHls                           ? std::clamp(settings.seconds, 2, 60)
                       : settings.type == MuxType::Mp4 ? std::clamp(settings.seconds, 0, 10)
                                                       : 0;
    if (settings.separateAudio > SeparateAudio::Mp3) settings.separateAudio = SeparateAudio::No;
    if (isHls && settings.separateAudio == SeparateAudio::Mp3) {
        Log("[INFO] Muxer -- %d m3u ts alert to aac\n", m_instance);
        settings.separateAudio = SeparateAudio::Aac;
    }

    Log("[INFO] Muxer -- muxer out type:%d.\n", settings.toSink ? 2 : 1);
    // The limit is for disks; the application gets few large blocks.
    settings.cacheLimit = settings.toSink ? CRecordFile::kMaxCache : m_cacheLimit;
    settings.writeSideInfo = m_writeSideInfo;

    const SessionPtr former = Newest();
    const auto session = std::make_shared<CRecordSession>(std::move(settings), m_sinks, former);
    const bool isStarted = session->Start(m_silencePeriodMs);
    {
        // The formats are handed over under the same lock that publishes the session. A format
        // arriving at this moment is either already in m_formats and copied here, or finds the new
        // session in m_newest; it can't slip between the two.
        std::lock_guard lock(m_newestMutex);
        session->formats.SetVideo(m_formats.Video());
        session->formats.SetAudio(m_formats.Audio());
        m_newest = session;
    }
    // Finished only after the swap: the other way round, pushes in between would still find the
    // ended session and lose their frames. With false its end isn't reported.
    if (former) former->Finish(false);
    if (isStarted) return 0;
    LogError("[ERROR] Muxer -- %d can't start its thread\n", m_instance);
    // Start still answers 0, since the settings were accepted; the failure is told through the
    // ended sink. `settings` has been moved from, so the session's copy is used.
    ReportEnd(session->settings, kRecordFileNotOpened);
    return 0;
}

void CMuxer::Finish() {
    if (const SessionPtr session = Newest()) session->Finish(true);
}

int CMuxer::Stop() {
    Finish();
    // The closed session stays in m_newest, where Current() passes over it.
    if (const SessionPtr session = Newest()) session->Close();
    return 0;
}

CMuxer::SessionPtr CMuxer::Newest() const {
    std::lock_guard lock(m_newestMutex);
    return m_newest;
}

CMuxer::SessionPtr CMuxer::Current() const {
    SessionPtr session = Newest();
    return session && !session->IsClosed() ? session : nullptr;
}

CMuxer::SessionPtr CMuxer::Taking(uint8_t stream) const {
    SessionPtr session = Newest();
    // The streams are bits, and & binds tighter than &&: a record of both media takes either one.
    const bool takes = session && session->TakesFrames() && session->settings.streams & stream;
    return takes ? session : nullptr;
}

void CMuxer::ReportEnd(const RecordSettings& record, RecordEnd reason) const {
    if (m_sinks.ended) m_sinks.ended(record, reason);
}

int CMuxer::OnVideoFormat(const MediaFormat& format) {
    Log("[Info] Muxer -- %d video format fmt:%d w:%d h:%d\n", m_instance, format.codec,
        format.width, format.height);
    m_videoFormat = format;
    // Stays set until a frame is really copied, so that frames dropped before that don't lose the
    // news of the format.
    m_newVideoFormat = true;
    std::lock_guard lock(m_newestMutex);
    m_formats.SetVideo(format);
    if (m_newest) m_newest->formats.SetVideo(format);
    return 0;
}

int CMuxer::OnAudioFormat(const MediaFormat& format) {
    if (format.codec != kCodecAac)
        Log("[Warning] Muxer -- %d audio stream(%d) isn't AAC.\n", m_instance, format.codec);
    m_audioFormat = format;
    // Only the length is replaced; the config bytes stay as they came. From here on the format is
    // compared and written with the shortened config.
    m_audioFormat.configLength = int32_t(PlainAacConfig(format.Config()).size());
    m_newAudioFormat = true;
    {
        std::lock_guard lock(m_newestMutex);
        m_formats.SetAudio(m_audioFormat);
        if (m_newest) m_newest->formats.SetAudio(m_audioFormat);
    }
    m_audioFrameMs = AudioFrameMs(m_audioFormat);
    if (m_audioFrameMs < 1)
        Log("[Warning] Muxer -- %d audio config not recognised, can't fill silence\n", m_instance);
    else
        Log("[Info] Muxer -- %d audio packet duration %f\n", m_instance, m_audioFrameMs.load());
    return 0;
}

int CMuxer::PushVideoFrame(const MediaFrame& frame) {
    const SessionPtr session = Taking(kStreamVideo);
    const int size = frame.planes[0].length;
    if (!session || size <= 0) return 0;
    // The queue has no room beside a larger picture, and FLV can't tell a size above 16 MB.
    if (size > kMaxRecordedFrame) {
        Log("[Warning] Muxer -- %d picture too large, left out: %d\n", m_instance, size);
        return 0;
    }
    // Asked before the time conversion and the copy, so a frame left out for lack of room costs
    // neither and doesn't reach the convertor.
    if (!session->HasRoom()) return 0;

    const bool sideInfo = frame.flags & kFrameSideInfo;
    const int64_t ts =
        session->time.Convert(CTsConvertor::Medium::Video, frame.dts, ArrivalMs(frame));
    if (sideInfo) {
        // Unset until the record's thread has begun with its first frame; until then there is
        // nothing to count from and sideInfoMs keeps its value. Times before the begin count as 0.
        const int64_t begin = session->clock.firstTs;
        if (begin != RecordClock::kUnset)
            session->sideInfoMs = uint32_t(std::max<int64_t>(ts - begin, 0) / kMs);
    }

    const auto copy = Copy(frame, frame.Payload(), m_videoFormat, m_newVideoFormat);
    m_newVideoFormat = false;
    copy->dts = ts;
    // The display time moves by as much as the decode time: dts 1000 converted to 5000 turns pts
    // 1040 into 5040. A pts of 0 is left alone, and WriteVideo uses the decode time when pts isn't
    // later.
    if (copy->pts != 0) copy->pts += ts - frame.dts;
    session->Write(copy, &CRecord::WriteVideo);
    return 0;
}

int CMuxer::PushAudioFrame(const MediaFrame& frame) {
    const SessionPtr session = Taking(kStreamAudio);
    if (!session || !IsRecordable(m_audioFormat) || frame.planes[0].length <= 0 ||
        !session->HasRoom())
        return 0;
    const std::span<const uint8_t> payload = PlainSoundFrame(m_audioFormat.codec, frame.Payload());
    // Empty stands for a frame that couldn't be read. It is dropped before the conversion, and
    // m_newAudioFormat stays set for the next good one.
    if (payload.empty()) {
        if (m_refusedSound++ % kLogEvery == 0)
            Log("[Warning] Muxer -- %d damaged audio frame %u\n", m_instance, m_refusedSound);
        return 0;
    }

    const auto copy = Copy(frame, payload, m_audioFormat, m_newAudioFormat);
    m_newAudioFormat = false;
    // Sound is shown in the order it is decoded, so both times are the same. The convertor also
    // gets the frame's duration, cut to whole time units.
    copy->dts = copy->pts = session->time.Convert(CTsConvertor::Medium::Audio, frame.dts,
                                                  ArrivalMs(frame), int64_t(m_audioFrameMs * kMs));
    session->lastAudioMs = vumo_steady_ms();
    session->Write(copy, &CRecord::WriteAudio);
    return 0;
}

void CMuxer::OnStreamBegins() {
    if (const SessionPtr session = Current()) session->time.Reset();
}

// In memory of just its size: a pool would keep large blocks for small frames, and what waits for
// the disk could not be counted.
Ref<CRefDataBuffer> CMuxer::Copy(const MediaFrame& frame, std::span<const uint8_t> payload,
                                 const MediaFormat& format, bool isNewFormat) const {
    const int size = int(payload.size());
    const auto copy = MakeRef<CRefDataBuffer>();
    uint8_t* data = copy->AllocOwnBuffer(kAdtsHeaderSize + size + kPacketPadding);
    // Takes over the header fields only. The plane is set afterwards, because it has to point into
    // the copy's own memory and not into the producer's.
    static_cast<MediaFrameHeader&>(*copy) = frame;
    MediaFrame::Plane& plane = copy->planes[0];
    plane.data = data + kAdtsHeaderSize;  // room that MPEG-TS needs
    plane.offset = kAdtsHeaderSize;
    plane.length = size;
    // The buffer holds header room, payload and zeroed padding in this order. CRecord writes the
    // ADTS header directly in front of plane.data, so without the room it would write outside the
    // buffer.
    memcpy(plane.data, payload.data(), payload.size());
    memset(plane.data + size, 0, kPacketPadding);
    copy->format = format;
    // Set or cleared explicitly, whatever the producer's flag said: CRecord::WriteAudio takes over
    // the frame's format when it sees this flag.
    copy->flags = isNewFormat ? copy->flags | kFrameFormat : copy->flags & ~kFrameFormat;
    return copy;
}

bool CMuxer::IsRecording() const {
    const SessionPtr session = Current();
    return session && session->TakesFrames();
}

bool CMuxer::HasBegun() const {
    const SessionPtr session = Current();
    return session && session->TakesFrames() && session->HasBegun();
}

RecordProgress CMuxer::GetStatus() const {
    const SessionPtr session = Current();
    if (!session) return {};
    // The two counters are read one after the other while the record's thread may advance them, so
    // they can differ by a frame.
    return {session->settings.path, session->counters.timeMs, session->counters.bytes};
}

uint32_t CMuxer::GetLastSideInfoTime() const {
    const SessionPtr session = Current();
    return session ? session->sideInfoMs.load() : 0;
}

int CMuxer::GetAacFormat(int* kind, int* sampleRate, int* channels) const {
    const SessionPtr session = Current();
    // The three outputs are left untouched in this case.
    if (!session || !session->clock.audioStarted) return -1;
    const MediaFormat format = m_formats.Audio();
    *kind = format.codec == kCodecMp3 ? 5 : IsLowComplexityAac(format) ? 1 : 0;
    *sampleRate = format.sampleRate;
    *channels = format.channels;
    Log("muxer -- %d aac format %d, sr %d, ch %d\n", m_instance, *kind, *sampleRate, *channels);
    return 0;
}

int CMuxer::CheckAacConfig(const uint8_t* config, int size) {
    // A negative size counts as an empty config.
    const auto asked = PlainAacConfig({config, size_t(std::max(size, 0))});
    const SessionPtr session = Current();
    if (!session || !session->clock.audioStarted) {
        // Before the first sound there is no format to compare with, so only the configs listed
        // above pass.
        for (const auto& first : kFirstConfigs)
            if (std::ranges::equal(asked, first)) return 0;
        Log("[Warning] muxer -- %d first aac config unknown\n", m_instance);
        return -1;
    }
    // Once sound has started, the config must equal the current format's byte for byte, which was
    // itself shortened in OnAudioFormat.
    if (std::ranges::equal(asked, m_formats.Audio().Config())) return 0;
    if (m_otherConfigs++ % kLogEvery == 0)
        Log("[Info] muxer -- %d diff aac config count %u\n", m_instance, m_otherConfigs);
    return -1;
}

}  // namespace AVE
