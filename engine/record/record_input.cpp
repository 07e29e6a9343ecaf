/*
 * Brings a stream's audio and video, which come as packets or as whole frames, into the form that
 * a record takes. Audio gets its format stamped on, passes the jitter buffer in packet mode, and
 * reaches PassAudio directly or through the transcoder. Video is joined from packets where needed,
 * and OnVideoFrame rewrites it, announces its size and holds it back until a key frame. Each
 * medium's arrivals also drive the other's jitter buffer. The entry points share their state under
 * m_mutex; side messages found in the video are collected under it and delivered once Lock has
 * released it.
 */
#include "engine/record/record_input.h"

#include <algorithm>
#include <utility>

#include "base/system.h"
#include "engine/codec/audio/aac_config.h"
#include "engine/framework/log.h"
#include "engine/record/silent_audio.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {
constexpr uint32_t kLogEvery = 100;
constexpr size_t kMaxMediaSide = 1000;

// BuildPayload puts a length in front of each unit, so the codec named to the output must be the
// matching form. What is neither VP8 nor H.265 counts as H.264.
int LengthPrefixedCodec(int codec) {
    if (codec == kCodecVp8) return kCodecVp8;
    return codec == kCodecH265 || codec == kCodecH265Length ? kCodecH265Length : kCodecH264Length;
}

}  // namespace

CRtpParser::CRtpParser() : CModuleBase("CRtpParser") {
    // Audio that comes before the first OnAudioFormat carries this format. Its codec is neither of
    // the two that SetRecordAudioCodec can set.
    m_inputAudio.SetAudio(kCodecNone, 44100, 1, 2048);
    m_audioJitter.output = Bind(this, &CRtpParser::DeliverAudio);
    m_videoJitter.output = Bind(this, &CRtpParser::OnJoinedFrame);
    // What the transcoder made is in the record's codec already.
    m_transcoder.output = Bind(this, &CRtpParser::PassAudio);
    // Runs while BuildPayload reads a frame, so it just notes the size; OnVideoFrame announces the
    // last one afterwards.
    m_videoReader.onSize = [this](int width, int height) {
        m_width = width;
        m_height = height;
        m_hasReadSize = true;
    };
    m_videoReader.onSideInfo = [this](std::span<const uint8_t> data) {
        if (!m_onMediaSide || (m_isMediaSideWanted && !m_isMediaSideWanted())) return;
        // The mutex is held here, so messages are copied and wait for Lock's destructor. Beyond
        // 1000 in one call, further ones are dropped.
        if (m_mediaSide.size() < kMaxMediaSide) m_mediaSide.emplace_back(data.begin(), data.end());
    };
}

CRtpParser::Lock::~Lock() {
    // Messages, receiver and channel are taken while the mutex is still held, as another thread
    // may change them right after. The receiver runs without it, so it may call the parser again
    // without waiting for itself.
    const auto messages = std::exchange(m_parser.m_mediaSide, {});
    const auto receiver = messages.empty() ? MediaSideDelegate() : m_parser.m_onMediaSide;
    const int channel = m_parser.m_channelIndex;
    m_parser.m_mutex.unlock();
    if (!receiver) return;
    for (const auto& data : messages) receiver(channel, data.data(), int(data.size()));
}

ModulePin CRtpParser::GetInputPin(int index) {
    if (index == 0)
        return {Bind(this, &CRtpParser::OnAudioPacket), Bind(this, &CRtpParser::OnAudioFormat),
                Bind(this, &CRtpParser::OnAudioCommand)};
    if (index == 1)
        return {Bind(this, &CRtpParser::OnVideoData), Bind(this, &CRtpParser::OnVideoFormat),
                Bind(this, &CRtpParser::OnVideoCommand)};
    return {};
}

