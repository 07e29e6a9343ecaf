/*
 * Encodes PCM to constant-bitrate MP3 with LAME. Open and SetBitrate settle the parameters in the
 * members, and OpenLame builds an encoder from them, so a new bitrate means a new encoder.
 * OpenLame also sets the frame size that EncodeFrame then reads from pcm for each channel.
 */
#include "engine/codec/audio/mp3_encoder.h"

#include <lame/lame.h>

#include <algorithm>
#include <string>

#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"

namespace AVE {
namespace {

// Samples by which any decoder delays what it puts out; LAME tells only its own part.
constexpr int kDecoderDelay = 529;

int ClampBitrate(int bitrate) {
    const int clamped = std::clamp(bitrate, 32000, 192000);
    if (clamped != bitrate)
        LogWithLevel(1, "[Warning] enc -- CMP3Encoder support bitrate[32k---192k]\n");
    return clamped;
}

int ProfileSampleRate(int otherwise) {
    const std::string profile = GetEngineConfig().Get(config::kAudioProfile);
    if (profile == "high") return 44100;
    if (profile == "medium") return 16000;
    if (profile == "low") return 8000;
    return otherwise;
}

}  // namespace

void CMp3Encoder::Deleter::operator()(lame_global_struct* lame) const {
    lame_close(lame);
}

CMp3Encoder::CMp3Encoder() : CAudioEncoder(kMp3, kCodecMp3, 44100, 1, 48000) {
    m_hangover = 2;
}

void CMp3Encoder::SetBitrate(int bitrate) {
    bitrate = ClampBitrate(bitrate);
    // An unchanged bitrate must leave here, or the running encoder would be replaced for nothing.
    if (bitrate == m_bitrate) return;
    m_bitrate = bitrate;
    if (!m_lame) return;
    // The frames still inside the old encoder are lost with it, so this comes before OpenLame
    // replaces it.
    ForgetDelayedFrames();
    OpenLame();
}

bool CMp3Encoder::Open(int sampleRate, int channels, int bitrate) {
    // Dropped first, so that a refused channel count leaves IsOpen false and not an encoder with
    // the old format.
    m_lame.reset();
    m_bitrate = ClampBitrate(bitrate);
    if (channels < 1 || channels > 2) return false;
    m_channels = channels;
    m_sampleRate = ProfileSampleRate(sampleRate);
    return OpenLame();
}

bool CMp3Encoder::OpenLame() {
    m_lame.reset(lame_init());
    if (!m_lame) return false;
    lame_t lame = m_lame.get();
    lame_set_in_samplerate(lame, m_sampleRate);
    // Set explicitly, since LAME may otherwise pick a lower output rate to suit the bitrate.
    lame_set_out_samplerate(lame, m_sampleRate);
    lame_set_num_channels(lame, m_channels);
    lame_set_mode(lame, m_channels == 2 ? STEREO : MONO);
    lame_set_VBR(lame, vbr_off);
    // LAME counts in kbit/s: 48000 becomes 48, and a remainder below 1000 is cut off.
    lame_set_brate(lame, m_bitrate / 1000);
    lame_set_quality(lame, 5);
    lame_set_write_id3tag_automatic(lame, 0);
    // The Xing/LAME tag would be an extra frame without sound at the start of the stream.
    lame_set_bWriteVbrTag(lame, 0);
    // With the bit reservoir a frame may keep part of its data in earlier ones; without it, losing
    // one packet does not take data from the next.
    lame_set_disable_reservoir(lame, 1);
    if (lame_init_params(lame) < 0) {
        m_lame.reset();
        return false;
    }
    m_frameSamples = lame_get_framesize(lame);
    // Silence ahead of the first real sample once decoded: with LAME's usual delay of 576 it is
    // 576 + 529 = 1105 samples.
    m_leadSamples = lame_get_encoder_delay(lame) + kDecoderDelay;
    return true;
}

bool CMp3Encoder::EncodeFrame(const int16_t* pcm, std::span<const uint8_t>* encoded) {
    auto* samples = const_cast<int16_t*>(pcm);
    const int room = int(m_encoded.size());
    // The frame size counts samples per channel, also for interleaved stereo. Mono passes the same
    // samples as left and right.
    const int bytes =
        m_channels == 2
            ? lame_encode_buffer_interleaved(m_lame.get(), samples, m_frameSamples,
                                             m_encoded.data(), room)
            : lame_encode_buffer(m_lame.get(), pcm, pcm, m_frameSamples, m_encoded.data(), room);
    if (bytes > 0) *encoded = {m_encoded.data(), size_t(bytes)};
    // 0 bytes is no error: LAME is still collecting input, and *encoded stays as the caller set
    // it.
    return bytes >= 0;
}

}  // namespace AVE
