/*
 * Checks what the application pushes, converts pictures to I420 and sound to the PCM format of the
 * first block, and sends both on within the push. Both share one time line: SetNow ties a stream
 * time to the clock, and Now extends it by the milliseconds that have passed since. Pictures keep
 * the application's spacing, shifted by an offset that the first one sets, while sound is stamped
 * with the time of its arrival. Start resets the state and opens a data source, and Stop closes it
 * before it sends the end of stream.
 */
#include "engine/modules/net-src/external-src/external_video_source.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/framework/log.h"
#include "engine/video/picture.h"

namespace AVE {
namespace {

constexpr int kSampleRates[] = {8000, 16000, 24000, 32000, 44100, 48000};

Codec CodecOf(int format) {
    switch (format) {
        case 1:
            return kPictureI420;
        case 4:
            return kPictureBgra;
        case 5:
            return kPictureRgba;
        case 6:
            return kPictureAbgr;
        case 7:
            return kPictureArgb;
        default:
            return kCodecNone;
    }
}

// In units of 100 ns; nothing for a scale or a time that makes no sense.
std::optional<int64_t> TimeOf(const ExternalPicture& picture) {
    if (picture.referenceTimeScale < 1) return std::nullopt;
    // Seconds times 10^7: a time of 3000 at a scale of 1000 is 3 s, or 30000000 units.
    const double time = double(picture.referenceTime) / picture.referenceTimeScale * 1e7;
    constexpr double kLongest = 1e18;  // 3000 years; differences still fit
    if (std::abs(time) > kLongest) return std::nullopt;
    return int64_t(time);
}

}  // namespace

CExternalVideoSource::CExternalVideoSource(NetSourceStatus& status, uint32_t (*clockMs)())
    : CNetSource(status, SourceType::kExternal),
      m_clockMs(clockMs),
      m_picture(CDataBlockPool::Create()) {}

int CExternalVideoSource::SetOutputPin(int index, const ModulePin& pin) {
    if (index != 0 && index != 1) return -1;
    (index == 0 ? m_video : m_audio) = pin;
    return 0;
}

int CExternalVideoSource::Start(const char* /*url*/, const char* /*address*/,
                                uint64_t /*userValue*/) {
    if (m_dataSource) return 0;
    // No push can reach this state now: an earlier wrapper was closed by Stop and the new one does
    // not exist yet. So the reset needs no lock.
    m_hasVideo = m_hasAudio = false;
    m_pacer = {};
    m_dataSource = std::make_shared<MemSourceWrapper>(*this);
    return 0;
}

int CExternalVideoSource::Stop() {
    if (!m_dataSource) return 0;
    // Waits for a push that is running and refuses later ones, so no frame can follow the end of
    // stream below. The application may still hold the wrapper after the reset.
    m_dataSource->Close();
    m_dataSource.reset();
    m_video.SendCommand(ModuleCommand::kEndOfStream);
    m_audio.SendCommand(ModuleCommand::kEndOfStream);
    return 0;
}

// An application that pushes nonsense does so many times a second.
int CExternalVideoSource::Refuse(const char* why) {
    if (IsNews(why)) LogError("[ERROR] external src -- channel %d: %s\n", m_channel, why);
    return -1;
}

template <class... Values>
int CExternalVideoSource::RefuseSound(const char* line, Values... values) {
    if (IsNews(line)) LogError(line, values...);
    return -1;
}

// True when the reason differs from the one logged last. Pointers are compared, not text, so
// callers pass string literals, which also outlive the call. A push that succeeds sets m_refused
// to null, and the same reason is then logged again.
bool CExternalVideoSource::IsNews(const char* refusal) {
    return std::exchange(m_refused, refusal) != refusal;
}

void CExternalVideoSource::SetNow(int64_t time) {
    m_lastTime = time;
    m_lastMs = m_clockMs();
}

int CExternalVideoSource::PushVideo(const ExternalPicture& picture) {
    const auto pushed = Check(picture);
    // The check comes first, so a refused picture does not move the pacer; the conversion comes
    // after it, so a picture that is too early costs none. Being too early is normal and is not
    // logged.
    if (!pushed || !m_pacer.Accept(pushed->pts)) return -1;

    const int32_t width = pushed->format.width;
    const int32_t height = pushed->format.height;
    m_picture.flags = kFrameTimed;
    if (AllocPicture(m_picture, kPictureI420, width, height) != 0) return -1;
    if (m_converter.Config(pushed->format, m_picture.format) != 0 ||
        m_converter.Convert(*pushed, m_picture) != 0)
        return Refuse("picture can't be converted");
    m_refused = nullptr;

    const auto referenceTime = static_cast<long long>(picture.referenceTime);
    if (!std::exchange(m_hasVideo, true)) {
        // Puts the first picture at the stream's present time, or at 0 when no sound came before
        // it. With sound running for 2 s, Now gives 20000000; a first picture at 50000000 gets the
        // offset -30000000 and is sent with 20000000.
        m_videoOffset = (m_hasAudio ? Now() : 0) - pushed->pts;
        m_pictures = 0;
        Log("[Info] external src -- width %d, height %d, reference_time %lld, "
            "reference_time_scale %d\n",
            width, height, referenceTime, picture.referenceTimeScale);
    } else if (++m_pictures % 30 == 0) {
        Log("[Info] external src -- 30 frames reference_time %lld, reference_time_scale %d\n",
            referenceTime, picture.referenceTimeScale);
    }
    m_picture.dts = m_picture.pts = pushed->pts + m_videoOffset;
    // Ties the clock to this picture anew, so sound that follows is stamped relative to the
    // pictures' time and the two clocks can't drift apart.
    SetNow(m_picture.pts);
    m_video.Send(m_picture);
    return 0;
}

std::optional<MediaFrame> CExternalVideoSource::Check(const ExternalPicture& picture) {
    const auto refuse = [this](const char* why) {
        Refuse(why);
        return std::nullopt;
    };
    const auto time = TimeOf(picture);
    if (!time) return refuse("reference time or its scale is out of range");
    const Codec codec = CodecOf(picture.format);
    if (codec == kCodecNone) return refuse("unknown picture format");
    // A last column or row without a partner is left out: encoders want even sizes.
    const int width = picture.width & ~1;
    // A picture of 641 x 481 becomes 640 x 480. The application's own strides are kept further
    // down, so each row is still found where it begins.
    const int height = picture.height & ~1;
    const PictureLayout layout = LayOutPicture(codec, width, height);
    if (layout.planes == 0) return refuse("picture size is out of range");

    MediaFrame pushed;
    pushed.pts = *time;
    for (int i = 0; i < layout.planes; ++i) {
        if (!picture.planes.data[i]) return refuse("a plane of the picture is missing");
        if (picture.strides.bytes[i] < layout.strides[i])
            return refuse("a stride of the picture is shorter than its row");
        // The converter only reads.
        pushed.planes[i].data = const_cast<uint8_t*>(picture.planes.data[i]);
    }
    const int32_t strides[4] = {picture.strides.bytes[0], picture.strides.bytes[1],
                                picture.strides.bytes[2]};
    pushed.format.SetVideo(codec, width, height, strides, layout.planes);
    return pushed;
}

int CExternalVideoSource::PushAudio(const ExternalAudioFrame& frame) {
    if (frame.samplesPerChannel <= 0)
        return RefuseSound("[ERROR]  external src -- Capture samples <= 0 \n");
    if (frame.channels != 1 && frame.channels != 2)
        return RefuseSound("[ERROR] external src -- Capture Channels is not equal to 1 or 2. \n");
    if (std::ranges::count(kSampleRates, frame.sampleRate) == 0)
        return RefuseSound(
            "[ERROR] external src -- Capture Sample rate is not in[8000, 16000, 24000, 32000, "
            "44100, 48000]\n");
    // Together with the checks above this caps a push at 48000 samples of two channels, or 192000
    // bytes, so the int products here and in SendSound can't overflow.
    if (frame.samplesPerChannel > frame.sampleRate)
        return Refuse("Capture data is longer than a second");
    // Two bytes a sample: 960 stereo samples need 960 * 2 * 2 = 3840 bytes. Data beyond that is
    // accepted but not sent.
    const int required = frame.samplesPerChannel * frame.channels * 2;
    if (!frame.data || frame.length < required)
        return RefuseSound("[ERROR] external src -- Capture data %d less than required %d. \n",
                           frame.data ? frame.length : 0, required);

    if (!std::exchange(m_hasAudio, true)) {
        // After a picture the clock is tied already; otherwise the stream's time begins here.
        if (!m_hasVideo) SetNow(0);
        // Fixed until the next Start, whatever later blocks bring. The last argument is the
        // samples in 20 ms, 882 at 44100 Hz.
        m_soundFormat.SetAudio(kCodecPcm, frame.sampleRate, frame.channels, frame.sampleRate / 50);
        Log("[Info] external src -- samprate %d, channel %d\n", frame.sampleRate, frame.channels);
    }
    return SendSound(frame);
}

int CExternalVideoSource::SendSound(const ExternalAudioFrame& frame) {
    const auto* pcm = static_cast<const int16_t*>(frame.data);
    int bytes = frame.samplesPerChannel * frame.channels * 2;
    const int rate = m_soundFormat.sampleRate;
    const int channels = m_soundFormat.channels;
    // A block unlike the first is converted, so the output never changes its format within a
    // stream. From here on, bytes is the length of the converted sound.
    if (frame.sampleRate != rate || frame.channels != channels) {
        const int pushedBytes = bytes;
        bytes = PcmConvertedBytes(pushedBytes, frame.sampleRate, frame.channels, rate, channels);
        m_sound.resize(size_t(bytes) / 2);
        if (PcmConvert(m_soundConverter, pcm, pushedBytes, frame.sampleRate, frame.channels,
                       m_sound.data(), &bytes, rate, channels) != 0)
            return Refuse("sound can't be converted");
        pcm = m_sound.data();
    }
    m_refused = nullptr;

    SetNow(Now());  // the clock wraps when no picture comes for weeks
    MediaFrame block;
    block.dts = block.pts = m_lastTime;
    block.flags = kFrameTimed | kFrameFormat;
    block.format = m_soundFormat;
    // Receivers copy what they keep, and write nothing.
    block.planes[0] = {.data = reinterpret_cast<uint8_t*>(const_cast<int16_t*>(pcm)),
                       .length = bytes};
    // The block points into the application's memory or into m_sound, which the next conversion
    // overwrites, so it holds good only during this call.
    m_audio.Send(block);
    return 0;
}

}  // namespace AVE