int CRtpParser::SetOutputPin(int index, const ModulePin& pin) {
    std::lock_guard lock(m_mutex);
    // Outputs are numbered the other way round from GetInputPin: here 0 is video and 1 is audio,
    // there 0 is audio and 1 is video.
    if (index != 0 && index != 1) return -1;
    (index == 0 ? m_videoOut : m_audioOut) = pin;
    return 0;
}

int CRtpParser::Init() {
    std::lock_guard lock(m_mutex);
    m_audioJitter.Reset(false);
    return 0;
}

int CRtpParser::Uninit() {
    std::lock_guard lock(m_mutex);
    m_audioJitter.Reset(false);
    m_transcoder.Close();
    return 0;
}

int CRtpParser::Start() {
    const Lock lock(*this);
    // A second Start must not make a running record wait for another key frame. The parameter sets
    // stay as they are, because a source may have sent them just once, before the record began.
    if (m_running) return 0;
    m_droppedForKeyFrame = 0;
    m_waitForKeyFrame = true;
    m_videoJitter.Reset();
    m_running = true;
    return 0;
}

int CRtpParser::Stop() {
    const Lock lock(*this);
    // The order matters: the jitter buffers empty into the transcoder and the output, then the
    // transcoder gives out its rest. m_running falls last, since DeliverAudio and OnVideoFrame
    // drop everything without it.
    m_videoJitter.Flush();
    m_audioJitter.Flush();
    m_transcoder.Finish();
    m_running = false;
    return 0;
}

void CRtpParser::SetMediaSideCallback(int channelIndex, MediaSideDelegate callback,
                                      MemberDelegate<bool()> isWanted) {
    std::lock_guard lock(m_mutex);
    m_channelIndex = channelIndex;
    m_videoReader.SetChannelIndex(channelIndex);
    m_onMediaSide = std::move(callback);
    m_isMediaSideWanted = std::move(isWanted);
}

void CRtpParser::SetAudioFormatQuery(CAudioTranscoder::FormatQuery query) {
    std::lock_guard lock(m_mutex);
    m_transcoder.formatQuery = std::move(query);
}

void CRtpParser::SetAudioConfigCheck(AudioConfigCheck check) {
    std::lock_guard lock(m_mutex);
    m_checkAudioConfig = std::move(check);
}

void CRtpParser::SetVideoSizeCallback(VideoSizeDelegate callback) {
    std::lock_guard lock(m_mutex);
    m_onVideoSize = std::move(callback);
}

void CRtpParser::SetRecordAudioCodec(int encoderId) {
    std::lock_guard lock(m_mutex);
    // Any encoder but MP3 leads to AAC.
    m_transcoder.SetTarget(encoderId == CAudioEncoder::kMp3 ? kCodecMp3 : kCodecAac);
}

int CRtpParser::GetVideoSize(int* width, int* height) const {
    *width = m_width;
    *height = m_height;
    return 0;
}

// Audio

int CRtpParser::OnAudioFormat(const MediaFormat& format) {
    std::lock_guard lock(m_mutex);
    m_inputAudio = format;
    m_inputAudio.configLength = int32_t(PlainAacConfig(format.Config()).size());
    return 0;
}

int CRtpParser::OnAudioPacket(MediaFrame& packet) {
    const Lock lock(*this);
    MediaFrame stamped;
    static_cast<MediaFrameHeader&>(stamped) = packet;
    stamped.flags |= kFrameFormat;
    // Each packet carries the format valid at its arrival, so that AdoptFormat notices a change
    // and flushes the older ones first. The caller's packet keeps its own header.
    stamped.format = m_inputAudio;
    stamped.planes = packet.planes;
    stamped.arrivalMs = ArrivalMs(packet);
    if (!m_packetMode) return DeliverAudio(stamped);
    m_audioJitter.Push(stamped, stamped.arrivalMs);
    // Video that waits for missing packets becomes due with time, even if no more video comes to
    // tell it.
    m_videoJitter.OnTick(stamped.arrivalMs);
    return 0;
}

