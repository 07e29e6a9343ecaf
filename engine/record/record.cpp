#include "engine/record/record.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <utility>
#include <vector>

#include "base/system.h"
#include "engine/codec/audio/aac_config.h"
#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"
#include "engine/framework/tick_ms.h"
#include "engine/record/metadata_file.h"
#include "engine/record/record_names.h"
#include "engine/record/silent_audio.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {

constexpr int kStatusMs = 10000;
constexpr size_t kMaxHeldAudio = 150;
constexpr int64_t kMaxBunch = 200 * kMs;  // of audio frames with the same time
constexpr int64_t kMaxBehindMs = 2000;    // of sound in a stream, against its pictures
constexpr int64_t kMaxStallMs = 60000;    // after which a connection may still go on
// What a server may send at once of a stream whose sound pauses, and of one that stalled before the
// record began.
constexpr int64_t kMaxSilenceAheadMs = 300000;

// Segments may end this much early.
constexpr float kVideoSlack = 0.5f;
constexpr float kAudioSlack = 0.1f;
constexpr float kLongestKeyFrameWait = 60;  // beyond a segment's length, in seconds

// Pictures are shown this long after they are decoded, at most. A later display time is damage,
// and would make the file hours long.
constexpr int64_t kMaxReordering = 10000 * kMs;

bool IsMpegTs(MuxType type) {
    return type == MuxType::MpegTs || type == MuxType::Hls;
}

// MPEG-TS has start codes where other containers have lengths; both are 4 bytes. False for a
// damaged frame without any unit.
bool ToStartCodes(MediaFrame& frame) {
    uint8_t* payload = frame.planes[0].data;
    bool hasUnit = false;
    for (std::span<uint8_t> nalu : WritableNalUnits(payload, size_t(frame.planes[0].length))) {
        WriteU32(nalu.data() - 4, 1);
        hasUnit = true;
    }
    return hasUnit;
}

// Four hours of a stream that come at once, for all records of the process: 70 MB. They come back
// within three hours.
bool TakeSharedFrame(int64_t nowMs) {
    static std::mutex mutex;
    static CTimedLimit frames{1000000, std::chrono::milliseconds(10)};
    std::lock_guard lock(mutex);
    return frames.Take(nowMs);
}

}  // namespace

CRecord::CRecord(RecordSettings settings, const Shared& shared)
    : m_settings(std::move(settings)),
      m_shared(shared),
      m_main(m_settings, shared.sinks,
             m_settings.separateAudio == SeparateAudio::No ? CRecordOutput::Part::Whole
                                                           : CRecordOutput::Part::Video,
             shared.counters.bytes),
      m_separateAudio(m_settings, shared.sinks, CRecordOutput::Part::Audio, shared.counters.bytes),
      m_gate(m_settings.instance, shared.avc),
      m_mainType(m_settings.type),
      m_statusMs(GetTickMs()) {}

bool CRecord::Open() {
    m_isOpen = HasSeparateAudio() ? CheckDirectory() : m_main.OpenGivenPath();
    return m_isOpen;
}

// The names of separate files are made when they begin.
bool CRecord::CheckDirectory() {
    const std::string directory = SplitRecordPath(m_settings.path).directory;
    if (access(directory.empty() ? "." : directory.c_str(), W_OK) == 0) return true;
    LogError("[ERROR] Muxer -- %d open directory failed:%s, reason:%d\n", m_settings.instance,
             directory.c_str(), errno);
    m_failure = kRecordFileNotOpened;
    return false;
}

std::optional<RecordEnd> CRecord::Failure() const {
    if (m_failure) return m_failure;
    return m_main.Failure() ? m_main.Failure() : m_separateAudio.Failure();
}

void CRecord::Begin(int64_t ts) {
    m_shared.clock.firstWallMs = vumo_steady_ms();
    m_shared.clock.firstTs = ts;
}

