#include "engine/control/external_channel.h"

namespace AVE {
namespace {

constexpr int kAudioBitrate = 128000;

}  // namespace

CExternalChannel::CExternalChannel(int index, EngineMode mode, CEngineReceivers& receivers,
                                   CMixChannel& mixed)
    : m_index(index),
      m_records(mode != EngineMode::MixAndRecord),
      m_mixes(IsMixing(mode)),
      m_mixed(mixed),
      m_target(index, receivers, *this) {
    m_source.SetChannelIndex(index);
}

void CExternalChannel::AddTo(CModuleGraph& graph) {
    graph.Add(m_source);
    graph.Add(m_pictures);
    graph.Add(m_sound);
    graph.Join(m_source, 0, m_pictures, 0);
    graph.Join(m_source, 1, m_sound, 0);
    constexpr int kToMixer = 0, kToEncoder = 1;
    if (m_records) {
        graph.Add(m_videoEncoder);
        graph.Add(m_audioEncoder);
        graph.Add(m_target.Recorder());
        graph.Join(m_pictures, kToEncoder, m_videoEncoder, 0);
        graph.Join(m_sound, kToEncoder, m_audioEncoder, 0);
        graph.Join(m_videoEncoder, 0, m_target.Recorder(), 1);
        graph.Join(m_audioEncoder, 0, m_target.Recorder(), 0);
    }
    if (m_mixes) {
        graph.Join(m_pictures, kToMixer, m_mixed.Video(), m_index);
        graph.Join(m_sound, kToMixer, m_mixed.Audio(), m_index);
    }
}

void CExternalChannel::CompleteSettings(RecordSettings& settings) {
    settings.separateAudio = SeparateAudio::No;
}

void CExternalChannel::StartFeed(const RecordSettings& settings) {
    if (settings.streams & kStreamVideo) m_pictures.EnableEncoder(true);
    if (!(settings.streams & kStreamAudio)) return;
    const bool mp3 = settings.type == MuxType::Mp3;
    m_audioEncoder.SetBitrate(kAudioBitrate);
    m_audioEncoder.SetCodecId(mp3 ? CAudioEncoder::kMp3 : CAudioEncoder::kAac, 2);
    m_audioEncoder.ActiveStream(true);
    m_sound.EnableEncoder(true);
}

void CExternalChannel::StopFeed() {
    m_pictures.EnableEncoder(false);
    m_sound.EnableEncoder(false);
    m_audioEncoder.ActiveStream(false);
}

}  // namespace AVE