int CRtpParser::OnAudioCommand(const ModuleCommand& command) {
    std::lock_guard lock(m_mutex);
    switch (command.code) {
        case ModuleCommand::kBeginOfStream:
            // A new stream begins without a flush, unlike the end of one, which releases what is
            // left. The begin, the resume and the microphone commands go on to the audio output;
            // the end and the interruption stop here.
            m_audioJitter.Reset(false);
            m_transcoder.Finish();
            m_resendAudioFormat = true;
            return m_audioOut.Send(command);
        case ModuleCommand::kEndOfStream:
            // Flushed frames may still go into the transcoder, so it has to finish after the
            // jitter buffer. The resend flag then puts the format before the next frame, even if
            // it is the same as before.
            m_audioJitter.Flush();
            m_audioJitter.Reset(true);
            m_transcoder.Finish();
            m_resendAudioFormat = true;
            break;
        case ModuleCommand::kStreamResumed:
            m_audioJitter.Flush();  // the stream may have overtaken the notice
            m_audioJitter.Reset(false);
            m_transcoder.Finish();
            return m_audioOut.Send(command);
        case ModuleCommand::kStreamInterrupted:
            m_audioJitter.Flush();
            m_audioJitter.Reset(false);
            break;
        case ModuleCommand::kMicrophoneOn:
        case ModuleCommand::kMicrophoneOff:
            return m_audioOut.Send(command);
    }
    return 0;
}

int CRtpParser::DeliverAudio(MediaFrame& frame) {
    if (!m_running || !(frame.flags & kFrameFormat)) return 0;
    // m_losses limits how many lost frames are passed on, so that a long gap in the numbering
    // doesn't become a flood of made-up sound.
    if (frame.flags & kFrameLost && !m_losses.Take(vumo_steady_ms())) return 0;
    // Audio in the target codec can go into the record as it is, but AAC must also pass the config
    // check, where one is set. With AAC as target, MP3 input or an AAC config that gives a nonzero
    // result is transcoded.
    const bool fits = frame.format.codec == m_transcoder.Target() &&
                      (frame.format.codec != kCodecAac || !m_checkAudioConfig ||
                       m_checkAudioConfig(frame.format.config, frame.format.configLength) == 0);
    if (!fits) return m_transcoder.Transcode(frame);
    m_transcoder.Finish();  // what it holds belongs before this frame
    return PassAudio(frame);
}

int CRtpParser::PassAudio(MediaFrame& frame) {
    if (frame.flags & kFrameLost) {
        Log("[Info] CRtpParser -- deal with lost packet.\n");
        // For MP3 no silent frame is made, and the loss stays a gap in time.
        if (m_transcoder.Target() != kCodecAac) return 0;
        // The silence follows the format last sent, since that is what the receiver expects of the
        // next frame. It keeps the lost frame's header, and so its time.
        const auto silence = SilentAac(m_sentAudio.Config(), m_sentAudio.sampleRate);
        if (silence.empty()) return 0;
        MediaFrame silent;
        static_cast<MediaFrameHeader&>(silent) = frame;
        silent.flags &= ~kFrameLost;
        silent.format = frame.format;
        silent.planes[0].data = const_cast<uint8_t*>(silence.data());
        silent.planes[0].length = int32_t(silence.size());
        return m_audioOut.Send(silent);
    }

    // The format goes out ahead of the first frame that uses it, so the receiver can prepare
    // before the data comes.
    if (m_resendAudioFormat || !frame.format.IsSameAudio(m_sentAudio)) {
        m_resendAudioFormat = false;
        m_sentAudio = frame.format;
        m_audioOut.Send(m_sentAudio);
    }
    return m_audioOut.Send(frame);
}

// Video