void CRecord::WriteVideo(Ref<CRefDataBuffer> frame) {
    if (!(m_settings.streams & kStreamVideo) || Failure()) return;
    if ((frame->flags & kFrameSideInfo) && !m_settings.writeSideInfo) return;
    LogStatus();
    const bool wasWaiting = !m_gate.IsOpen();
    if (!m_gate.Accept(*frame)) return;
    if (wasWaiting) BeginVideo(*frame);

    const bool key = frame->flags & kFrameKey;
    const int64_t ts = frame->dts;
    const bool pausedTooLong = m_main.Container() && !m_main.Container()->CanResume(true, ts);
    if ((m_fileNeedsKey || pausedTooLong) && !key) return;
    m_fileNeedsKey = false;
    const VideoTrack track = key ? m_gate.Track({}) : VideoTrack{};
    if (key && m_main.Container()) {
        const bool changes = pausedTooLong || m_main.Container()->VideoCodec() != track.codec;
        if (changes && !MayChangeFile()) return;
        if (changes || m_main.IsSegmentFull(ts, kVideoSlack) || m_main.IsTimeSpent(ts))
            m_main.Rotate(ts);
    }
    if (!m_main.Container() && !OpenMain(ts)) return;
    if (key) m_main.Container()->UpdateVideo(track);
    // libavformat would tell of each damaged frame on the application's stderr.
    if (IsMpegTs(m_mainType) && !ToStartCodes(*frame)) return;
    if (!MayWriteFrame()) return;

    if (m_firstVideoTs < 0) Log("[Info] Muxer -- %d first video out\n", m_settings.instance);
    if (m_firstVideoTs < 0) m_firstVideoTs = ts;
    m_lastVideoTs = std::max(m_lastVideoTs, ts);
    const int64_t begin = m_shared.clock.firstTs;
    const bool showsLater = frame->pts > ts && frame->pts - ts <= kMaxReordering;
    const int64_t pts = showsLater ? frame->pts : ts;
    m_shared.counters.timeMs =
        std::max(m_shared.counters.timeMs.load(), uint32_t(std::max<int64_t>(ts - begin, 0) / kMs));
    m_videoFrames += m_main.Container()->WriteVideo(std::move(frame), ts, pts);
}

// The first picture: audio that waited for it goes out before it, into a container that already
// knows the picture's parameter sets.
void CRecord::BeginVideo(const MediaFrame& firstFrame) {
    if (m_shared.clock.firstTs == RecordClock::kUnset)
        Begin(m_heldAudio.empty() ? firstFrame.dts : std::min(firstFrame.dts, m_heldAudio[0]->dts));
    WriteHeldAudio();
}

bool CRecord::HoldsAudio() const {
    return m_settings.streams == kStreamBoth && !HasSeparateAudio() && !m_gate.IsOpen() &&
           !m_shared.clock.audioStarted && m_heldAudio.size() < kMaxHeldAudio;
}

void CRecord::WriteHeldAudio() {
    if (m_heldAudio.empty()) return;
    Log("[Info] Muxer -- %d pre audio count %d\n", m_settings.instance, int(m_heldAudio.size()));
    const auto held = std::exchange(m_heldAudio, {});
    m_shared.clock.audioStarted = true;
    for (const auto& frame : held) WriteAudio(frame);
}

void CRecord::WriteAudio(Ref<CRefDataBuffer> frame) {
    if (!(m_settings.streams & kStreamAudio) || Failure()) return;
    LogStatus();
    if (HoldsAudio()) {
        m_heldAudio.push_back(std::move(frame));
        return;
    }
    // More than can be held came before the first picture: all is written without one.
    WriteHeldAudio();
    if (!m_audio.arrived || frame->flags & kFrameFormat) BeginAudio(*frame);

    const int64_t ts = frame->dts;
    if (m_shared.clock.firstTs == RecordClock::kUnset) Begin(ts);
    // What belongs before the first picture would pile up at its time.
    if (ts + int64_t(std::max(m_audioFrameMs, 1.0) * kMs) < m_shared.clock.firstTs) return;
    if (!KeepsTime(ts)) return;
    WriteAudioPacket({frame->planes[0].data, size_t(frame->planes[0].length)}, ts);
}

void CRecord::BeginAudio(const MediaFrame& frame) {
    m_audio.format = frame.format;
    m_audio.lowComplexity = IsLowComplexityAac(frame.format);
    m_audio.bitrate = m_settings.audioBitrate;
    m_audio.arrived = true;
    m_audioFrameMs = AudioFrameMs(frame.format);
    m_shared.clock.audioStarted = true;
}

