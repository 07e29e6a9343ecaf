/*
 * Builds a play channel from a network source and one or two parts that take its frames: one that
 * records them and one that prepares them for the mix. The engine's mode picks the parts in the
 * constructor, and they stay the same afterwards. AddTo() joins the source straight to a single
 * part, or through one fork for video and one for audio when there are both.
 */
#include "engine/control/stream_channel.h"

#include "engine/framework/tick_ms.h"

namespace AVE {

CStreamChannel::CStreamChannel(int index, EngineMode mode, CEngineReceivers& receivers,
                               CMixChannel& mixed)
    : m_index(index), m_mixed(mixed), m_lastQueryMs(GetTickMs()) {
    // The callbacks are set before the parts exist, so framesMayWait looks at m_mix and m_record
    // when it is called and not here.
    ConnectSource(receivers);
    using Notices = CPlayRecord::Notices;
    // A mode without this part has to be a mixing one: where m_mix is empty, AddTo() and
    // GetPlayOutStatus() use m_record unchecked. Beside a mix, the record leaves size and side
    // information to the other part.
    if (mode != EngineMode::MixAndRecord)
        m_record.emplace(index, receivers, IsMixing(mode) ? Notices::OfAnother : Notices::Mine,
                         [this] { m_source.DeliverNow(); });
    if (IsMixing(mode))
        m_mix.emplace(index, receivers,
                      [&mixed](const MediaFrame& nalu) { mixed.PushSideInfo(nalu); });
}

void CStreamChannel::ConnectSource(CEngineReceivers& receivers) {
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
        // Loaded once, so that the check and the call use the same pointer even if it is replaced
        // in between.
        if (auto* notify = receivers.notify.load())
            notify->AVE_OnRemoteMicOperation(m_index, operation, reason);
    };
    // The mix needs them when they come.
    callbacks.framesMayWait = [this] { return !m_mix && m_record && m_record->FramesMayWait(); };
    m_source.SetChannelIndex(m_index);
    m_source.SetCallbacks(callbacks);
}

void CStreamChannel::AddTo(CModuleGraph& graph) {
    graph.Add(m_source);
    if (m_mix) m_mix->AddTo(graph);
    if (m_record) m_record->AddTo(graph);

    // A source puts out video first.
    constexpr int kVideo = 0, kAudio = 1;
    if (m_mix) {
        // The channel's index is also the number of its input on the shared mixer.
        graph.Join(m_mix->Pictures(), 0, m_mixed.Video(), m_index);
        graph.Join(m_mix->Sound(), 0, m_mixed.Audio(), m_index);
    }
    if (m_mix && m_record) {
        graph.Add(m_videoFork);
        graph.Add(m_audioFork);
        graph.Join(m_source, kVideo, m_videoFork, 0);
        graph.Join(m_source, kAudio, m_audioFork, 0);
        graph.Join(m_videoFork, 0, m_mix->VideoInput(), 0);
        graph.Join(m_audioFork, 0, m_mix->AudioInput(), 0);
        // The parser counts audio as 0 and video as 1, the reverse of the source. Bare numbers in
        // place of the named ones would easily cross the two.
        graph.Join(m_videoFork, 1, m_record->Parser(), CPlayRecord::kVideoInput);
        graph.Join(m_audioFork, 1, m_record->Parser(), CPlayRecord::kAudioInput);
    } else if (m_mix) {
        graph.Join(m_source, kVideo, m_mix->VideoInput(), 0);
        graph.Join(m_source, kAudio, m_mix->AudioInput(), 0);
    } else {
        graph.Join(m_source, kVideo, m_record->Parser(), CPlayRecord::kVideoInput);
        graph.Join(m_source, kAudio, m_record->Parser(), CPlayRecord::kAudioInput);
    }
}

void CStreamChannel::Prepare() {
    if (m_record) m_record->Parser().Stop();  // nothing is copied until a record begins
    if (m_mix) m_mix->Sound().Configure(0, 0);
}

void CStreamChannel::GetPlayOutStatus(PlayOutStatus& status) {
    const uint32_t now = GetTickMs();
    // Never 0, so a rate can be divided by it. The unsigned difference holds when the tick count
    // wraps: from 4294967291 to 5 it is 10.
    status.sinceLastQueryMs = now == m_lastQueryMs ? 100 : int(now - m_lastQueryMs);
    m_lastQueryMs = now;

    // The size must be filled in before GetPlayStatus(), which is given it.
    if (m_mix)
        m_mix->GetPlayOutStatus(status);
    else
        m_record->GetVideoSize(&status.width, &status.height);
    NetSourceReport report;
    const bool known = m_source.GetPlayStatus(report, {status.width, status.height}) == 0;
    status.audioFrames = known ? report.counts[NetSourceReport::kAudioFrames].count : 0;
    status.videoFrames = known ? report.counts[NetSourceReport::kVideoFrames].count : 0;
    status.audioBytes = known ? double(report.bytes[NetSourceReport::kAudioBytes].bytes) : 0;
    status.videoBytes = known ? double(report.bytes[NetSourceReport::kVideoBytes].bytes) : 0;
    status.heartbeatsSent = known ? int(report.heartbeatsSent) : 0;
    status.heartbeatsReceived = known ? int(report.heartbeatResults) : 0;
    // Without a report the counters are 0, while sourceType and audioKbps keep what the caller had
    // in them.
    if (!known) return;
    status.sourceType = int(m_source.GetSourceType());
    status.audioKbps = report.bytes[NetSourceReport::kAudioBytes].kbps;
    // Only this source knows when the server sends no picture.
    if (m_source.GetSourceType() == SourceType::kTransport) {
        status.width = report.videoWidth;
        status.height = report.videoHeight;
    }
}

}  // namespace AVE