int CRtpParser::OnVideoFormat(const MediaFormat& format) {
    std::lock_guard lock(m_mutex);
    if (format.kind == MediaFormat::kSignal) {
        // A signal format stands for a new source: it selects packets or whole frames, and what is
        // known of the old stream goes. Old parameter sets in front of the new stream's key frames
        // would describe other pictures.
        m_packetMode = format.codec == kSignalTransport;
        // Not every source announces a new stream to this input.
        m_videoJitter.Reset();
        m_waitForKeyFrame = true;
        m_resendVideoFormat = true;
        m_paramSets.clear();
        m_width = m_height = 0;
    } else if (format.kind == MediaFormat::kVideo) {
        Log("CRtpParser -- video format %d\n", format.codec);
        m_videoCodec = format.codec;
    }
    return 0;
}

int CRtpParser::OnVideoCommand(const ModuleCommand& command) {
    const Lock lock(*this);
    switch (command.code) {
        case ModuleCommand::kBeginOfStream:
            // At the begin, waiting packets are dropped; at the end they are flushed first, as
            // they still belong to the stream. After both, a key frame is needed, because other
            // frames build on pictures that the record won't have.
            m_videoJitter.Reset();
            m_resendVideoFormat = true;
            m_waitForKeyFrame = true;
            break;
        case ModuleCommand::kEndOfStream:
            m_videoJitter.Flush();
            m_videoJitter.Reset();  // what comes after it may be numbered anew
            m_resendVideoFormat = true;
            m_waitForKeyFrame = true;
            break;
        // These two come at the begin of a play as well, and late when they were lost at first:
        // then they must not cost the frames that came before them.
        case ModuleCommand::kStreamResumed:
            if (!std::exchange(m_interrupted, false)) break;
            m_videoJitter.Resume();
            break;
        case ModuleCommand::kCameraOn:
            if (!std::exchange(m_cameraOff, false)) break;
            m_videoJitter.Resume();
            break;
        case ModuleCommand::kStreamInterrupted:
            // What has arrived goes out before the pause. The flag lets the matching resume act
            // once, and a resume without an interruption does nothing.
            m_videoJitter.Flush();
            m_interrupted = true;
            break;
        case ModuleCommand::kCameraOff:
            m_videoJitter.Flush();
            m_cameraOff = true;
            break;
    }
    return 0;
}

int CRtpParser::OnVideoData(MediaFrame& frame) {
    const Lock lock(*this);
    if (m_packetMode) {
        // Without a running record no packets are gathered; Start resets the jitter buffer and
        // waits for a key frame.
        if (!m_running) return 0;
        const int64_t nowMs = ArrivalMs(frame);
        const int result = m_videoJitter.OnPacket(frame, nowMs);
        m_audioJitter.OnTick(nowMs);
        return result;
    }
    // Must come before the parameter sets are stored, as these are kept together with the codec
    // they belong to.
    if (frame.flags & kFrameFormat) m_videoCodec = frame.format.codec;

    int result = 0;
    if (frame.flags & kFrameConfig) {
        // Sent once, at the begin of the stream. A record that starts later needs it as well.
        const auto payload = frame.Payload();
        // The sets don't go out by themselves: BuildPayload puts them in front of key frames that
        // have none.
        m_paramSets.assign(payload.begin(), payload.end());
        m_paramSetsCodec = m_videoCodec;
    } else {
        result = OnVideoFrame(frame);
    }
    m_audioJitter.OnTick(vumo_steady_ms());
    return result;
}

// A broken frame is not offered again.
int CRtpParser::OnJoinedFrame(MediaFrame& frame) {
    // From here on layered H.264 is handled as plain H.264, so the unit reader and the comparison
    // with m_paramSetsCodec see a single codec.
    m_videoCodec = frame.format.codec == kCodecH264Layered ? kCodecH264 : frame.format.codec;
    OnVideoFrame(frame);
    return 0;
}