// Fills a gap before the frame; false for a frame whose time has already been filled.
bool CRecord::KeepsTime(int64_t ts) {
    // A sound file tells no times: silence has to bring what comes late in step with the pictures.
    if (!m_audioTs && HasSeparateAudio())
        m_audioTs = std::min(ts, m_shared.clock.firstTs - int64_t(m_audioFrameMs * kMs));
    if (!m_audioTs || m_audioFrameMs <= 1) {
        m_audioTs = ts;
        return true;
    }
    if (ts < m_silenceEnd) return false;
    m_pauseMs = 0;
    const int64_t frame = int64_t(m_audioFrameMs * kMs);
    // Half a frame less, so that the last silence doesn't fall onto the frame itself.
    const int64_t gap = ts - *m_audioTs;
    if (m_settings.fillSilence && gap > 2 * frame) FillSilence((gap - frame / 2) / kMs);
    // Publishers stamp several frames at once, and the next ones as much later: no gap.
    m_audioTs = std::max(ts, std::min(*m_audioTs + frame, ts + kMaxBunch));
    return true;
}

void CRecord::FillPause(int64_t gapMs, int64_t nowMs) {
    if (!m_audioTs) return;
    const RecordClock& clock = m_shared.clock;
    const int64_t missingMs = nowMs - clock.firstWallMs - (*m_audioTs - clock.firstTs) / kMs;
    m_pauseMs = std::min(m_pauseMs + gapMs, std::max<int64_t>(missingMs, 0));
    const int64_t behindPicturesMs = (m_lastVideoTs - *m_audioTs) / kMs - kMaxBehindMs;
    const int64_t fillMs = std::min(m_pauseMs, std::max(m_pauseMs - kMaxStallMs, behindPicturesMs));
    if (fillMs <= 0) return;
    FillSilence(fillMs);
    m_pauseMs -= fillMs;
}

void CRecord::FillSilence(int64_t gapMs) {
    if (!m_audioTs || m_audioFrameMs <= 1 || Failure()) return;
    // A publisher's time stamps can claim hours in seconds. His clock may still run a little fast.
    const int64_t passedMs = vumo_steady_ms() - m_shared.clock.firstWallMs;
    const int64_t mostMs = passedMs + passedMs / 100 + kMaxSilenceAheadMs - m_silenceMs;
    gapMs = std::min(gapMs, mostMs);
    if (gapMs <= 0) return;
    m_silenceMs += gapMs;
    std::vector<uint8_t> frame = SilentFrame(m_audio.format, m_audio.bitrate);
    if (frame.empty()) return;
    frame.insert(frame.begin(), kAdtsHeaderSize, 0);
    const std::span<uint8_t> raw = std::span(frame).subspan(kAdtsHeaderSize);
    const double wantedMs = double(gapMs) + m_owedSilenceMs;
    const int64_t begin = *m_audioTs - int64_t(m_owedSilenceMs * kMs);
    const int count = int(wantedMs / m_audioFrameMs);
    for (int n = 1; n <= count; ++n) {
        if (!WriteAudioPacket(raw, begin + int64_t(n * m_audioFrameMs * kMs))) return;
    }
    if (!HasSoundTimes()) m_owedSilenceMs = wantedMs - count * m_audioFrameMs;
    *m_audioTs += gapMs * kMs;
    m_silenceEnd = *m_audioTs;
    Log("[INFO] Muxer -- %d audio fill silence %d ms\n", m_settings.instance, int(gapMs));
}

bool CRecord::HasSoundTimes() const {
    if (HasSeparateAudio()) return IsMpegTs(m_settings.type);
    return m_settings.type != MuxType::Mp3 && m_settings.type != MuxType::Aac;
}

// Players can only begin at a key frame, so that files end there while pictures come.
bool CRecord::SoundFillsFile(int64_t ts) {
    CRecordOutput& output = AudioOutput();
    const int64_t longestPause = m_settings.type == MuxType::Hls ? 2 * m_settings.seconds : 60;
    const bool picturesCome = !HasSeparateAudio() && m_lastVideoTs >= 0 &&
                              ts - m_lastVideoTs <= longestPause * 1000 * kMs;
    return output.IsSegmentFull(ts, picturesCome ? -kLongestKeyFrameWait : kAudioSlack) ||
           (!picturesCome && output.IsTimeSpent(ts));
}

bool CRecord::MayChangeFile() {
    return m_changes.Take(vumo_steady_ms()) || EndFor("the stream changes too often");
}

