/*
 * Connects one channel's source, parser and recorder, and reports how the play is doing. Media
 * takes the joins made in AddTo, from source to parser to recorder. Events and stream messages
 * take the callbacks set up in the constructor, which end at the receivers. These callbacks hold
 * the channel by pointer and the receivers by reference, so the channel must not move and the
 * receivers must outlive its modules' calls.
 */
#include "engine/control/play_channel.h"

#include "engine/codec/audio/audio_encoder.h"
#include "engine/framework/tick_ms.h"

namespace AVE {
namespace {

// What the record's audio becomes when it can't be taken from the stream as it is.
constexpr uint32_t kMp3Bitrate = 80000;
constexpr uint32_t kStreamBitrate = 0;

// A separate audio file decides first. With Mp3 there, the answer is true whatever the type; type
// Mp3 with separate Aac gives false, and type Mp3 with any other choice gives true.
bool RecordsMp3(const RecordSettings& settings) {
    if (settings.separateAudio == SeparateAudio::Mp3) return true;
    return settings.type == MuxType::Mp3 && settings.separateAudio != SeparateAudio::Aac;
}

}  // namespace

CPlayChannel::CPlayChannel(int index, CEngineReceivers& receivers)
    : m_index(index), m_record(index, receivers, *this) {
    // The first status query thus measures from the channel's creation.
    m_lastQueryMs = GetTickMs();
    ConnectSource(receivers);
    ConnectParser(receivers);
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
        // Loaded once into a local, so the check and the call see the same pointer even if another
        // thread replaces it in between. While it is null the event is dropped.
        if (auto* notify = receivers.notify.load())
            notify->AVE_OnRemoteMicOperation(m_index, operation, reason);
    };
    m_source.SetChannelIndex(m_index);
    m_source.SetCallbacks(callbacks);
}

void CPlayChannel::ConnectParser(CEngineReceivers& receivers) {
    // The parser transcodes audio that the running record can't take.
    CMuxer& muxer = m_record.Recorder().Muxer();
    // Both questions go to the recorder's own muxer, held by reference, so the answer is the one
    // that holds when the parser asks.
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
    // The graph starts and stops in this order, so on a stop the source ends before the parser and
    // the recorder that it feeds.
    graph.Add(m_source);
    graph.Add(m_parser);
    graph.Add(m_record.Recorder());
    // Sources and the parser put out video first, the inputs take audio first.
    graph.Join(m_source, 0, m_parser, 1);
    graph.Join(m_source, 1, m_parser, 0);
    graph.Join(m_parser, 0, m_record.Recorder(), 1);
    graph.Join(m_parser, 1, m_record.Recorder(), 0);
}

void CPlayChannel::CompleteSettings(RecordSettings& settings) {
    // Replaces whatever bitrate the settings had. StartFeed asks the same RecordsMp3, which keeps
    // bitrate and codec in agreement: 80000 goes with MP3, 0 with AAC.
    settings.audioBitrate = RecordsMp3(settings) ? kMp3Bitrate : kStreamBitrate;
}

void CPlayChannel::StartFeed(const RecordSettings& settings) {
    // Chosen before the start, so the parser has the codec from its first frame on.
    m_parser.SetRecordAudioCodec(RecordsMp3(settings) ? CAudioEncoder::kMp3 : CAudioEncoder::kAac);
    m_parser.Start();
}

void CPlayChannel::GetPlayOutStatus(PlayOutStatus& status) {
    const uint32_t now = GetTickMs();
    // The unsigned difference survives a wrap of the tick counter: from 4294967290 to 10 gives 16.
    // Two queries within the same tick report 100, so the interval is never 0.
    status.sinceLastQueryMs = now == m_lastQueryMs ? 100 : int(now - m_lastQueryMs);
    m_lastQueryMs = now;

    // Comes first because the source's report takes the picture size as input.
    m_parser.GetVideoSize(&status.width, &status.height);
    NetSourceReport report;
    const bool known = m_source.GetPlayStatus(report, {status.width, status.height}) == 0;
    status.audioFrames = known ? report.counts[NetSourceReport::kAudioFrames].count : 0;
    status.videoFrames = known ? report.counts[NetSourceReport::kVideoFrames].count : 0;
    status.audioBytes = known ? double(report.bytes[NetSourceReport::kAudioBytes].bytes) : 0;
    status.videoBytes = known ? double(report.bytes[NetSourceReport::kVideoBytes].bytes) : 0;
    status.heartbeatsSent = known ? int(report.heartbeatsSent) : 0;
    status.heartbeatsReceived = known ? int(report.heartbeatResults) : 0;
    // Without a report the counters above are 0, while the two fields below keep what the caller
    // had in them.
    if (!known) return;
    status.sourceType = int(m_source.GetSourceType());
    status.audioKbps = report.bytes[NetSourceReport::kAudioBytes].kbps;
}

}  // namespace AVE
