#include "engine/control/play_channel.h"

#include "engine/codec/audio/audio_encoder.h"
#include "engine/framework/tick_ms.h"

namespace AVE {
namespace {

// What the record's audio becomes when it can't be taken from the stream as it is.
constexpr uint32_t kMp3Bitrate = 80000;
constexpr uint32_t kStreamBitrate = 0;

bool RecordsMp3(MuxType container, int separateAudio) {
    if (separateAudio == int(SeparateAudio::Mp3)) return true;
    return container == MuxType::Mp3 && separateAudio != int(SeparateAudio::Aac);
}

}  // namespace

CPlayChannel::CPlayChannel(int index, CEngineReceivers& receivers) : m_index(index) {
    m_lastQueryMs = GetTickMs();
    ConnectSource(receivers);
    ConnectRecorder(receivers);
}

void CPlayChannel::ConnectSource(CEngineReceivers& receivers) {
    NetSourceCallbacks callbacks;
    callbacks.playStarted = [this, &receivers](const char* url, uint64_t userValue, const char*,
                                               SourceType) {
        receivers.OnPlayBegin(m_index, url, userValue);
    };
    callbacks.playEnded = [this, &receivers](const char* url, int reason, uint64_t userValue,
                                             std::span<const uint8_t> detail) {
        receivers.OnPlayEnd(m_index, url, reason, userValue, detail);
    };
    callbacks.remoteMicOperation = [this, &receivers](int operation, int reason) {
        if (auto* notify = receivers.notify.load())
            notify->AVE_OnRemoteMicOperation(m_index, operation, reason);
    };
    m_source.SetChannelIndex(m_index);
    m_source.SetCallbacks(callbacks);
}

void CPlayChannel::ConnectRecorder(CEngineReceivers& receivers) {
    m_recorder.SetIndex(m_index);
    m_recorder.onBegin = [this, &receivers](const std::string& path) {
        receivers.OnRecordBegin(m_index, path);
    };
    m_recorder.onEnd = [this, &receivers](const std::string& path, int code) {
        receivers.OnRecordEnd(m_index, path, code);
    };

    auto& muxer = m_recorder.Muxer();
    muxer.Sinks().data = [this, &receivers](const uint8_t* data, int size) {
        return receivers.OnRecordData(m_index, data, size);
    };
    muxer.Sinks().seek = [this, &receivers](int64_t offset, int whence) {
        return receivers.OnRecordSeek(m_index, offset, whence);
    };
    muxer.Sinks().path = [&receivers](int channel, const std::string& path, int kind,
                                      uint32_t beginMs, uint32_t endMs) {
        receivers.OnRecordFile(channel, path, kind, beginMs, endMs);
    };

    // The parser transcodes audio that the running record can't take.
    m_parser.SetAudioFormatQuery([&muxer](int* kind, int* sampleRate, int* channels) {
        return muxer.GetAacFormat(kind, sampleRate, channels);
    });
    m_parser.SetAudioConfigCheck([&muxer](const uint8_t* config, int length) {
        return muxer.CheckAacConfig(config, length);
    });
    m_parser.SetMediaSideCallback(m_index,
                                  [&receivers](int channel, const uint8_t* data, int length) {
                                      receivers.OnMediaSide(channel, data, length);
                                  });
    m_parser.SetVideoSizeCallback([this, &receivers](int width, int height) {
        if (auto* notify = receivers.notify.load())
            notify->AVE_OnVideoSizeChanged(m_index, width, height);
    });
}

void CPlayChannel::AddTo(CModuleGraph& graph) {
    graph.Add(m_source);
    graph.Add(m_parser);
    graph.Add(m_recorder);
    // Sources and the parser put out video first, the inputs take audio first.
    graph.Join(m_source, 0, m_parser, 1);
    graph.Join(m_source, 1, m_parser, 0);
    graph.Join(m_parser, 0, m_recorder, 1);
    graph.Join(m_parser, 1, m_recorder, 0);
}

int CPlayChannel::StartRecord(const char* path, MuxType container, const RecordOptions& options,
                              bool metadataFile) {
    const bool mp3 = RecordsMp3(container, options.separateAudio);
    m_recorder.Muxer().EnableMetadataFile(metadataFile);
    const int result =
        m_recorder.StartRecord(path, {.streams = options.streamTypes,
                                      .container = container,
                                      .seconds = options.fragmentSeconds,
                                      .separateAudio = options.separateAudio,
                                      .outputMode = options.outputMode,
                                      .audioBitrate = mp3 ? kMp3Bitrate : kStreamBitrate});
    if (result != 0) return result;  // a record that runs already goes on as it was
    m_parser.SetRecordAudioCodec(mp3 ? CAudioEncoder::kMp3 : CAudioEncoder::kAac);
    m_parser.Start();
    return 0;
}

void CPlayChannel::FinishRecord() {
    m_parser.Stop();
    m_recorder.Muxer().Finish();
}

int CPlayChannel::StopRecord() {
    m_parser.Stop();
    return m_recorder.StopRecord();
}

MuxerStatus CPlayChannel::GetMuxerStatus() {
    const auto progress = m_recorder.Muxer().GetStatus();
    return {.path = progress.path,
            .timeMs = progress.timeMs,
            .fileBytes = uint32_t(std::min<uint64_t>(progress.bytes, UINT32_MAX))};
}

void CPlayChannel::GetPlayOutStatus(PlayOutStatus& status) {
    const uint32_t now = GetTickMs();
    status.sinceLastQueryMs = now == m_lastQueryMs ? 100 : int(now - m_lastQueryMs);
    m_lastQueryMs = now;

    m_parser.GetVideoSize(&status.width, &status.height);
    NetSourceReport report;
    const bool known = m_source.GetPlayStatus(report, {status.width, status.height}) == 0;
    status.audioFrames = known ? report.counts[NetSourceReport::kAudioFrames].count : 0;
    status.videoFrames = known ? report.counts[NetSourceReport::kVideoFrames].count : 0;
    status.audioBytes = known ? double(report.bytes[NetSourceReport::kAudioBytes].bytes) : 0;
    status.videoBytes = known ? double(report.bytes[NetSourceReport::kVideoBytes].bytes) : 0;
    status.heartbeatsSent = known ? int(report.heartbeatsSent) : 0;
    status.heartbeatsReceived = known ? int(report.heartbeatResults) : 0;
    if (!known) return;
    status.sourceType = int(m_source.GetSourceType());
    status.audioKbps = report.bytes[NetSourceReport::kAudioBytes].kbps;
}

}  // namespace AVE
