// Turns the audio and video tags of an FLV stream into frames and formats.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/codec/audio/audio_decoder.h"
#include "engine/framework/log_limit.h"
#include "engine/framework/module_base.h"
#include "engine/framework/net_source.h"
#include "engine/framework/timed_limit.h"

namespace AVE {

// Sends AAC and MP3 frames as they are, H.264 and H.265 with start codes and with their parameter
// sets as a frame of its own ahead of the first picture. Malformed tags are logged and dropped.
// Tags come on the source's network thread; SetActive on the engine's.
class CFlvDemuxer {
public:
    // The callbacks are those of the source, read at every tag.
    CFlvDemuxer(NetSourceStatus& status, const NetSourceCallbacks& callbacks)
        : m_status(status), m_callbacks(callbacks) {}

    void SetChannelIndex(int index) { m_channel = index; }
    // 0 video, 1 audio; -1 for another index.
    int SetOutputPin(int index, const ModulePin& pin);
    const ModulePin& AudioPin() const { return m_audio.pin; }
    const ModulePin& VideoPin() const { return m_video.pin; }

    // For a new play, while the network thread stands.
    void Reset();
    // The stream's tags follow: begins with formats and parameter sets again.
    void OnPlayStarted();
    void OnPlayEnded() { m_playing = false; }
    bool IsPlaying() const { return m_playing; }

    // Switches a medium off or on. After a gap the modules behind start afresh. False: no change.
    bool SetActive(CNetSource::Medium medium, bool active);

    // The payload of a tag; a video tag's is changed.
    void OnAudioTag(uint8_t* data, int length, uint32_t timeMs);
    void OnVideoTag(uint8_t* data, int length, uint32_t timeMs);

private:
    struct Output {
        ModulePin pin;
        std::atomic<bool> active{true};
        std::atomic<bool> endPending{false};  // tell the modules behind about a gap
    };
    // A tag's 32-bit time, continued beyond its wrap.
    int64_t Extend(uint32_t timeMs);
    bool Begin(Output& output);

    void OutputAudio(int soundFormat, std::span<uint8_t> data, int64_t timeMs);
    bool MakeAudioFormat(int soundFormat, int rateIndex, std::span<const uint8_t> data,
                         MediaFormat& format);
    void OnAudioChanged() { m_audioFormatPending = m_audioChanged = true; }
    bool AcceptAudioChange();
    bool SelectDecoder(int32_t codec, int decoder);
    void StoreAudioConfig(std::span<const uint8_t> config);

    int ConvertNalus(std::span<uint8_t> data, int64_t dtsMs, int64_t ptsMs, bool key,
                     bool& sideInfo);
    int OutputVideo(std::span<uint8_t> data, int64_t dtsMs, int64_t ptsMs, uint32_t flags);

    NetSourceStatus& m_status;
    const NetSourceCallbacks& m_callbacks;
    int m_channel = -1;
    std::atomic<bool> m_playing{false};

    bool m_anyTime = false;
    int64_t m_lastTimeMs = 0;

    Output m_audio;
    uint64_t m_plays = 0;  // tags AAC frames, so that receivers see a new play
    uint16_t m_audioSequence = 0;
    int64_t m_lastAudioMs = 0;
    bool m_audioFormatPending = true;
    bool m_audioChanged = false;  // and nobody behind knows yet
    // Whenever the sound's format changes, codecs are opened here and behind.
    CTimedLimit m_audioChanges{20, std::chrono::seconds(5)};
    CLogLimit m_audioRefusals;
    int m_soundFormat = -1;
    int m_soundType = -1;
    std::vector<uint8_t> m_audioConfig;  // of AAC; empty until the play brings it
    int m_loggedConfigs = 0;
    int32_t m_audioCodec = 0;
    std::unique_ptr<CAudioDecoder> m_decoder;  // learns an audio stream's shape

    Output m_video;
    int32_t m_videoCodec = 0;
    bool m_videoConfigPending = true;
    std::vector<uint8_t> m_parameterSets;
};

}  // namespace AVE
