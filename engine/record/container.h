#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/framework/data_buffer_pool.h"
#include "engine/record/file_head.h"
#include "engine/record/mpegts_counter.h"
#include "engine/record/record_file.h"
#include "engine/record/record_types.h"

struct AVFormatContext;
struct AVPacket;
struct AVStream;

namespace AVE {

struct AudioTrack {
    MediaFormat format;
    bool lowComplexity = true;  // of AAC: LC rather than HE
    uint32_t bitrate = 0;       // 0: not known
    bool arrived = false;       // false: `format` is a guess until the first frame
};

struct VideoTrack {
    int codec = 0;  // kCodecH264Length, kCodecH265Length or kCodecVp8
    int width = 0;
    int height = 0;
    std::vector<uint8_t> config;  // avcC or hvcC
    bool arrived = false;         // false: `config` only stands in until a key frame comes
};

// One container written by libavformat into a CRecordFile, which outlives it.
//
// Times are stream times, in units of 100 ns; players see them from `origin` on. Each track's
// decode times are kept rising, however the frames are stamped. A video frame waits for the next
// one, whose time tells its duration.
class CContainer {
public:
    CContainer(int instance, MuxType type, int64_t origin, CRecordFile& file);
    ~CContainer();

    // For MPEG-TS that goes on after another container. The counter outlives this. Before Open.
    void CountPacketsWith(CMpegTsCounter* counter) { m_packetCounter = counter; }

    // Null members leave that track out. Reports why it failed.
    enum class OpenResult { Ok, ContainerFailed, HeaderFailed };
    OpenResult Open(const VideoTrack* video, const AudioTrack* audio, int fragmentSeconds);

    // The parameters of a stream that has arrived or changed; its codec is the one opened with.
    void UpdateVideo(const VideoTrack& video);
    // False: this container can't tell a player, and the record has to go on in a new one.
    bool UpdateAudio(const AudioTrack& audio);

    // False: the track has paused for too long to be told, and the record has to go on in a new
    // one.
    bool CanResume(bool isVideo, int64_t time) const;

    // False when libavformat refused the packet.
    bool WriteVideo(Ref<CRefDataBuffer> frame, int64_t dts, int64_t pts);
    bool WriteAudio(std::span<const uint8_t> payload, int64_t ts);

    // Writes the last video frame and the trailer. The file stays open.
    void Close();

    MuxType Type() const { return m_type; }
    // The codec that video was opened with; 0 without video.
    int VideoCodec() const { return m_videoCodec; }

private:
    static constexpr int64_t kNoTime = INT64_MIN;

    struct Track {
        AVStream* stream = nullptr;
        int64_t lastDts = kNoTime;       // in ticks of the stream
        std::vector<uint8_t> config;     // what players have been told
        std::vector<uint8_t> newConfig;  // goes out with the next packet
        bool announced = false;          // its real parameters were known from the start
        uint64_t packets = 0;
    };
    struct PendingVideo {
        Ref<CRefDataBuffer> frame;
        int64_t dts = 0;
        int64_t pts = 0;
        std::vector<uint8_t> newConfig;  // of the track, from this frame on
    };
    struct PendingAudio {
        std::vector<uint8_t> payload;
        int64_t dts = 0;
    };

    bool AddVideo(const VideoTrack& video);
    bool AddAudio(const AudioTrack& audio);
    int64_t ToTicks(const Track& track, int64_t time) const;
    int64_t NextDts(Track& track, int64_t time);
    bool WritePacket(Track& track, std::span<const uint8_t> data, int64_t dts, int64_t pts,
                     int64_t duration, bool key);
    bool WritePending(int64_t duration);
    bool WritePendingAudio(int64_t duration);
    void BeginFragments(int64_t time);
    void EndClusterBefore(int64_t time);
    void FlushSometimes();
    bool Overwrite(const std::vector<HeadPatch>& patches);
    static int WriteBytes(void* container, uint8_t* data, int size);
    static int64_t SeekBytes(void* container, int64_t offset, int whence);

    const int m_instance;
    const MuxType m_type;
    const int64_t m_origin;
    CRecordFile& m_file;
    CMpegTsCounter* m_packetCounter = nullptr;
    AVFormatContext* m_context = nullptr;
    AVPacket* m_packet = nullptr;
    Track m_video;
    Track m_audio;
    PendingVideo m_pending;
    PendingAudio m_pendingAudio;  // in fragments only
    int64_t m_lastDuration = 1;
    uint32_t m_sameTimes = 0;
    int64_t m_firstTime = kNoTime;
    int m_videoCodec = 0;
    int m_fragmentSeconds = 0;
    bool m_fragmentsBegun = false;
    int64_t m_waitingBytes = 0;  // for the first fragment
    int64_t m_lastTime = 0;      // of the packet written last
    bool m_open = false;
    uint32_t m_flushedAt = 0;
    std::optional<CFileHead> m_head;  // of containers whose description can be corrected
    bool m_guessedAudio = false;      // fragments announce audio that has not come yet
    bool m_guessedVideo = false;      // the head describes a picture that was not seen yet
};

}  // namespace AVE