bool CRecord::MayWriteFrame() {
    const int64_t now = vumo_steady_ms();
    return m_frames.Take(now) || TakeSharedFrame(now) || EndFor("the stream has too many frames");
}

bool CRecord::EndFor(const char* reason) {
    LogError("[ERROR] Muxer -- %d %s, stop muxer.\n", m_settings.instance, reason);
    m_failure = kRecordContainerFailed;
    return false;
}

// `raw` has room for an ADTS header in front.
bool CRecord::WriteAudioPacket(std::span<uint8_t> raw, int64_t ts) {
    CRecordOutput& output = AudioOutput();
    const bool isFull = SoundFillsFile(ts);
    const bool changes =
        !isFull && output.Container() &&
        !(output.Container()->CanResume(false, ts) && output.Container()->UpdateAudio(m_audio));
    if (changes && !MayChangeFile()) return false;
    if (isFull || changes) {
        output.Rotate(ts);
        m_fileNeedsKey = m_settings.type != MuxType::Hls && !HasSeparateAudio();
    }
    if (!output.Container() && !(HasSeparateAudio() ? OpenSeparateAudio(ts) : OpenMain(ts)))
        return false;

    if (IsMpegTs(HasSeparateAudio() ? m_settings.type : m_mainType) &&
        m_audio.format.codec == kCodecAac) {
        Mpeg4AudioConfig config;
        uint8_t* header = raw.data() - kAdtsHeaderSize;
        if (ParseAudioSpecificConfig(&config, m_audio.format.config, m_audio.format.configLength,
                                     true) != 0 ||
            WriteAdtsHeader(config, int(raw.size()), header) == 0)
            return true;  // this frame can't be told apart in the stream
        raw = {header, raw.size() + kAdtsHeaderSize};
    }
    if (!MayWriteFrame()) return false;
    if (m_firstAudioTs < 0) m_firstAudioTs = ts;
    m_lastAudioTs = std::max(m_lastAudioTs, ts);
    const int64_t sinceBegin = std::max<int64_t>(ts - m_shared.clock.firstTs, 0);
    m_shared.counters.timeMs =
        std::max(m_shared.counters.timeMs.load(), uint32_t(sinceBegin / kMs));
    m_audioFrames += output.Container()->WriteAudio(raw, ts);
    return true;
}

bool CRecord::OpenMain(int64_t ts) {
    const bool hasVideo = m_settings.streams & kStreamVideo;
    const bool hasAudio = m_settings.streams & kStreamAudio && !HasSeparateAudio();
    VideoTrack video;
    m_mainType = m_settings.type;
    if (hasVideo) {
        video = m_gate.Track(m_shared.formats.Video());
        if (video.codec == kCodecVp8) m_mainType = MuxType::Matroska;
        if (video.codec == kCodecH265Length && !IsMpegTs(m_settings.type))
            m_mainType = MuxType::Mp4;
        if (video.codec == kCodecVp8 && m_settings.type == MuxType::Hls) {
            LogError("[ERROR] Muxer -- %d VP8 can't be recorded as HLS.\n", m_settings.instance);
            m_failure = kRecordContainerFailed;
            return false;
        }
    }
    if (!m_main.OpenFileFor(m_mainType)) return false;
    ReportBegin();
    const AudioTrack audio = AudioForHeader();
    return m_main.Begin(m_mainType, ts, m_shared.clock.firstTs, hasVideo ? &video : nullptr,
                        hasAudio ? &audio : nullptr);
}

bool CRecord::OpenSeparateAudio(int64_t ts) {
    const MuxType type = IsMpegTs(m_settings.type)                        ? m_settings.type
                         : m_settings.separateAudio == SeparateAudio::Mp3 ? MuxType::Mp3
                                                                          : MuxType::Aac;
    if (!m_separateAudio.OpenFileFor(type)) return false;
    ReportBegin();
    return m_separateAudio.Begin(type, ts, m_shared.clock.firstTs, nullptr, &m_audio);
}

// Audio that has not come yet has to be announced by the best guess.
AudioTrack CRecord::AudioForHeader() const {
    if (m_audio.arrived) return m_audio;
    AudioTrack audio;
    audio.bitrate = m_settings.audioBitrate;
    audio.format = m_shared.formats.Audio();
    // The last format may be that of a former record. These get AAC, and can't change.
    const bool isAac = m_mainType == MuxType::Mp4 || m_mainType == MuxType::Matroska;
    const bool known =
        audio.format.codec == kCodecAac || (audio.format.codec == kCodecMp3 && !isAac);
    if (!known || audio.format.sampleRate <= 0 || audio.format.channels <= 0)
        audio.format.SetAudio(kCodecAac, 44100, 2, 1024);
    return audio;
}

