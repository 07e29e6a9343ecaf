#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <vector>

#include "engine/framework/module_base.h"

namespace AVE {

// Gathers PCM into whole codec frames and sends each encoded frame to `output`, with the time of
// its first sample and of its arrival. The input must have the encoder's own rate and channel
// count, which Init settles and need not be the ones asked for. An encoder belongs to one thread at
// a time.
class CAudioEncoder {
public:
    enum Id { kHeAac = 0, kAac = 1, kSilk = 2, kEvs = 3, kOpus = 4, kMp3 = 5 };

    // Null for any other identifier.
    static std::unique_ptr<CAudioEncoder> Create(int id);
    // Bit/s that the codec takes. Returns the maximum.
    static int GetBitrateRange(int id, int* minimum, int* maximum);

    virtual ~CAudioEncoder() = default;

    // Set it before Init. A frame's payload is valid during the call only.
    ModulePin output;

    // Opens the codec and sends its format. False: the encoder produces nothing until an Init
    // succeeds.
    bool Init(int sampleRate, int channels, int bitrate);
    // PCM, signed 16-bit and interleaved, in plane 0. With `discontinuous`, frames without voice
    // leave as frames without payload.
    void Encode(const MediaFrame& input, bool discontinuous);
    // Sends what the codec still holds of the input, the last frame filled up with silence.
    // The encoder needs an Init before it encodes again.
    void Finish();
    // 0 sends the format again; other codes do nothing.
    void HandleCommand(int code);
    // Clamped to the codec's range; holds from the next frame on.
    virtual void SetBitrate(int bitrate) = 0;
    virtual void SetPacketLossPercent(int /*percent*/) {}
    // Drops the input that has not come out yet. Returns the bytes that don't fill a frame.
    int ResetInput();

    int GetCodecId() const { return m_id; }
    int GetSampleRate() const { return m_sampleRate; }
    int GetChannels() const { return m_channels; }
    int GetBitrate() const { return m_bitrate; }

protected:
    CAudioEncoder(int id, int codec, int sampleRate, int channels, int bitrate)
        : m_id(id),
          m_codec(codec),
          m_sampleRate(sampleRate),
          m_channels(channels),
          m_bitrate(bitrate) {}

    // Opens the codec for the rate, channels and bitrate asked for, and writes the fields below
    // with what it settled on.
    virtual bool Open(int sampleRate, int channels, int bitrate) = 0;
    virtual bool IsOpen() const = 0;
    // One frame in; the next encoded frame out, empty when the codec holds it back.
    // False: the frame is lost. The encoder has logged it.
    virtual bool EncodeFrame(const int16_t* pcm, std::span<const uint8_t>* encoded) = 0;
    // What stands as configuration in the format.
    virtual std::span<const uint8_t> Config() const { return {}; }

    void SendOutputFormat();
    // After a change of codec settings: frames held back by the codec are gone.
    void ForgetDelayedFrames() { m_inCodec.clear(); }

    int m_id;
    int m_codec;  // format code
    int m_sampleRate;
    int m_channels;
    int m_bitrate;
    int m_frameSamples = 0;  // per channel
    int m_leadSamples = 0;   // by which the first encoded frame begins before the first input
    bool m_isPause = false;  // what is encoded now is only to keep the codec going
    int m_hangover = 1;      // silent frames that are still encoded after a voiced one

private:
    struct FrameInCodec {
        int64_t dts;
        int64_t arrivalMs;
        int voice;
        bool discard;
    };
    void EncodeBuffered(const MediaFrame& input, int64_t dts, bool discontinuous);
    // False: the frame is lost.
    bool EncodeOne(const MediaFrame& input, const int16_t* pcm, const FrameInCodec& frame);
    int64_t Duration(int64_t samples) const { return samples * 10000000 / m_sampleRate; }

    std::vector<int16_t> m_input;  // what does not fill a frame yet
    int m_inputVoice = 0;
    MediaFrameHeader m_lastInput;
    int64_t m_inputEnd = 0;  // the time behind the last input
    std::vector<int16_t> m_silence;
    int m_hangoverLeft = 0;
    std::deque<FrameInCodec> m_inCodec;
};

}  // namespace AVE
