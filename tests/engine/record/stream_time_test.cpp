// Streams drawn at random, on their way from a source into a file. Each has marks about a second
// apart: a picture with its number, and a beep that begins with it. Whatever befalls the stream, in
// the record both stand together, and where the clock had them.
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "engine/framework/log.h"
#include "engine/record/clip.h"
#include "engine/record/record_input.h"
#include "engine/record/recorder.h"
#include "engine/video/video_packets.h"

namespace AVE {
namespace {

using namespace std::literals;
using Bytes = std::vector<uint8_t>;

constexpr int kPictureMs = 200;
constexpr int kBeepMs = 120;
constexpr size_t kLoud = 60;           // bytes of a sound frame; silence needs fewer
constexpr int64_t kBeginMs = 1000000;  // of the stream, on the clock

// Frames of one codec.
struct Sound {
    Sound(int encoderId, int sampleRate) {
        // Encodes silence, then noise. Each frame that comes out replaces the one before, so the
        // last one made from the 8192 samples stays. The noise has a fixed seed, so it is the same
        // in each run.
        for (Bytes* frame : {&silent, &loud}) {
            const auto encoder = CAudioEncoder::Create(encoderId);
            encoder->output.format = [this](const MediaFormat& f) { return format = f, 0; };
            encoder->output.data = [frame](MediaFrame& f) {
                return frame->assign(f.Payload().begin(), f.Payload().end()), 0;
            };
            encoder->Init(sampleRate, 1, 64000);
            std::minstd_rand noise;
            std::vector<int16_t> pcm(8192);
            for (int16_t& sample : pcm) sample = frame == &loud ? int16_t(noise()) / 2 : 0;
            MediaFrame input;
            input.planes[0] = {reinterpret_cast<uint8_t*>(pcm.data()), int(pcm.size() * 2)};
            encoder->Encode(input, false);
        }
    }
    MediaFormat format;
    Bytes silent, loud;
};

// Takes any index from 0 up, as a stream counts on with each new sound: 2 and one change make 3,
// the first sound again.
const Sound& SoundOf(int index) {
    static const Sound kSounds[] = {{CAudioEncoder::kAac, 44100},  // goes into the record as it is
                                    {CAudioEncoder::kAac, 48000},
                                    {CAudioEncoder::kMp3, 44100}};
    return kSounds[index % 3];
}

struct Event {
    enum Kind { Mute, CameraOff, BothOff, Stall, Restart, Reconnect, NewSound, kKinds };
    static constexpr const char* kNames[] = {"muted",     "camera off",  "both off", "stalled",
                                             "restarted", "reconnected", "new sound"};
    Kind kind;
    int beginMs, endMs;

    bool Silences(bool isVideo) const {
        return kind == BothOff || kind == Restart || kind == Reconnect ||
               kind == (isVideo ? CameraOff : Mute);
    }
};

struct Frame {
    bool isVideo;
    double ms;         // of the clock, when it was made
    double arrivalMs;  // and when it comes
    double stampMs;    // what the publisher says
    int connection;
    int sound;
    int mark;  // -1: none
};

struct Stream {
    explicit Stream(unsigned seed) : random(seed) {
        // Events come in order with at least 3 seconds between them, so they never overlap, and
        // AddFrames relies on that. After the loop ms is the length of the stream.
        int ms = Draw(5000, 9000);
        for (int left = Draw(1, 3); left > 0; --left) {
            const auto kind = Event::Kind(Draw(0, Event::kKinds - 1));
            // The own transport's buffers hold a few seconds.
            const int longest = kind != Event::Stall ? 70000 : isPackets ? 3500 : 8000;
            // Three of four are short, the rest last up to 70 seconds. A stall is cut to what its
            // source can hold: 20000 drawn for the own transport becomes 3500.
            const int length = Draw(0, 3) ? Draw(300, 9000) : Draw(9000, 70000);
            events.push_back({kind, ms, ms + std::min(length, longest)});
            ms = events.back().endMs + Draw(3000, 9000);
        }
        for (int at = 1000; at < ms - 1000; at += Draw(4, 7) * kPictureMs) marks.push_back(at);
        AddFrames(true, ms);
        AddFrames(false, ms);
        if (isHeldUp) HoldUp(ms);
        std::ranges::stable_sort(frames, {},
                                 [](const Frame& f) { return std::pair(f.arrivalMs, f.ms); });
    }