void CRecord::ReportBegin() {
    if (m_begun) return;
    m_begun = true;
    if (m_shared.sinks.begun) m_shared.sinks.begun(m_settings);
}

void CRecord::Close() {
    // No picture came at all: what waited for one is the record.
    WriteHeldAudio();
    if (m_pauseMs > 0) FillSilence(m_pauseMs);
    if (m_settings.writeMetadata && m_isOpen && m_begun) WriteMetadata();
    if (!m_begun && !Failure()) m_failure = kRecordFailed;
    const int64_t end = std::max(m_lastAudioTs, m_lastVideoTs);
    m_main.End(end);
    m_separateAudio.End(end);
    if (m_lastVideoTs >= 0)
        Log("[INFO] Muxer -- %d Video Source Record %lld ms\n", m_settings.instance,
            static_cast<long long>((m_lastVideoTs - m_shared.clock.firstTs) / kMs));
}

void CRecord::LogStatus() {
    const uint32_t now = GetTickMs();
    const int32_t elapsed = ElapsedMs(m_statusMs, now);
    if (elapsed < kStatusMs) return;
    const double seconds = elapsed / 1000.0;
    const int64_t begin = m_shared.clock.firstTs;
    const auto duration = [&](int64_t first, int64_t last) {
        return last < 0 ? 0 : int((last - (HasSeparateAudio() ? first : begin)) / kMs);
    };
    Log("[INFO] muxer -- status instance %d vframe %u, aframe %u, vduration %d, aduration %d, "
        "vfps %.2f, afps %.2f\n",
        m_settings.instance, m_videoFrames, m_audioFrames, duration(m_firstVideoTs, m_lastVideoTs),
        duration(m_firstAudioTs, m_lastAudioTs), (m_videoFrames - m_statusVideoFrames) / seconds,
        (m_audioFrames - m_statusAudioFrames) / seconds);
    m_statusMs = now;
    m_statusVideoFrames = m_videoFrames;
    m_statusAudioFrames = m_audioFrames;
}

void CRecord::WriteMetadata() const {
    RecordMetadata metadata;
    metadata.container = m_mainType;
    if (HasSeparateAudio()) {
        metadata.videoPath = m_main.LastPath();
        metadata.audioPath = m_separateAudio.LastPath();
    } else {
        metadata.path = m_settings.path;
    }
    metadata.fragmented = m_settings.seconds >= 1;
    metadata.audioCodec = m_audio.format.codec == kCodecMp3 ? "MP3"
                          : m_audio.lowComplexity           ? "AAC-LC"
                                                            : "HE-AAC";
    const int64_t begin = m_shared.clock.firstTs;
    if (m_lastVideoTs > begin || (HasSeparateAudio() && m_lastVideoTs >= 0))
        metadata.videoMs =
            uint32_t((m_lastVideoTs - (HasSeparateAudio() ? m_firstVideoTs : begin)) / kMs);
    if (m_lastAudioTs >= 0) {
        const auto byTime = uint32_t((m_lastAudioTs - m_firstAudioTs) / kMs);
        const auto byFrames = uint32_t(m_audioFrames * m_audioFrameMs);
        Log("[Info] muxer -- %d audio duration ts %u, frame %u\n", m_settings.instance, byTime,
            byFrames);
        const bool audioAlone = HasSeparateAudio() || m_settings.type == MuxType::Mp3 ||
                                m_settings.type == MuxType::Aac;
        metadata.audioMs = audioAlone && m_audioFrameMs > 1 ? byFrames : byTime;
    }
    metadata.sizeChanged = m_gate.SizeChanges() >= 2;
    metadata.maxWidth = m_gate.LargestWidth();
    metadata.maxHeight = m_gate.LargestHeight();
    const std::string name = MetadataFileName(m_settings.path);
    if (!WriteMetadataFile(name, metadata))
        LogError("[ERROR] Muxer -- %d write info file error:%s\n", m_settings.instance,
                 name.c_str());
}

}  // namespace AVE
