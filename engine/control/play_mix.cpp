/*
 * Turns a channel's stream into pictures and sound and keeps both in step. Video goes through its
 * jitter buffer into the decoder, audio through m_sound alone. The two paths meet only in
 * callbacks: the video side asks for the sound's play position, and the sound side presets the
 * video's delay when the network changes.
 */
#include "engine/control/play_mix.h"

#include <algorithm>

#include "engine/video/nal_units.h"

namespace AVE {

CPlayMix::CPlayMix(int channel, CEngineReceivers& receivers, SideInfoSink sideInfo)
    : m_channel(channel), m_receivers(receivers), m_sideInfo(std::move(sideInfo)) {
    m_sideInfoReader.SetChannelIndex(channel);
    m_videoJitter.SetChannelIndex(channel);
    m_sound.SetChannelIndex(channel);
    m_decoder.SetChannelIndex(channel);

    m_videoJitter.SetAudioQuery([this]() -> std::optional<CVideoTimeline::Audio> {
        CVideoTimeline::Audio audio;
        int mode = 0;
        // Without a play position the timeline gets nullopt, not a time of unknown meaning.
        if (!m_sound.GetPlayPosition(&audio.time, &mode)) return std::nullopt;
        using Mode = CTimeScaleBuffer::Mode;
        // Fastest sets both flags, Faster only playsFaster, and any other mode neither.
        audio.catchesUp = mode == int(Mode::Fastest);
        audio.playsFaster = audio.catchesUp || mode == int(Mode::Faster);
        return audio;
    });
    m_sound.SetNetworkChangeDelegate([this](int delayMs) { m_videoJitter.PresetDelay(delayMs); });

    m_decoder.SetVideoSizeCallback(
        [this](int width, int height) { m_receivers.OnVideoSize(m_channel, width, height); });
    m_decoder.SetDecodedFrameCallback(
        [this](int, const MediaFrame& picture) { m_receivers.OnPicture(m_channel, picture); });
    m_decoder.SetSideInfoCallback([this](int, const MediaFrame& nalu) { OnSideInfo(nalu); });
}

void CPlayMix::AddTo(CModuleGraph& graph) {
    graph.Add(m_videoJitter);
    graph.Add(m_decoder);
    graph.Add(m_sound);
    // The sound has no join here; AudioInput and Sound offer its ends to whoever lays out the
    // rest.
    graph.Join(m_videoJitter, 0, m_decoder, 0);
}

void CPlayMix::OnSideInfo(const MediaFrame& nalu) {
    constexpr size_t kStartCode = 4;
    // The unit must begin with a four-byte start code; a shorter payload would break the
    // precondition of subspan.
    const auto unit = nalu.Payload().subspan(kStartCode);
    const bool h265 = nalu.format.codec == kCodecH265;
    // The sink gets the unit whole, start code included, and regardless of whether the reader
    // below delivers a message.
    if (CMediaSideInfo::HoldsMessage(unit, h265)) m_sideInfo(nalu);
    const bool delivers = h265 ? m_sideInfoReader.ParseSeiFiltered(unit, true, &m_message)
                               : m_sideInfoReader.ParseSei(unit, &m_message);
    // The pointer leads into m_message, which later units reuse, so it holds only for this call.
    if (delivers) m_receivers.OnMediaSide(m_channel, m_message.data(), int(m_message.size()));
}

// Fills only what the buffers and the decoder know; byte counts, heartbeats and the source type
// are left alone.
void CPlayMix::GetPlayOutStatus(PlayOutStatus& status) {
    const PlayoutStatistics sound = m_sound.GetPlayOutStat();
    // Copies without a bounds check: audioJitter needs at least as many entries as the histogram.
    std::ranges::copy(sound.targetHistogram, status.audioJitter);
    status.breakCount = sound.breakCount;
    status.totalCount = sound.playingTicks;
    status.audioJitterFrames = sound.outputBlocks;
    status.audioDecodedFrames = sound.decodedFrames;
    VideoDecodeStats video;
    m_decoder.GetDecodeStats(&video);
    const CPictureFlow& flow = m_videoJitter.Flow();
    status.videoJitterFrames = flow.Released();
    status.videoStalls = flow.Stalls();
    status.videoFreezes = flow.Freezes();
    status.videoDecodedFrames = video.pictures;
    status.width = video.width;
    status.height = video.height;
}

}  // namespace AVE
