#pragma once

#include <cstdint>

// The EVS speech codec as the engine uses it: mono, one 20 ms frame a call, states that belong to
// one thread.
//
// No EVS codec can be had as a package, so Opus stands in for it: frames have the size that EVS
// gives them at each bitrate, and what this encodes it also decodes, but REAL EVS PACKETS ARE
// REFUSED, nor does a real EVS decoder understand these. To put the 3GPP codec in, replace
// evs_adapter.cpp.
extern "C" {

struct evs_encoder;
struct evs_decoder;

// Null for a sample rate other than 8000, 16000, 32000 and 48000. A bitrate that the rate doesn't
// offer becomes one that it does.
evs_encoder* evs_adapter_encoder_create(int sample_rate, int bitrate);
// Room in bytes in, bytes written out. -1 when the frame doesn't fit or isn't 20 ms long.
int evs_adapter_encode_frame(evs_encoder* encoder, const int16_t* pcm, int samples, uint8_t* out,
                             int* bytes);
void evs_adapter_encoder_free(evs_encoder* encoder);

evs_decoder* evs_adapter_decoder_create(int sample_rate, int bitrate);
// Room in samples in, samples written out. An empty packet is concealed. -1 when less than 20 ms
// fit or the packet is broken.
int evs_adapter_decode_frame(evs_decoder* decoder, const uint8_t* packet, int size, int16_t* pcm,
                             int* samples);
// The frame before `next`, from what `next` repeats of it.
int evs_adapter_decode_partial_copy(evs_decoder* decoder, const uint8_t* next, int size,
                                    int16_t* pcm, int* samples);
void evs_adapter_decoder_free(evs_decoder* decoder);
}
