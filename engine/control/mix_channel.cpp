#include "engine/control/mix_channel.h"

#include <algorithm>

#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr int kAacEncoder = 1;
constexpr int kMp3Encoder = 2;
constexpr int kMp3Bitrate = 128000;
constexpr int kUsualKeyFrameSeconds = 2;

bool IsAac(int codecId) {
    return codecId == CAudioEncoder::kAac || codecId == CAudioEncoder::kHeAac;
}

void LogCodecOf(MuxType type) {
    if (type == MuxType::Mp4) Log("[INFO] engine -- mp4 record only support aac audio format.\n");
    if (type == MuxType::Hls) Log("[INFO] engine -- m3u record only support aac audio format.\n");
    if (type == MuxType::Mp3) Log("[INFO] engine -- mp3 record only support mp3 audio format.\n");
    if (type == MuxType::Aac) Log("[INFO] engine -- aac record only support aac audio format.\n");
}

bool HasPictures(const RecordSettings& settings) {
    return settings.streams & kStreamVideo && settings.type != MuxType::Mp3 &&
           settings.type != MuxType::Aac;
}

}  // namespace

CMixChannel::CMixChannel(CEngineReceivers& receivers) : m_target(kChannel, receivers, *this) {
    SetVideoFps(m_fps);
}

void CMixChannel::AddTo(CModuleGraph& graph, MemberDelegate<int()> afterTick) {
    m_center.emplace();
    m_center->SetVideoFramePeriod(10000000 / m_fps);
    m_center->SetAudioOutput(std::move(afterTick));
    m_running = true;

    for (CModuleBase* module : std::initializer_list<CModuleBase*>{
             &m_audioMix, &m_videoEncoder, &m_audioEncoder, &*m_center, &m_videoMix,
             &m_target.Recorder(), &m_mp3Encoder, &m_pcmFork, &m_mp3Recorder})
        graph.Add(*module);

    constexpr int kAudio = 0, kVideo = 1;  // of the clock and of recorders
    graph.Join(m_audioMix, 0, *m_center, kAudio);
    graph.Join(m_videoMix, 0, *m_center, kVideo);
    graph.Join(*m_center, kVideo, m_videoEncoder, 0);
    graph.Join(m_videoEncoder, 0, m_target.Recorder(), kVideo);
    graph.Join(*m_center, kAudio, m_pcmFork, 0);
    graph.Join(m_pcmFork, 0, m_audioEncoder, 0);
    graph.Join(m_pcmFork, 1, m_mp3Encoder, 0);
    graph.Join(m_audioEncoder, 0, m_target.Recorder(), kAudio);
    graph.Join(m_mp3Encoder, 0, m_mp3Recorder, kAudio);
}

void CMixChannel::OnStopped() {
    m_running = false;
    m_audioMix.SetVolume(100, -1);
    m_videoEncoder.SetKeyFrameInterval(kUsualKeyFrameSeconds);
}

int CMixChannel::SetRecordRunning(bool running) {
    if (!m_running) return -1;
    m_center->SetRecordRunning(running);
    return 0;
}

void CMixChannel::SetVideoFps(int fps) {
    m_fps = m_videoMix.SetFps(fps);
    m_videoEncoder.SetFps(m_fps);
}

void CMixChannel::SetAudioEncoderID(int id, int channels) {
    Log("[Info] engine -- SetAudioEncoderID:%d  channels:%d\n", id, channels);
    if (channels != 2) channels = 1;
    const bool stereo = channels == 2;
    const auto use = [&](int codecId, int bitrate) {
        m_audioEncoder.SetBitrate(bitrate);
        m_audioEncoder.SetCodecId(codecId, channels);
    };
    if (id == kAacEncoder)
        use(CAudioEncoder::kAac, stereo ? 96000 : 80000);
    else if (id == kMp3Encoder)
        use(CAudioEncoder::kMp3, stereo ? 128000 : 80000);
    else
        use(CAudioEncoder::kHeAac, stereo ? 64000 : 48000);
    m_audioChannels = channels;
    m_audioEncoderChosen = true;
}

