#pragma once

#include <cstdint>
#include <mutex>

namespace AVE {

// The judge of time at a record's door: makes of the time stamps of a stream, which restart, jump
// by hours and step back, one line that does none of it. Audio and video share the line, so that
// both move together. Behind it only a container's own rules change a time.
//
// Time stamps are in units of 100 ns. The wall clock is monotonic, and tells when the stream
// brought a frame: what an encoder held back may come later than the other medium's next frames.
// The media may come on two threads, the frames of each on one.
class CTsConvertor {
public:
    enum class Medium { Audio, Video };

    // Where the first frame of a record stands. The other medium may have begun before it.
    static constexpr int64_t kBegin = 100000000;

    explicit CTsConvertor(int instance);

    // The stream begins anew: the next time stamp continues behind the highest one, as much later
    // as the wall clock ran on without media. One that follows the last ones goes on with them.
    void Reset();

    // The frame's time on the line, never below that of the medium's frame before it.
    //
    // A time stamp that leaves the medium's line, by more than a second back or by more than ten
    // ahead of the clock, is a jump of the stream: the line goes on without it. So is every gap
    // once the line leads the clock by a minute, or a few bytes could make hours of record: a step
    // of more than two frames, where their duration is known. Frames without gaps may lead by 6
    // hours. The other medium follows when its own time jumps: what it still sends from before
    // stays where it belongs.
    int64_t Convert(Medium medium, int64_t timeStamp, int64_t wallMs, int64_t duration = 0);

private:
    struct Texts;  // what the log says of a medium

    // What one medium has put on the line so far.
    struct Track {
        const Texts* texts = nullptr;
        bool started = false;
        uint32_t epoch = 0;
        int64_t offset = 0;  // that put its newest frame on the line
        int64_t last = 0;    // the stream's time there,
        int64_t lastWallMs = 0;
        int64_t out = 0;          // and the one given to the frame
        bool leads = false;       // the second is ahead of the first, since that stepped back
        int64_t newest = 0;       // of the stream since then
        int64_t longestStep = 0;  // that is no gap
        int64_t pace = 0;         // from one frame to the next; 0 when not known
        uint32_t repairs = 0;
    };

    int64_t OnLine(int64_t timeStamp, int64_t wallMs, Track& track);
    bool GoesOn(int64_t timeStamp, int64_t wallMs, const Track& track) const;
    // These return what puts the time stamp on the line.
    int64_t BeginLine(int64_t timeStamp, int64_t wallMs);
    int64_t Join(int64_t timeStamp, int64_t wallMs, const Track& track);
    int64_t Follow(int64_t timeStamp, int64_t wallMs, const Track& track);
    int64_t Jump(int64_t timeStamp, int64_t wallMs, const Track& last);
    int64_t Misfit(int64_t converted, int64_t wallMs, bool goesOn) const;
    bool InLine(int64_t converted, int64_t wallMs, const Track& last, int64_t maxStepBack) const;
    int64_t Lead(int64_t wallMs) const;  // of the line over the clock
    int64_t KeepRising(int64_t converted, Track& track) const;
    void LogStepBack(Track& track) const;
    void Passed(int64_t converted, int64_t wallMs, Track& track);

    const int m_instance;
    std::mutex m_mutex;  // guards what follows
    Track m_audio;
    Track m_video;
    Track m_lastPassed;  // of either medium, by the wall clock
    bool m_first = true;
    bool m_rebase = false;
    uint32_t m_epoch = 0;
    int64_t m_begin = kBegin;  // of the stream's newest run
    int64_t m_offset = 0;
    int64_t m_offsetBeforeJump = 0;
    uint32_t m_jumps = 0;
    uint32_t m_soundGaps = 0;
    int64_t m_highest = kBegin;
    int64_t m_firstWallMs = 0;
    int64_t m_lead = 0;  // of the line over the time that has really passed
};

}  // namespace AVE
