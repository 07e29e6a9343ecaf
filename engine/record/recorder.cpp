/*
 * Passes sound and pictures on to the muxer and slips side information in on the way. Side
 * information waits in a queue until the next video frame carries it. While a record has had no
 * picture, sound drives the queue instead: each audio frame that is pushed checks whether it is
 * time to send side information in frames of its own. The lock keeps the queue, the video format
 * and the muxer's video calls in step between the audio and video threads.
 */
#include "engine/record/recorder.h"

#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

constexpr int64_t kFirstVideoWait = 1500 * kMs;
constexpr uint32_t kLogEvery = 20;

}  // namespace

CRecorder::CRecorder() : CModuleBase("CRecorder") {
    const CEngineConfig& engine = GetEngineConfig();
    // A configured limit of 0 leaves the muxer's own in place.
    if (const int limit = engine.Get(config::kMuxerWriteLimit)) m_muxer.SetBufferLimit(limit);
    m_muxer.SetMediaSide(engine.Get(config::kRecordSideInfo));
}

void CRecorder::SetIndex(int index) {
    m_index = index;
    m_muxer.SetInstance(index);
    m_sideInfo.SetChannelIndex(index);
}

int CRecorder::StartRecord(RecordSettings settings) {
    m_recording = true;
    // Only an audio-only record of a single channel leaves muted sound out; the mixed record,
    // index -1, keeps it.
    m_dropMuted = m_index != -1 && settings.streams == kStreamAudio &&
                  GetEngineConfig().Get(config::kDropMutedAudio);
    // Otherwise silence would be written in place of the frames that OnAudio drops.
    if (m_dropMuted) settings.fillSilence = false;
    {
        std::lock_guard lock(m_mutex);
        m_sideInfo.SetMediaSideFlags(true, false, 1, CMediaSideInfoSender::kInVideoFrame);
        m_sideInfo.ClearQueue();
        m_inserted = 0;
        m_hadVideo = m_videoAbsent = false;
        m_sideInfoSince.reset();
    }
    return m_muxer.Start(std::move(settings));
}

void CRecorder::FinishRecord() {
    m_recording = false;
    m_muxer.Finish();
}

int CRecorder::StopRecord() {
    // Cleared before the wait, so that side information arriving meanwhile is dropped. The lock
    // isn't held here, since OnVideo would block for as long as Stop does.
    m_recording = false;
    return m_muxer.Stop();
}

int CRecorder::Uninit() {
    FinishRecord();
    return 0;
}

ModulePin CRecorder::GetInputPin(int index) {
    if (index == 0)
        return {Bind(this, &CRecorder::OnAudio), Bind(&m_muxer, &CMuxer::OnAudioFormat),
                Bind(this, &CRecorder::OnCommand)};
    if (index == 1)
        return {Bind(this, &CRecorder::OnVideo), Bind(this, &CRecorder::OnVideoFormat), {}};
    return {};
}

int CRecorder::OnCommand(const ModuleCommand& command) {
    switch (command.code) {
        case ModuleCommand::kMicrophoneOff:
            m_muted = true;
            break;
        case ModuleCommand::kMicrophoneOn:
            m_muted = false;
            break;
        case ModuleCommand::kBeginOfStream:
            m_muted = false;  // a new stream says so itself when its microphone is off
            m_muxer.OnStreamBegins();
            break;
        case ModuleCommand::kEndOfStream:
        case ModuleCommand::kStreamResumed:
            // Unlike at the beginning of a stream, the muted state stays as it was.
            m_muxer.OnStreamBegins();
            break;
    }
    return 0;
}

void CRecorder::PushSideInfo(const MediaFrame& frame) {
    if (!m_recording) return;
    std::lock_guard lock(m_mutex);
    m_sideInfo.SendMediaSideInfo(frame.planes[0].data, frame.planes[0].length, frame.format.codec);
}

int CRecorder::OnVideoFormat(const MediaFormat& format) {
    std::lock_guard lock(m_mutex);
    m_videoFormat = format;
    m_carrierFormat = false;
    return m_muxer.OnVideoFormat(format);
}

int CRecorder::OnVideo(MediaFrame& frame) {
    std::lock_guard lock(m_mutex);
    m_hadVideo = true;
    // The muxer last heard the format of a carrier frame, so the stream's own has to be announced
    // again before its picture.
    if (m_carrierFormat) {
        m_carrierFormat = false;
        m_muxer.OnVideoFormat(m_videoFormat);
    }
    if (m_videoFormat.codec == kCodecVp8) m_sideInfo.ClearQueue();  // has no place for it
    if (m_sideInfo.IsQueueEmpty()) return m_muxer.PushVideoFrame(frame);

    if (m_inserted++ % kLogEvery == 0) Log("[Info] CRecorder -- side info %u\n", m_inserted);
    const bool h265 = m_videoFormat.codec == kCodecH265Length;
    return m_muxer.PushVideoFrame(m_sideInfo.InsertIntoFrame(frame, h265));
}

int CRecorder::OnAudio(MediaFrame& frame) {
    if (m_muted && m_dropMuted) return 0;
    // Read before the frame is handed on, as the muxer gets the frame itself and not a copy.
    const int64_t ts = frame.dts;
    const int result = m_muxer.PushAudioFrame(frame);
    SendSideInfoAlone(ts);
    return result;
}

void CRecorder::SendSideInfoAlone(int64_t audioTs) {
    std::lock_guard lock(m_mutex);
    // Pictures that are held up come again, and refer to those before a carrier.
    if (m_hadVideo) return;
    if (m_sideInfo.IsQueueEmpty()) {
        m_sideInfoSince.reset();
        return;
    }
    // It comes with its stream's first picture, which is still on its way through the mixer.
    if (!m_sideInfoSince || audioTs < *m_sideInfoSince) m_sideInfoSince = audioTs;
    if (!m_videoAbsent) {
        // With side information first found waiting at sound time 10.00 s, sound at 11.50 s still
        // waits and sound at 11.52 s goes on. An emptied queue or sound with an earlier time
        // starts the wait anew.
        if (audioTs - *m_sideInfoSince <= kFirstVideoWait) return;
        // Holds until the next StartRecord, so later side information goes out without this wait.
        m_videoAbsent = true;
    }
    const auto push = [this](MediaFrame& frame) {
        if (m_sentAlone++ % kLogEvery == 0)
            Log("[Info] CRecorder -- side info single %u\n", m_sentAlone);
        return m_muxer.PushVideoFrame(frame);
    };
    const bool h265 = m_videoFormat.codec == kCodecH265Length;
    // The carrier picture is H.264; in a record of another codec it would begin a new file.
    if (!h265) {
        m_sideInfo.SendSingleFrame(audioTs, push, [this](const MediaFormat& format) {
            // Without a stream format yet there is nothing to restore, and OnVideo leaves the
            // muxer's format alone.
            m_carrierFormat = m_videoFormat.codec != kCodecNone;
            return m_muxer.OnVideoFormat(format);
        });
    }
    m_sideInfo.OnTick(audioTs, h265, push, {});
}

}  // namespace AVE