void CMixChannel::SetAudioBitrate(int bitsPerSecond) {
    if (bitsPerSecond == 0) return;
    bitsPerSecond = std::clamp(bitsPerSecond, 10000, 192000);
    Log("[Info] engine -- SetAudioBitrate:%d\n", bitsPerSecond);
    m_audioEncoder.SetBitrate(bitsPerSecond);
}

// What the container, or the file that the sound gets for itself, can't hold is changed.
void CMixChannel::ChooseAudioCodec(const RecordSettings& settings) {
    if (!m_audioEncoderChosen) SetAudioEncoderID(kAacEncoder, 2);
    const bool isAac = IsAac(m_audioEncoder.GetCodecId());
    const bool isMp3 = m_audioEncoder.GetCodecId() == CAudioEncoder::kMp3;

    const bool isTs = settings.type == MuxType::MpegTs || settings.type == MuxType::Hls;
    const bool needsMp3 =
        settings.separateAudio == SeparateAudio::Mp3
            ? !isTs
            : settings.type == MuxType::Mp3 && settings.separateAudio == SeparateAudio::No;
    const bool takesAny =
        settings.type == MuxType::MpegTs ||
        (settings.type == MuxType::Flv && settings.separateAudio == SeparateAudio::No);
    const bool needsAac = !needsMp3 && !takesAny;
    const int wanted = needsMp3 && !isMp3 ? kMp3Encoder : needsAac && !isAac ? kAacEncoder : 0;
    if (wanted == 0) return;
    if (settings.separateAudio != SeparateAudio::Mp3) LogCodecOf(settings.type);
    const int bitrate = m_audioEncoder.GetBitrate();
    SetAudioEncoderID(wanted, m_audioChannels);
    SetAudioBitrate(bitrate);
}

void CMixChannel::CompleteSettings(RecordSettings& settings) {
    ChooseAudioCodec(settings);
    settings.audioBitrate = uint32_t(m_audioEncoder.GetBitrate());
    const bool canCarryVideo = settings.type == MuxType::Flv || settings.type == MuxType::Mp4;
    if (settings.streams == kStreamAudio && canCarryVideo &&
        GetEngineConfig().Get(config::kMixedSideInfoTrack)) {
        Log("[INFO] engine -- %s record side info should record AV\n",
            settings.type == MuxType::Flv ? "flv" : "mp4");
        settings.streams = kStreamBoth;
    }
    std::shared_ptr<CRecordSession> mp3;
    if (settings.attachMp3 && OpenAttachedMp3(settings.path)) mp3 = m_mp3Recorder.Muxer().Newest();
    std::function<void()> closeLevels;
    if (settings.soundLevels) closeLevels = m_soundLevels.Open(settings.path);
    settings.closeBeside = [mp3, closeLevels] {
        if (mp3) mp3->Close();
        if (closeLevels) closeLevels();
    };
}

void CMixChannel::StartFeed(const RecordSettings& settings) {
    SetRecordRunning(true);  // the one before may have ended while it was paused
    if (HasPictures(settings)) m_videoMix.StartDisplay();
    m_audioEncoder.ActiveStream(true);
}

bool CMixChannel::OpenAttachedMp3(const std::string& recordPath) {
    const std::string path = recordPath.substr(0, recordPath.rfind('.')) + ".mp3";
    if (path == recordPath) return false;
    m_mp3Encoder.SetBitrate(kMp3Bitrate);
    m_mp3Encoder.SetCodecId(CAudioEncoder::kMp3, 2);
    // The mix has sound as long as its clock runs, and a pause is no part of the record.
    m_mp3Recorder.StartRecord({.path = path,
                               .streams = kStreamAudio,
                               .type = MuxType::Mp3,
                               .audioBitrate = kMp3Bitrate,
                               .fillSilence = false});
    m_mp3Encoder.ActiveStream(true);
    return true;
}

void CMixChannel::StopFeed() {
    m_videoMix.StopDisplay();
    m_audioEncoder.ActiveStream(false);
    m_mp3Encoder.ActiveStream(false);
    m_mp3Recorder.FinishRecord();
    m_soundLevels.Finish();
}

}  // namespace AVE