    int Draw(int least, int most) { return std::uniform_int_distribution(least, most)(random); }

    void AddFrames(bool isVideo, int lengthMs) {
        for (double ms = 0, step = kPictureMs; ms < lengthMs; ms += step) {
            Frame f{isVideo, ms, ms + (isVideo ? pictureDelayMs : 0), ms, 0, firstSound, -1};
            bool isSent = true;
            // Walks past the events that are over and adds up what they changed, then stops at the
            // one that is running or still to come.
            for (const Event& e : events) {
                if (ms < e.beginMs) break;
                if (ms < e.endMs) {
                    isSent = !e.Silences(isVideo);
                    if (e.kind == Event::Stall) f.arrivalMs = e.endMs;
                    break;
                }
                // The publisher's clock begins again at the end of a restart: if that is at 12000,
                // a frame made at 12400 says 400.
                if (e.kind == Event::Restart) f.stampMs = ms - e.endMs;
                f.connection += e.kind == Event::Reconnect;
                f.sound += e.kind == Event::NewSound;
            }
            const MediaFormat& format = SoundOf(f.sound).format;
            // Sound frames are as long as their format makes them, 1024 samples at 44100 Hz being
            // 23.2 ms, so the step is set anew for each.
            if (!isVideo) step = 1000.0 * format.samplesPerFrame / format.sampleRate;
            const auto next = std::ranges::upper_bound(marks, ms);
            // next[-1] is the last mark not after ms. A picture has it only at that very time,
            // sound for 120 ms: with a mark at 2000, sound at 2090 beeps and a picture at 2200 has
            // none.
            if (next != marks.begin() && ms < next[-1] + (isVideo ? 1 : kBeepMs))
                f.mark = int(next - marks.begin()) - 1;
            if (isSent) frames.push_back(f);
        }
    }

    // Network and machine are busy now and then.
    void HoldUp(int lengthMs) {
        // Whatever arrives in a window waits for its end, so in one from 4000 to 4700 an arrival
        // at 4200 becomes 4700. Stamps stay as they are. The next window begins at least 20 ms
        // later, so no frame is moved twice.
        for (int begin = 1000; begin < lengthMs; begin += Draw(20, 3000)) {
            const int end = begin + Draw(50, 1500);
            for (Frame& f : frames)
                if (f.arrivalMs >= begin && f.arrivalMs < end) f.arrivalMs = end;
            begin = end;
        }
    }

    // Not where the stream changes, and with both picture and beep.
    bool IsWhole(int mark) const {
        const int at = marks[size_t(mark)];
        // A mark inside a stall or a new sound still counts unless it is within 300 ms of either
        // end, since both its picture and its beep are sent.
        return std::ranges::none_of(events, [&](const Event& e) {
            const bool isNear = std::abs(at - e.beginMs) < 300 || std::abs(at - e.endMs) < 300;
            const bool isIn = at >= e.beginMs && at < e.endMs;
            return isNear || (isIn && (e.Silences(true) || e.Silences(false)));
        });
    }

    std::string Text() const {
        std::string text = isPackets ? "own transport" : "RTMP";
        text += ", sound " + std::to_string(firstSound) + ", pictures late by " +
                std::to_string(pictureDelayMs) + (isHeldUp ? ", held up" : "");
        for (const Event& e : events)
            text += ", "s + Event::kNames[e.kind] + " " + std::to_string(e.beginMs) + "-" +
                    std::to_string(e.endMs);
        return text;
    }

