/*
 * Encodes PCM to HE-AAC with the fdk-aac library, as raw access units. Open sets up the library
 * and reads back the frame length, delay and stream configuration, which the base class needs to
 * cut its input, correct the times and announce the format. EncodeFrame then passes one frame of
 * that length at a time and may get nothing back while the library still gathers input.
 */
#include "engine/codec/audio/he_aac_encoder.h"

#include <fdk-aac/aacenc_lib.h>

#include "engine/codec/audio/aac_encoder.h"
#include "engine/framework/log.h"

namespace AVE {

// The library wants the address of a handle, which it sets to null; here that is just the local
// copy.
void CHeAacEncoder::Closer::operator()(AACENCODER* encoder) const {
    aacEncClose(&encoder);
}

CHeAacEncoder::CHeAacEncoder() : CAudioEncoder(kHeAac, kCodecAac, 44100, 1, 48000) {
    // Two silent frames are still encoded after a voiced one, instead of the one that the base
    // class sets.
    m_hangover = 2;
}
CHeAacEncoder::~CHeAacEncoder() = default;

// On an open encoder the library gets the new value at once. Before that only the field changes,
// and Open replaces it with its own argument.
void CHeAacEncoder::SetBitrate(int bitrate) {
    bitrate = ClampAacBitrate(bitrate);
    Log("[Info] enc -- CAACEncoder set bitrate:%d---%d\n", m_bitrate, bitrate);
    m_bitrate = bitrate;
    if (m_encoder &&
        aacEncoder_SetParam(m_encoder.get(), AACENC_BITRATE, UINT(bitrate)) != AACENC_OK)
        LogError("Unable to set aac bitrate:%d.\n", bitrate);
}

bool CHeAacEncoder::Open(int sampleRate, int channels, int bitrate) {
    // Released first, so a failure further down leaves no encoder behind.
    m_encoder.reset();
    if (channels < 1 || channels > 6) {
        LogError("Unsupported WAV channels %d\n", channels);
        return false;
    }
    m_channels = channels;
    // 8000 Hz is replaced by 44100, so the caller must ask GetSampleRate which rate the input
    // needs.
    m_sampleRate = sampleRate == 8000 ? 44100 : sampleRate;
    m_bitrate = ClampAacBitrate(bitrate);

    HANDLE_AACENCODER created = nullptr;
    if (aacEncOpen(&created, 0, UINT(channels)) != AACENC_OK) {
        LogError("Unable to initialize the encoder\n");
        return false;
    }
    // Owns the handle from here on, so each early return below closes it.
    std::unique_ptr<AACENCODER, Closer> encoder(created);
    // Raw transport puts no headers into the packets, so a receiver depends on the configuration
    // read out below. Channel order 1 means the order used in WAV files.
    const struct {
        AACENC_PARAM name;
        int value;
        const char* failure;
    } params[] = {
        {AACENC_AOT, AOT_SBR, "Unable to set the AOT\n"},
        {AACENC_SAMPLERATE, m_sampleRate, "Unable to set the sample rate\n"},
        {AACENC_CHANNELMODE, channels, "Unable to set the channel mode\n"},
        {AACENC_CHANNELORDER, 1, "Unable to set the channel order\n"},
        {AACENC_BITRATE, m_bitrate, "Unable to set the bitrate\n"},
        {AACENC_TRANSMUX, TT_MP4_RAW, "Unable to set the ADTS transmux\n"},
        {AACENC_SIGNALING_MODE, 0, "Unable to set the signaling mode\n"},
        {AACENC_AFTERBURNER, 1, "Unable to set the afterburner mode\n"},
    };
    for (const auto& param : params) {
        if (aacEncoder_SetParam(encoder.get(), param.name, UINT(param.value)) == AACENC_OK)
            continue;
        LogError("%s", param.failure);
        return false;
    }
    AACENC_InfoStruct info{};
    // A call without buffers makes the library apply the parameters. It has to come before
    // aacEncInfo, whose values depend on them.
    if (aacEncEncode(encoder.get(), nullptr, nullptr, nullptr, nullptr) != AACENC_OK ||
        aacEncInfo(encoder.get(), &info) != AACENC_OK) {
        LogError("Unable to initialize the encoder\n");
        return false;
    }
    m_frameSamples = int(info.frameLength);
    // The base class subtracts this from the packet times, since the output lags the input by the
    // encoder's delay.
    m_leadSamples = int(info.nDelay);
    m_config.assign(info.confBuf, info.confBuf + info.confSize);
    m_encoded.resize(info.maxOutBufBytes);
    // Taken over only after every step has succeeded, so m_encoder never holds a half-configured
    // encoder.
    m_encoder = std::move(encoder);
    return true;
}

bool CHeAacEncoder::EncodeFrame(const int16_t* pcm, std::span<const uint8_t>* encoded) {
    // The library's descriptions of buffers are lists, of one here.
    const auto describe = [](void*& data, int& id, int& bytes, int& elementBytes) {
        // The description stores addresses, hence the references: the variables must outlive the
        // call to aacEncEncode.
        return AACENC_BufDesc{1, &data, &id, &bytes, &elementBytes};
    };
    void* in = const_cast<int16_t*>(pcm);
    int inId = IN_AUDIO_DATA;
    int inBytes = m_frameSamples * m_channels * int(sizeof(int16_t));
    int inElement = sizeof(int16_t);
    void* out = m_encoded.data();
    int outId = OUT_BITSTREAM_DATA;
    int outBytes = int(m_encoded.size());
    int outElement = 1;
    const AACENC_BufDesc input = describe(in, inId, inBytes, inElement);
    const AACENC_BufDesc output = describe(out, outId, outBytes, outElement);
    // Counts the samples of all channels together: 2048 per channel in stereo are 4096, or 8192
    // bytes in inBytes.
    const AACENC_InArgs inArgs{.numInSamples = m_frameSamples * m_channels};
    // If numOutBytes stays 0, the span is empty, which EncodeOne reads as a frame held back and
    // not as an error.
    AACENC_OutArgs outArgs{};
    const AACENC_ERROR error = aacEncEncode(m_encoder.get(), &input, &output, &inArgs, &outArgs);
    if (error != AACENC_OK) {
        LogError("[Error] enc -- encorder error: 0x%x.\n", unsigned(error));
        return false;
    }
    *encoded = {m_encoded.data(), size_t(outArgs.numOutBytes)};
    return true;
}

}  // namespace AVE
