/*
 * Converts blocks of 16-bit PCM between sample rates and between mono and stereo, and turns a
 * volume into a gain. PcmConvert() sizes its output with PcmConvertedBytes(), splits the input
 * into planes of one channel, resamples each with its own state and joins them again. For mono
 * output the channels are mixed first, so one resampler is enough.
 */
#include "engine/audio/pcm_utils.h"

#include <cmath>

namespace AVE {

int ResamplerPair::SetRates(int inRate, int outRate) {
    // The bitwise or sets up both channels even if the first one fails, and a failure of either
    // makes the result nonzero.
    return channel[0].Setup(inRate, outRate) | channel[1].Setup(inRate, outRate);
}

int PcmConvertedBytes(int inBytes, int inRate, int inChannels, int outRate, int outChannels) {
    const auto valid = [](int rate, int channels) {
        return rate > 0 && rate <= CResampler::kMaxRate && (channels == 1 || channels == 2);
    };
    if (inBytes <= 0 || !valid(inRate, inChannels) || !valid(outRate, outChannels)) return 0;
    // Shifting by the channel count divides by the 2 or 4 bytes of a frame. 640 bytes of mono at
    // 16000 Hz are 320 frames, thus 960 at 48000 Hz and 3840 bytes in stereo. The product needs 64
    // bits.
    return int(int64_t{inBytes >> inChannels} * outRate / inRate) << outChannels;
}

int PcmConvert(ResamplerPair& state, const int16_t* in, int inBytes, int inRate, int inChannels,
               int16_t* out, int* outBytes, int outRate, int outChannels) {
    const int needed = PcmConvertedBytes(inBytes, inRate, inChannels, outRate, outChannels);
    const int room = *outBytes;
    *outBytes = 0;
    if (needed == 0 || needed > room || state.SetRates(inRate, outRate) != 0) return -1;

    const int inFrames = inBytes >> inChannels;
    const int outFrames = needed >> outChannels;
    *outBytes = needed;
    state.plane.resize(inFrames);
    int16_t* plane = state.plane.data();
    if (outChannels == 1) {
        int planeBytes = inFrames * 2;
        if (inChannels == 2) PcmStereoToMono(in, inBytes, plane, &planeBytes);
        return state.channel[0].Process(out, inChannels == 2 ? plane : in, inFrames);
    }

    for (int c = 0; c < inChannels; ++c) {
        for (int i = 0; i < inFrames; ++i) plane[i] = in[i * inChannels + c];
        state.converted[c].resize(outFrames);
        if (state.channel[c].Process(state.converted[c].data(), plane, inFrames) != 0) return -1;
    }
    const int16_t* left = state.converted[0].data();
    // For mono input this is the left plane again, so both sides get the same sound.
    const int16_t* right = state.converted[inChannels - 1].data();
    for (int i = 0; i < outFrames; ++i) {
        out[2 * i] = left[i];
        out[2 * i + 1] = right[i];
    }
    return 0;
}

int PcmStereoToMono(const int16_t* in, int inBytes, int16_t* out, int* outBytes) {
    const int frames = inBytes / 4;
    if (*outBytes < inBytes / 2) return -1;
    // The sum is an int and can't overflow. The shift rounds down: -1 and 0 give -1.
    for (int i = 0; i < frames; ++i) out[i] = int16_t((in[2 * i] + in[2 * i + 1]) >> 1);
    *outBytes = inBytes / 2;
    return 0;
}

int PcmMonoToStereo(const int16_t* in, int inBytes, int16_t* out, int* outBytes) {
    if (*outBytes < inBytes * 2) return -1;
    // From the end: the output may lie over the input.
    for (int i = inBytes / 2 - 1; i >= 0; --i) out[2 * i] = out[2 * i + 1] = in[i];
    *outBytes = inBytes * 2;
    return 0;
}

int VolumeToGain(int& volume) {
    if (volume < 0) volume = 0;
    if (volume == 0) return 0;

    // Single precision throughout: the gains are compared with stored ones.
    float exponent = 0.6f;
    if (volume > 200) {
        volume = 200;
    } else {
        // The pieces of the curve meet: 20 gives -27 dB and 50 gives -15 dB by either formula, 100
        // gives 0 dB. 200 gives 12 dB, which is the exponent 0.6 used above it.
        const float x = float(volume) * 0.01f;
        float db;
        if (x > 1.0f)
            db = (x - 1.0f) * 12.0f;
        else if (x > 0.5f)
            db = (x - 1.0f) * 30.0f;
        else if (x > 0.2f)
            db = x * 40.0f - 35.0f;
        else
            db = x * 65.0f - 40.0f;
        exponent = db / 20.0f;
    }
    // At 200 this is about 32600, which still fits into 16 bits with sign.
    return int(std::pow(10.0f, exponent) * 8191.0f);
}

}  // namespace AVE