    // Must come first: the members below draw from it as they are initialised. Their order is part
    // of what a seed means, so moving one changes the streams.
    std::mt19937 random;
    const bool isPackets = Draw(0, 2) == 0;
    const int firstSound = Draw(0, 2);
    const int pictureDelayMs = Draw(0, 3) * 100;
    const bool isHeldUp = Draw(0, 1);
    std::vector<Event> events;
    std::vector<int> marks;
    std::vector<Frame> frames;
};

// A record's modules, joined as the engine does, and before them what a source does.
class Recording {
public:
    Recording(const Stream& stream, const std::string& path) : m_isPackets(stream.isPackets) {
        CMuxer& muxer = m_recorder.Muxer();
        m_parser.SetAudioFormatQuery([&](auto... out) { return muxer.GetAacFormat(out...); });
        m_parser.SetAudioConfigCheck(
            [&](auto... config) { return muxer.CheckAacConfig(config...); });
        // The numbers are crossed: the parser takes sound at 0 and pictures at 1, but gives
        // pictures at 0 and sound at 1, while the recorder takes sound at 0.
        m_parser.SetOutputPin(0, m_recorder.GetInputPin(1));
        m_parser.SetOutputPin(1, m_recorder.GetInputPin(0));
        m_parser.Init();
        // The record is open before the parser starts and closes after it stops, so what the
        // parser gives out at either end can still be recorded.
        m_recorder.StartRecord({.path = path});
        m_parser.Start();
        const Frame* last = nullptr;
        for (const Frame& f : stream.frames) {
            if (!last || f.connection != last->connection) Connect();
            // The own transport tells when nothing comes any more.
            if (m_isPackets && last && f.arrivalMs - last->arrivalMs > 5000)
                for (const auto code :
                     {ModuleCommand::kStreamInterrupted, ModuleCommand::kStreamResumed})
                    SendToBoth(code);
            f.isVideo ? SendPicture(f) : SendSound(f);
            last = &f;
        }
        m_parser.Stop();
        m_recorder.StopRecord();
    }

private:
    void SendToBoth(ModuleCommand::Code code) {
        for (const ModulePin* pin : {&m_video, &m_audio}) pin->SendCommand(code);
    }
    void Connect() {
        SendToBoth(ModuleCommand::kEndOfStream);
        m_audio.SendCommand(ModuleCommand::kBeginOfStream);
        MediaFormat signal;
        signal.SetSignal(m_isPackets ? kSignalTransport : kSignalRtmp);
        m_video.Send(signal);
    }
    void SendPicture(const Frame& f) {
        static const std::string kKeyFrame =
            "\0\0\0\1\x67\x64\0\x1f\xac\xd9\x40\x50\x05\xbb\x01\x10\0\0\3\0\x10\0\0\3\3\x20\xf1\x83"
            "\x19\x60\0\0\0\1\x68\xeb\xe3\xcb\x22\xc0\0\0\0\1\x65mark"s;
        // Marks takes the 1 off again, so a picture without a mark, with 0 here, becomes -1 there.
        // The literal above needs its s, since it holds zero bytes.
        const std::string data = kKeyFrame + char(f.mark + 1) + '\x80';
        const uint16_t number = m_pictures++;
        Send(m_video, f, number,
             m_isPackets ? test::VideoPacketBytes({.number = number,
                                                   .timeMs = uint32_t(f.stampMs),
                                                   .key = true,
                                                   .frameNumber = number},
                                                  data)
                         : Bytes(data.begin(), data.end()));
    }
    void SendSound(const Frame& f) {
        const Sound& sound = SoundOf(f.sound);
        // m_sound begins at -1, so the format precedes the first frame. After a reconnect it is
        // not sent again unless the sound changed.
        if (f.sound != std::exchange(m_sound, f.sound)) m_audio.Send(sound.format);
        // Of sound that isn't AAC, RTMP sources tell each gap.
        const double step = f.stampMs - std::exchange(m_lastSoundMs, f.stampMs);
        // A mute from 5000 to 9000 makes a step of about 4000 and is told; a restart is told by a
        // step below 0.
        if (!m_isPackets && sound.format.codec != kCodecAac && (step < 0 || step > 2000))
            m_audio.SendCommand(ModuleCommand::kEndOfStream);
        Send(m_audio, f, m_sounds++, f.mark < 0 ? sound.silent : sound.loud);
    }
    static void Send(const ModulePin& pin, const Frame& f, uint16_t number, Bytes data) {
        MediaFrame frame;
        frame.dts = frame.pts = int64_t(f.stampMs) * kMs;
        // The arrival is handed over with the frame and not waited for, so a break of 70 seconds
        // costs the test no time.
        frame.arrivalMs = kBeginMs + int64_t(f.arrivalMs);
        frame.sequence = number;
        if (f.isVideo) frame.flags = kFrameKey | kFrameFormat;
        if (f.isVideo) frame.format.SetVideo(kCodecH264, 0, 0);
        frame.planes[0] = {data.data(), int(data.size())};
        pin.Send(frame);
    }

