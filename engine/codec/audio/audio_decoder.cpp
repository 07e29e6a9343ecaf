/*
 * Maps a stream's format code to a decoder identifier, builds the decoder for it and holds the
 * defaults that codec classes may override. The result of IdFor is meant for Create, where a code
 * without a decoder arrives as -1 and ends in a logged failure and a null pointer. Decoders report
 * a successful output through Produced, which keeps its format for GetOutputFormat.
 */
#include "engine/codec/audio/audio_decoder.h"

#include "engine/codec/audio/aac_decoder.h"
#include "engine/codec/audio/evs_decoder.h"
#include "engine/codec/audio/mp3_decoder.h"
#include "engine/codec/audio/opus_decoder.h"
#include "engine/codec/audio/silk_decoder.h"
#include "engine/framework/log.h"
#include "engine/framework/media_format.h"

namespace AVE {

// EVS has one identifier for each bitrate because the format code is what tells the bitrate;
// Create turns the identifier back into the number.
int CAudioDecoder::IdFor(int codec) {
    switch (codec) {
        case kCodecSilk:
            return kSilk;
        case kCodecAac:
            return kAac;
        case kCodecEvs32000:
            return kEvs32000;
        case kCodecEvs64000:
            return kEvs64000;
        case kCodecEvs24400:
            return kEvs24400;
        case kCodecEvs16400:
            return kEvs16400;
        case kCodecOpus:
            return kOpus;
        case kCodecMp3:
            return kMp3;
        default:
            return -1;
    }
}

std::unique_ptr<CAudioDecoder> CAudioDecoder::Create(int id, int sampleRate, int channels) {
    Log("[INFO] AudioDecoder Create audio decoder :%d samplerate:%d channel:%d.\n", id, sampleRate,
        channels);
    switch (id) {
        case kAac:
            return std::make_unique<CAacDecoder>();
        case kSilk:
            return std::make_unique<CSilkDecoder>(sampleRate);
        case kEvs32000:
            return std::make_unique<CEvsDecoder>(sampleRate, 32000);
        case kEvs64000:
            return std::make_unique<CEvsDecoder>(sampleRate, 64000);
        case kEvs24400:
            return std::make_unique<CEvsDecoder>(sampleRate, 24400);
        case kEvs16400:
            return std::make_unique<CEvsDecoder>(sampleRate, 16400);
        case kOpus:
            return std::make_unique<COpusDecoder>(sampleRate, channels);
        case kMp3:
            return std::make_unique<CMp3Decoder>();
    }
    LogError("[ERROR] AudioDecoder Create audio decoder failed:%d.\n", id);
    return nullptr;
}

int CAudioDecoder::SetConfig(const uint8_t*, int) {
    return -1;
}

int CAudioDecoder::RecoverLostPacket(const uint8_t*, int, int, int16_t*, int* bytes,
                                     AudioPcmInfo*) {
    *bytes = 0;
    // Not -1: nothing was rebuilt, but nothing failed either.
    return 1;
}

// Before the first successful output this gives the zeros that m_format starts with, and still
// returns 0.
int CAudioDecoder::GetOutputFormat(AudioPcmInfo* info) const {
    *info = m_format;
    return 0;
}

// To be called on success only, so that a failed packet leaves the format of the last good output
// in place.
int CAudioDecoder::Produced(const AudioPcmInfo& format, int* bytes, AudioPcmInfo* info) {
    m_format = format;
    *bytes = format.bytes;
    if (info) *info = format;
    return 0;
}

}  // namespace AVE
