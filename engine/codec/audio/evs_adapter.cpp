/*
 * Implements the EVS interface with Opus: constant-size mono packets of 20 ms, each opening with a
 * mark of kStandInMarkSize bytes. Encoding resamples the PCM if needed, encodes it behind the
 * space for the mark and then writes the mark. Decoding lets CStandInPackets open the packet first
 * and gives Opus what that returns, then resamples back. Each state keeps the caller's sample
 * rate, while Opus runs at CodecRate, and both sides must derive that rate in the same way.
 */
#include "engine/codec/audio/evs_adapter.h"

#include <opus/opus.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "engine/codec/audio/opus_decoder.h"
#include "engine/codec/audio/resampler.h"
#include "engine/codec/audio/stand_in_mark.h"

namespace {

using AVE::CResampler;
using AVE::kStandInMarkSize;

constexpr int kFramesPerSecond = 50;

// The bitrate used for the one asked for; 0 for a sample rate that EVS doesn't have.
int ChooseBitrate(int sampleRate, int bitrate) {
    // Keeps a bitrate that is on offer and replaces any other with the default of the rate, not
    // with the nearest: at 32000 Hz, 24400 stays but 60000 becomes 32000.
    const auto oneOf = [bitrate](std::initializer_list<int> offered, int otherwise) {
        return std::find(offered.begin(), offered.end(), bitrate) != offered.end() ? bitrate
                                                                                   : otherwise;
    };
    switch (sampleRate) {
        case 8000:
            return 8000;
        case 16000:
            return oneOf({13200}, 16400);
        case 32000:
            return oneOf({16400, 24400, 48000, 64000}, 32000);
        case 48000:
            return oneOf({32000, 64000, 96000, 128000}, 48000);
        default:
            return 0;
    }
}

// Opus has no 32000 Hz.
int CodecRate(int sampleRate) {
    return sampleRate == 32000 ? 48000 : sampleRate;
}

}  // namespace

struct evs_encoder {
    int sampleRate;
    // Size of a whole packet, mark included: 16400 bit/s give 16400 / 8 / 50 = 41 bytes.
    int frameBytes;
    CResampler toCodec;
    std::unique_ptr<OpusEncoder, decltype(&opus_encoder_destroy)> opus{nullptr,
                                                                       opus_encoder_destroy};
};

struct evs_decoder {
    int sampleRate;
    AVE::CStandInPackets packets{"EVS"};
    CResampler fromCodec;
    std::unique_ptr<OpusDecoder, decltype(&opus_decoder_destroy)> opus{nullptr,
                                                                       opus_decoder_destroy};
};

evs_encoder* evs_adapter_encoder_create(int sample_rate, int bitrate) {
    const int used = ChooseBitrate(sample_rate, bitrate);
    if (!used) return nullptr;
    const int rate = CodecRate(sample_rate);
    auto encoder = std::make_unique<evs_encoder>();
    encoder->sampleRate = sample_rate;
    encoder->frameBytes = used / 8 / kFramesPerSecond;
    encoder->toCodec.Setup(sample_rate, rate);
    encoder->opus.reset(opus_encoder_create(rate, 1, OPUS_APPLICATION_VOIP, nullptr));
    if (!encoder->opus) return nullptr;
    // The mark takes its share of the bitrate, so Opus gets what is left; otherwise its packets
    // would not fit beside the mark in frameBytes.
    opus_encoder_ctl(encoder->opus.get(),
                     OPUS_SET_BITRATE(used - kStandInMarkSize * 8 * kFramesPerSecond));
    // Constant bitrate, because the packet size has to follow from the bitrate alone.
    opus_encoder_ctl(encoder->opus.get(), OPUS_SET_VBR(0));
    return encoder.release();
}

int evs_adapter_encode_frame(evs_encoder* encoder, const int16_t* pcm, int samples, uint8_t* out,
                             int* bytes) {
    // Room is checked against the full packet size before anything is written to `out`.
    if (!encoder || samples != encoder->sampleRate / kFramesPerSecond ||
        *bytes < encoder->frameBytes)
        return -1;
    // Sized for the highest codec rate, 960 samples. Input at 32000 Hz brings 640, which become
    // 960 at 48000 Hz.
    int16_t frame[48000 / kFramesPerSecond];
    encoder->toCodec.Process(frame, pcm, samples);
    const int written =
        opus_encode(encoder->opus.get(), frame, CodecRate(encoder->sampleRate) / kFramesPerSecond,
                    out + kStandInMarkSize, encoder->frameBytes - kStandInMarkSize);
    if (written <= 0) return -1;
    AVE::WriteStandInMark(out);
    *bytes = written + kStandInMarkSize;
    return 0;
}

void evs_adapter_encoder_free(evs_encoder* encoder) {
    delete encoder;
}

// The bitrate does not shape the decoder. It only passes through ChooseBitrate, whose 0 rejects a
// sample rate that isn't offered.
evs_decoder* evs_adapter_decoder_create(int sample_rate, int bitrate) {
    if (!ChooseBitrate(sample_rate, bitrate)) return nullptr;
    const int rate = CodecRate(sample_rate);
    auto decoder = std::make_unique<evs_decoder>();
    decoder->sampleRate = sample_rate;
    decoder->fromCodec.Setup(rate, sample_rate);
    decoder->opus.reset(opus_decoder_create(rate, 1, nullptr));
    return decoder->opus ? decoder.release() : nullptr;
}

// Shared by normal decoding, concealment and recovery. A null packet makes Opus conceal;
// `redundant` 1 makes it decode the copy of the previous frame that the packet carries.
static int Decode(evs_decoder* decoder, const uint8_t* packet, int size, int redundant,
                  int16_t* pcm, int* samples) {
    const int wanted = decoder->sampleRate / kFramesPerSecond;
    if (*samples < wanted) return -1;
    int16_t frame[48000 / kFramesPerSecond];
    const int length = CodecRate(decoder->sampleRate) / kFramesPerSecond;
    // A negative error fails here, and so does a packet of another duration, since exactly 20 ms
    // must come out for the resampler.
    if (opus_decode(decoder->opus.get(), packet, size, frame, length, redundant) != length)
        return -1;
    decoder->fromCodec.Process(pcm, frame, length);
    *samples = wanted;
    return 0;
}

int evs_adapter_decode_frame(evs_decoder* decoder, const uint8_t* packet, int size, int16_t* pcm,
                             int* samples) {
    if (!decoder) return -1;
    // A missing packet can be concealed only once AnyOpened reports true; before that the result
    // is -1.
    if (!packet || size <= 0)
        return decoder->packets.AnyOpened() ? Decode(decoder, nullptr, 0, 0, pcm, samples) : -1;
    const auto own = decoder->packets.Open(packet, size);
    return own.empty() ? -1 : Decode(decoder, own.data(), int(own.size()), 0, pcm, samples);
}

int evs_adapter_decode_partial_copy(evs_decoder* decoder, const uint8_t* next, int size,
                                    int16_t* pcm, int* samples) {
    if (!decoder) return -1;
    const auto own = decoder->packets.Open(next, size);
    // Without this test Opus would conceal instead of failing when the packet has no redundant
    // copy, and the caller would take that for a recovered frame.
    if (!AVE::OpusPacketHasFec(own.data(), int(own.size()))) return -1;
    return Decode(decoder, own.data(), int(own.size()), 1, pcm, samples);
}

// The members release the Opus state and the resampler; null is allowed, as `delete` ignores it.
void evs_adapter_decoder_free(evs_decoder* decoder) {
    delete decoder;
}
