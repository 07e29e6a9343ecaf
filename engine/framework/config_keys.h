// Every key of the configuration texts "key=value", with what holds while it isn't set. The
// application sets them through SetConfig(); what the engine needs of others it sets itself.
#pragma once

#include <string_view>

namespace AVE {

template <class T>
struct ConfigKey {
    std::string_view name;
    T otherwise;
};
using IntKey = ConfigKey<int>;
using BoolKey = ConfigKey<bool>;  // only the text "false" is false
using TextKey = ConfigKey<std::string_view>;

namespace config {

// Service and plays. These two are the AV layer's.
inline constexpr TextKey kInitDomainName{"init_domain_name", ""};  // "host:port" of another service
inline constexpr BoolKey kPlayLoopRetry{"play_loop_retry", false};  // only "true" is true

// Channels and transport.
inline constexpr IntKey kMaxChannels{"max_channels", 56};
inline constexpr IntKey kClientProtocolVersion{"client_protocol_version", 0};

// Played sound and pictures.
inline constexpr IntKey kAudioBreakThresholdMs{"audio_jitter_break_threshold_ms", -1};
inline constexpr IntKey kVideoBreakThresholdMs{"video_jitter_break_threshold_ms", 500};
inline constexpr IntKey kJitterBreakVersion{"jitter_break_version", 0};
inline constexpr IntKey kNetFirstFrameVersion{"net_first_frame_version", 0};
inline constexpr BoolKey kUltraLowLatency{"ultra_low_latency", false};
inline constexpr BoolKey kDecodeSilence{"decode_silence_audio", true};
inline constexpr BoolKey kDropTinyPictures{"drop_16_16_frame", true};

// Encoded sound and pictures.
inline constexpr TextKey kAudioProfile{"audio_profile", "high"};  // medium, low, verylow
inline constexpr IntKey kAudioEncoderBitrate{"audio_encoder_bitrate", 48000};
inline constexpr IntKey kAudioEncoderSampleRate{"audio_encoder_fs", 44100};
inline constexpr TextKey kAppName{"app_name", ""};

// Records.
inline constexpr IntKey kMuxerWriteLimit{"muxer_write_limit", 0};  // bytes; 0: the muxer's own
inline constexpr BoolKey kRecordSideInfo{"record_media_side_info", true};
// The same key where the mix asks whether a record of sound gets a video track for them.
inline constexpr BoolKey kMixedSideInfoTrack{"record_media_side_info", false};
inline constexpr BoolKey kDropMutedAudio{"record_drop_mute_audio", false};
inline constexpr TextKey kSideInfoFilter{"unregister_sei_filter", ""};

}  // namespace config
}  // namespace AVE
