#include "engine/control/play_record.h"

#include "engine/codec/audio/audio_encoder.h"

namespace AVE {
namespace {

// What the record's audio becomes when it can't be taken from the stream as it is.
constexpr uint32_t kMp3Bitrate = 80000;
constexpr uint32_t kStreamBitrate = 0;

bool RecordsMp3(const RecordSettings& settings) {
    if (settings.separateAudio == SeparateAudio::Mp3) return true;
    return settings.type == MuxType::Mp3 && settings.separateAudio != SeparateAudio::Aac;
}

}  // namespace

CPlayRecord::CPlayRecord(int channel, CEngineReceivers& receivers, Notices notices,
                         std::function<void()> deliver)
    : m_deliver(std::move(deliver)), m_target(channel, receivers, *this) {
    // The parser transcodes audio that the running record can't take.
    CMuxer& muxer = m_target.Recorder().Muxer();
    m_parser.SetAudioFormatQuery([&muxer](int* kind, int* sampleRate, int* channels) {
        return muxer.GetAacFormat(kind, sampleRate, channels);
    });
    m_parser.SetAudioConfigCheck([&muxer](const uint8_t* config, int length) {
        return muxer.CheckAacConfig(config, length);
    });
    m_decoder.SetPictures(channel, [&receivers](int index, const MediaFrame& picture) {
        receivers.OnPicture(index, picture);
    });
    if (notices == Notices::OfAnother) return;
    m_parser.SetMediaSideCallback(
        channel,
        [&receivers](int index, const uint8_t* data, int length) {
            receivers.OnMediaSide(index, data, length);
        },
        [&receivers] { return receivers.TakesMediaSide(); });
    m_parser.SetVideoSizeCallback([&receivers, channel](int width, int height) {
        receivers.OnVideoSize(channel, width, height);
    });
}

void CPlayRecord::AddTo(CModuleGraph& graph) {
    graph.Add(m_parser);
    graph.Add(m_decoder);
    graph.Add(m_target.Recorder());
    // The parser puts out video first, the recorder takes audio first.
    graph.Join(m_parser, 0, m_decoder, 0);
    graph.Join(m_decoder, 0, m_target.Recorder(), 1);
    graph.Join(m_parser, 1, m_target.Recorder(), 0);
}

void CPlayRecord::CompleteSettings(RecordSettings& settings) {
    settings.audioBitrate = RecordsMp3(settings) ? kMp3Bitrate : kStreamBitrate;
}

void CPlayRecord::StartFeed(const RecordSettings& settings) {
    m_parser.Stop();  // it may run for the decoder
    m_parser.SetRecordAudioCodec(RecordsMp3(settings) ? CAudioEncoder::kMp3 : CAudioEncoder::kAac);
    m_parser.Start();
}

void CPlayRecord::StopFeed() {
    // What has arrived belongs to a record that was neither finished nor has ended by itself.
    if (m_target.Recorder().IsRecording() && m_target.Recorder().Muxer().IsRecording()) m_deliver();
    m_parser.Stop();
}

bool CPlayRecord::FramesMayWait() {
    return !m_decoder.IsOn() && m_target.Recorder().Muxer().HasBegun();
}

void CPlayRecord::OnRecordFinished() {
    if (m_decoder.IsOn()) m_parser.Start();
}

void CPlayRecord::EnableVideoDecode(bool on) {
    if (on) m_parser.Start();
    m_decoder.Enable(on);
    if (!on && !m_target.Recorder().IsRecording()) m_parser.Stop();
}

}  // namespace AVE
