#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/audio/pcm_utils.h"
#include "engine/codec/audio/audio_encoder.h"
#include "engine/framework/module_base.h"

namespace AVE {

// Encodes PCM for a record, in the encoder's own sample rate and channel count. Input that is
// encoded already passes through. Every record gets a fresh encoder, so that it starts with its
// format and with nothing of the record before.
//
// The input runs on the thread of the module upstream. The setters run on the thread that drives
// the engine and hold from the next frame on.
class CEnc : public CModuleBase {
public:
    CEnc();

    ModulePin GetInputPin(int index) override;
    // 0 receives everything; 1 stays silent.
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Uninit() override;

    // `codecId` is one of CAudioEncoder::Id.
    int SetCodecId(int codecId, int channels);
    int GetCodecId() const { return m_settings.load().codecId; }
    int SetBitrate(int bitrate);
    // What the encoder uses, which need not be what was asked for; before it knows, the latter.
    int GetBitrate() const { return m_bitrate; }
    // A record starts or ends. While off, PCM is dropped.
    int ActiveStream(bool on);

private:
    struct Settings {
        int16_t codecId = CAudioEncoder::kHeAac;
        int16_t channels = 1;
        int32_t bitrate = 0;
    };
    static_assert(std::atomic<Settings>::is_always_lock_free);

    void ReadSampleRate();
    int OnCommand(const ModuleCommand& command);
    int OnData(MediaFrame& frame);
    int OnFormat(const MediaFormat& format);
    int OnEncodedFormat(const MediaFormat& format);
    // False: no encoder for these settings. It is tried again for the next record or codec.
    bool EnsureEncoder();
    bool CreateEncoder();
    int Encode(const MediaFrame& frame);

    ModulePin m_output;
    std::atomic<Settings> m_settings;
    std::atomic<int> m_bitrate;
    std::atomic<bool> m_active{false};
    std::atomic<bool> m_recordStarts{true};

    // Of the input's thread:
    std::unique_ptr<CAudioEncoder> m_encoder;
    Settings m_applied;
    int m_sampleRate = 0;
    int m_inCodec = kCodecPcm;
    int m_inRate = 48000;
    int m_inChannels = 1;
    ResamplerPair m_converter;
    std::vector<int16_t> m_converted;
};

}  // namespace AVE