    const bool m_isPackets;
    CRecorder m_recorder;
    // The parser's callbacks use the muxer, so it stands after the recorder and is destroyed
    // before it.
    CRtpParser m_parser;
    const ModulePin m_audio = m_parser.GetInputPin(0), m_video = m_parser.GetInputPin(1);
    uint16_t m_sounds = 0, m_pictures = 0;
    int m_sound = -1;
    double m_lastSoundMs = 0;
};

// Where an FLV file has the marks, in ms.
struct Marks {
    explicit Marks(const std::string& flv) {
        const auto number = [&](size_t at) {
            return uint8_t(flv[at]) << 16 | uint8_t(flv[at + 1]) << 8 | uint8_t(flv[at + 2]);
        };
        int lastLoudMs = -1000;
        size_t size = 0;
        // Before the first tag there are 13 bytes. Around its data a tag has 11 bytes of header
        // and 4 of size, hence 15.
        for (size_t at = 13; at + 11 < flv.size(); at += 15 + size) {
            size = size_t(number(at + 1));
            const int ms = number(at + 4);
            const std::string_view data = std::string_view(flv).substr(at + 11, size);
            const size_t mark = data.find("mark");
            if (mark != data.npos) pictures.emplace(uint8_t(data[mark + 4]) - 1, ms);
            if (flv[at] != 8 || size < kLoud) continue;
            // Loud frames of one beep follow each other closely, so only the first is noted. Marks
            // are at least 800 ms apart, so the next beep counts anew.
            if (ms - lastLoudMs > 200) beeps.push_back(ms);
            lastLoudMs = ms;
        }
    }
    int BeepAfter(int ms) const {
        // lower_bound needs rising times, which the order of the file gives. With no beep left,
        // the answer is too large to pass the check in the test.
        const auto found = std::ranges::lower_bound(beeps, ms);
        return found == beeps.end() ? INT32_MAX : *found;
    }
    std::map<int, int> pictures;
    std::vector<int> beeps;
};

TEST(StreamTime, WhateverBefallsAStreamItsSoundStaysBesideItsPictures) {
    constexpr int kSeeds = 24, kTolerance = 150;
    SetLogCallback([](int, const char*) {});
    const test::TempDir dir;
    for (int seed = 0; seed < kSeeds; ++seed) {
        const Stream stream(seed);
        SCOPED_TRACE("seed " + std::to_string(seed) + ": " + stream.Text());
        Recording(stream, dir.File("a.flv"));
        Marks found(test::ReadFile(dir.File("a.flv")));
        for (int mark = 0; mark < int(stream.marks.size()); ++mark) {
            if (!stream.IsWhole(mark)) continue;
            // Asked first, because the [] below would add a missing mark with time 0.
            ASSERT_TRUE(found.pictures.contains(mark)) << mark;
            const int at = found.pictures[mark];
            // The first beep from 150 ms before the picture on must come less than 150 ms after
            // it. Pictures are 200 ms apart, so a beep that is off by a whole picture fails.
            ASSERT_LT(found.BeepAfter(at - kTolerance), at + kTolerance) << "mark " << mark;
            // A break that begins while frames are held up seems shorter.
            ASSERT_NEAR(at, stream.marks[size_t(mark)], stream.isHeldUp ? 3000 : kTolerance)
                << "mark " << mark;
        }
    }
    SetLogCallback(nullptr);
}

}  // namespace
}  // namespace AVE
