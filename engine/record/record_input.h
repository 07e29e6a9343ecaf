#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

#include "engine/framework/module_base.h"
#include "engine/framework/timed_limit.h"
#include "engine/record/audio_transcoder.h"
#include "engine/record/record_audio_jitter.h"
#include "engine/record/video_frame_reader.h"
#include "engine/video/video_jitter_core.h"

namespace AVE {

// Stands between a play channel's source and its recorder, and makes of the stream what a file can
// hold: audio in order and in the record's codec, and video frames with length-prefixed NAL units
// from a key frame with its parameter sets on. Their time stamps stay the stream's. The recorder is
// told when the stream begins anew.
//
// Inputs: 0 audio, 1 video. Outputs: 0 video, 1 audio.
// Frames arrive on the source's thread, everything else is called on the engine's. The delegates
// but the one for side information are called under the parser's lock: they may ask for the
// picture's size, but neither start or stop the parser nor wait for another thread.
class CRtpParser : public CModuleBase {
public:
    // `data` begins with the kind of the side information, a 32-bit big-endian number.
    using MediaSideDelegate = MemberDelegate<void(int channel, const uint8_t* data, int length)>;
    // Non-zero: the record holds another AAC configuration, so the stream must be transcoded.
    using AudioConfigCheck = MemberDelegate<int(const uint8_t* config, int length)>;
    using VideoSizeDelegate = MemberDelegate<void(int width, int height)>;

    CRtpParser();

    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Init() override;
    // Pictures begin with a key frame. While stopped, frames are dropped.
    int Start() override;
    int Stop() override;
    int Uninit() override;

    // `isWanted` spares the work while nobody would hear of it.
    void SetMediaSideCallback(int channelIndex, MediaSideDelegate callback,
                              MemberDelegate<bool()> isWanted = {});
    void SetAudioFormatQuery(CAudioTranscoder::FormatQuery query);
    void SetAudioConfigCheck(AudioConfigCheck check);
    void SetVideoSizeCallback(VideoSizeDelegate callback);
    // An identifier of CAudioEncoder: kMp3 makes the record's audio MP3, any other AAC.
    void SetRecordAudioCodec(int encoderId);
    // 0; the size is 0 x 0 until known.
    int GetVideoSize(int* width, int* height) const;

private:
    // Locks the parser, and hands out side information once it is free again: the application may
    // take its time with it.
    class Lock {
    public:
        explicit Lock(CRtpParser& parser) : m_parser(parser) {
            const std::lock_guard turn(parser.m_turn);
            parser.m_mutex.lock();
        }
        ~Lock();
        Lock(const Lock&) = delete;
        Lock& operator=(const Lock&) = delete;

    private:
        CRtpParser& m_parser;
    };

    int OnAudioPacket(MediaFrame& packet);
    int OnAudioFormat(const MediaFormat& format);
    int OnAudioCommand(const ModuleCommand& command);
    int OnVideoData(MediaFrame& frame);
    int OnVideoFormat(const MediaFormat& format);
    int OnVideoCommand(const ModuleCommand& command);

    // The output stages: whole frames in order.
    int OnJoinedFrame(MediaFrame& frame);
    int OnVideoFrame(const MediaFrame& frame);
    int DeliverAudio(MediaFrame& frame);
    int PassAudio(MediaFrame& frame);

    bool BuildPayload(const MediaFrame& frame);
    void AnnounceVideoSize();
    bool CheckKeyFrame();

    // A source that has frame after frame would take the mutex again before the engine's caller,
    // who waits for it, wakes up. So each waits for his turn first.
    std::mutex m_turn;
    mutable std::recursive_mutex m_mutex;  // guards everything below
    ModulePin m_videoOut;
    ModulePin m_audioOut;
    int m_channelIndex = 0;
    MediaSideDelegate m_onMediaSide;
    std::vector<std::vector<uint8_t>> m_mediaSide;  // to be handed out; more than 1000 are lost
    MemberDelegate<bool()> m_isMediaSideWanted;
    AudioConfigCheck m_checkAudioConfig;
    VideoSizeDelegate m_onVideoSize;

    bool m_running = false;
    // Sources over TCP deliver whole frames in order, the own transport packets.
    bool m_packetMode = false;

    CRecordAudioJitter m_audioJitter;
    CAudioTranscoder m_transcoder;
    // Lost frames that are replaced: a few packets, numbered far apart, could claim any number.
    CTimedLimit m_losses{3000, std::chrono::milliseconds(20)};
    MediaFormat m_inputAudio;
    MediaFormat m_sentAudio;
    bool m_resendAudioFormat = true;

    CVideoJitterCore m_videoJitter;
    bool m_cameraOff = false;
    bool m_interrupted = false;
    CVideoFrameReader m_videoReader;
    int m_videoCodec = kCodecNone;
    std::vector<uint8_t> m_paramSets;  // of the last configuration frame, with start codes
    int m_paramSetsCodec = kCodecNone;
    std::vector<std::span<const uint8_t>> m_units;
    MediaFrame m_videoFrame;  // the one that leaves
    bool m_resendVideoFormat = true;
    bool m_waitForKeyFrame = true;
    std::atomic<int> m_width{0};  // read without the lock
    std::atomic<int> m_height{0};
    bool m_hasReadSize = false;  // in the frame at hand
    MediaFormat m_sentVideo;
    uint32_t m_droppedForKeyFrame = 0;
};

}  // namespace AVE
