// Keeps everything that a source sends down its two pins.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

#include "engine/framework/module_base.h"

namespace test {

// One delivered frame, copied out field by field, so a test can look at it long after the callback
// has returned.
struct SinkFrame {
    bool video = false;
    int64_t dts = 0;
    int64_t pts = 0;
    uint32_t flags = 0;
    uint16_t sequence = 0;
    int32_t codec = 0;
    std::vector<uint8_t> payload;

    bool IsConfig() const { return flags & AVE::kFrameConfig; }
    bool IsKey() const { return flags & AVE::kFrameKey; }
};

// The callbacks that Pin() hands out hold a bare pointer to the sink, so it must outlive each pin
// made from it. One mutex guards the three records, and the getters return copies, so a test may
// read while a source still delivers.
class FrameSink {
public:
    AVE::ModulePin Pin(bool video) {
        const std::string name = video ? "video" : "audio";
        AVE::ModulePin pin;
        pin.data = [this, video](AVE::MediaFrame& f) {
            const auto bytes = f.Payload();
            std::lock_guard lock(m_mutex);
            // The payload is copied within the callback, since the frame is only lent by
            // reference.
            m_frames.push_back({video,
                                f.dts,
                                f.pts,
                                f.flags,
                                f.sequence,
                                f.format.codec,
                                {bytes.begin(), bytes.end()}});
            // Without KeepOrder() the event text holds just formats and commands. With it, a key
            // frame and a delta frame look alike: "v ".
            if (m_order) m_events += video ? "v " : "a ";
            m_changed.notify_all();
            return 0;
        };
        // A format wakes nobody: WaitForFrames() looks at the number of frames alone.
        pin.format = [this, video](const AVE::MediaFormat& f) {
            std::lock_guard lock(m_mutex);
            m_formats.push_back(f);
            Event(video, f.kind == AVE::MediaFormat::kSignal ? "signal" : "format");
            return 0;
        };
        pin.command = [this, video](const AVE::ModuleCommand& c) {
            std::lock_guard lock(m_mutex);
            Event(video, c.code == AVE::ModuleCommand::kBeginOfStream ? "begin"
                         : c.code == AVE::ModuleCommand::kEndOfStream ? "end"
                                                                      : "?");
            return 0;
        };
        return pin;
    }

    // With frames too: "a" and "v".
    void KeepOrder() { m_order = true; }

    std::vector<SinkFrame> Frames() const {
        std::lock_guard lock(m_mutex);
        return m_frames;
    }
    std::vector<AVE::MediaFormat> Formats() const {
        std::lock_guard lock(m_mutex);
        return m_formats;
    }
    void Clear() {
        std::lock_guard lock(m_mutex);
        m_frames.clear();
        m_formats.clear();
        m_events.clear();
    }
    // Like "audio:begin video:signal audio:format "; forgets them.
    std::string TakeEvents() {
        std::lock_guard lock(m_mutex);
        return std::exchange(m_events, {});
    }
    // Counts the frames of both pins together since the last Clear(), and returns at once if
    // enough are there already. False means that the time ran out first.
    bool WaitForFrames(size_t count, std::chrono::milliseconds timeout = std::chrono::seconds(10)) {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, timeout, [&] { return m_frames.size() >= count; });
    }

private:
    // The caller must hold m_mutex. Locking it again in here would hang or worse, as std::mutex is
    // not recursive.
    void Event(bool video, const char* what) {
        m_events += std::string(video ? "video:" : "audio:") + what + " ";
    }

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    // KeepOrder() sets this without the lock, so it belongs before the first frame.
    bool m_order = false;
    std::vector<SinkFrame> m_frames;
    std::vector<AVE::MediaFormat> m_formats;
    std::string m_events;
};

}  // namespace test