int CRtpParser::OnVideoFrame(const MediaFrame& frame) {
    if (!m_running) return 0;
    static_cast<MediaFrameHeader&>(m_videoFrame) = frame;
    // The whole frame is read before the key frame check, because reading it also finds the size
    // and the side messages. A size from a broken or dropped frame is therefore announced too.
    const bool isWhole = BuildPayload(frame);
    // One frame may hold thousands of sizes.
    if (std::exchange(m_hasReadSize, false)) AnnounceVideoSize();
    if (!isWhole) return -1;
    if (!CheckKeyFrame()) return 0;
    m_videoFrame.flags |= kFrameFormat;
    // Set after reading, so that a key frame which changes the size already carries the new one.
    m_videoFrame.format.SetVideo(LengthPrefixedCodec(m_videoCodec), m_width, m_height);
    return m_videoOut.Send(m_videoFrame);
}

// Copies the frame: its memory is the source's receive buffer, and others read it too.
bool CRtpParser::BuildPayload(const MediaFrame& frame) {
    const auto payload = frame.Payload();
    const bool key = frame.flags & kFrameKey;
    if (m_videoCodec == kCodecVp8) {
        // VP8 has no units to rewrite; the size is read from key frames and the data is copied as
        // it is.
        if (key) m_videoReader.ReadVp8Size(payload);
        std::copy(payload.begin(), payload.end(),
                  m_videoFrame.AllocOwnBuffer(int32_t(payload.size())));
        return !payload.empty();
    }

    m_units.clear();
    // A record may begin long after the sets were sent, and its key frame can't be decoded without
    // them. Sets of another codec are left out, and sets that can't be read make the frame count
    // as broken.
    if (key && !m_paramSets.empty() && m_paramSetsCodec == m_videoCodec &&
        !CVideoFrameReader::HasParamSets(m_videoCodec, payload) &&
        !m_videoReader.ReadUnits(m_videoCodec, m_paramSets, &m_units))
        return false;
    const size_t sets = m_units.size();
    // The count from before tells whether the frame itself brought a unit: stored sets alone don't
    // make a picture.
    if (!m_videoReader.ReadUnits(m_videoCodec, payload, &m_units) || m_units.size() == sets)
        return false;

    size_t size = 0;
    // Each unit takes 4 bytes more for its length: units of 10 and 500 bytes need 14 + 504 = 518.
    // The loop below writes just as much, so both have to change together.
    for (const auto unit : m_units) size += 4 + unit.size();
    uint8_t* out = m_videoFrame.AllocOwnBuffer(int32_t(size));
    for (const auto unit : m_units) {
        WriteU32(out, uint32_t(unit.size()));
        out = std::copy(unit.begin(), unit.end(), out + 4);
    }
    return true;
}

void CRtpParser::AnnounceVideoSize() {
    const int codec = LengthPrefixedCodec(m_videoCodec);
    // Key frames tend to repeat the same size, so it is sent again only after a change of size or
    // codec, or when a new stream set the resend flag.
    if (!m_resendVideoFormat && m_width == m_sentVideo.width && m_height == m_sentVideo.height &&
        codec == m_sentVideo.codec)
        return;
    m_resendVideoFormat = false;
    m_sentVideo.SetVideo(codec, m_width, m_height);
    m_videoOut.Send(m_sentVideo);
    if (m_onVideoSize) m_onVideoSize(m_width, m_height);
}

bool CRtpParser::CheckKeyFrame() {
    if (!m_waitForKeyFrame) return true;
    if (m_videoFrame.flags & kFrameKey) {
        m_waitForKeyFrame = false;
        return true;
    }
    // The counter has gone up by the time it is printed, so the lines show 1, 101, 201 and so on.
    // Start sets it back to 0.
    if (m_droppedForKeyFrame++ % kLogEvery == 0)
        Log("[Warning] CRtpParser -- video check drop %d no keyframe\n", int(m_droppedForKeyFrame));
    return false;
}

}  // namespace AVE
