/*
 * Writes the volumes of the playing streams as JSON lines into a file beside the record. On a tick
 * for which IsDue() says yes, Write() builds a line and posts it; opening, writing and closing are
 * tasks on the file's own thread. A negative m_ticks means that there is no file.
 */
#include "engine/control/sound_levels.h"

#include <cstdio>
#include <optional>
#include <utility>

#include "engine/framework/log.h"
#include "engine/framework/queue_thread.h"
#include "engine/framework/retired_threads.h"
#include "engine/record/path_turn.h"

namespace AVE {
namespace {

constexpr int kTicksPerSecond = 50;
constexpr size_t kMaxStreams = 100;
constexpr int kMaxWaiting = 60;  // lines, while a disk stalls; later ones are dropped

std::string Quoted(const std::string& text) {
    std::string out = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') out += '\\';
        // The cast keeps the bytes of UTF-8 letters, which are negative where char is signed.
        // Control characters are dropped.
        if (uint8_t(c) >= 0x20) out += c;
    }
    return out + '"';
}

// 0 to 100, for levels that a sound can have.
int Volume(float peak) {
    // Full scale, 32767, gives 100.4 and so 100; 16384 gives 50.
    return int(peak * 0.00305f + 0.5f) & 0xFF;
}

}  // namespace

// Its tasks own it.
struct CSoundLevels::File : std::enable_shared_from_this<File> {
    explicit File(std::string name) : path(std::move(name)), turn(path) {}

    bool Post(std::function<void()> task) {
        return thread->Post([self = shared_from_this(), task = std::move(task)] {
            task();
            return 0;
        });
    }
    void PostOpen() {
        thread->Start("sound_levels");
        const bool isPosted = Post([this] {
            turn->Wait();
            // "w" empties an existing file, and "e" keeps the descriptor from programs that the
            // process starts.
            file = fopen(path.c_str(), "we");
            if (!file) LogError("[ERROR] sound levels -- can't open %s\n", path.c_str());
        });
        // With no thread the close task can't run either, and whoever waits for isClosed would
        // hang.
        if (!isPosted) SetClosed();
    }
    void PostLine(const std::string& line) {
        if (waiting >= kMaxWaiting) return;
        ++waiting;
        Post([this, line] {
            --waiting;
            if (file && fputs(line.c_str(), file) >= 0) fflush(file);
        });
    }
    void PostClose() {
        Post([this] {
            // Both Finish() and the function from Open() may post a close; the second finds null
            // here.
            if (file) fclose(std::exchange(file, nullptr));
            SetClosed();
        });
    }
    void SetClosed() {
        turn.reset();
        isClosed = true;
        isClosed.notify_all();
    }

    const std::string path;
    const std::shared_ptr<CQueueThread> thread =
        std::make_shared<CQueueThread>(CQueueThread::kUnbounded);
    std::optional<CPathTurn> turn;
    FILE* file = nullptr;
    std::atomic<int> waiting{0};
    std::atomic<bool> isClosed{false};
};

std::function<void()> CSoundLevels::Open(const std::string& recordPath) {
    // "a/mix.mp4" becomes "a/mix.sw"; a path without a dot just gets ".sw" added.
    const auto file = std::make_shared<File>(recordPath.substr(0, recordPath.rfind('.')) + ".sw");
    file->PostOpen();
    {
        std::lock_guard lock(m_mutex);
        m_file = file;
    }
    m_writeNow = true;
    m_ticks = 0;
    // It holds the File and not this object, so it still works after Finish() has emptied m_file.
    return [file] {
        file->PostClose();
        file->isClosed.wait(false);
    };
}

void CSoundLevels::Finish() {
    m_ticks = -1;
    std::shared_ptr<File> file;
    {
        std::lock_guard lock(m_mutex);
        file.swap(m_file);
    }
    if (!file) return;
    file->PostClose();
    RetireThread(file->thread);
}

bool CSoundLevels::IsDue() {
    if (m_ticks < 0) return false;
    // The count goes up first, so time runs on while the first line is pending. Until Write() gets
    // a level, m_writeNow makes every tick due.
    return ++m_ticks % kTicksPerSecond == 0 || m_writeNow;
}

void CSoundLevels::Write(const std::vector<Level>& levels) {
    if (levels.empty()) return;
    m_writeNow = false;
    if (levels.size() > kMaxStreams) {
        Log("[Warning] too many actived play channels\n");
        return;
    }
    // Whole seconds: tick 125 gives 2.
    std::string line =
        "{\"time\":" + std::to_string(m_ticks / kTicksPerSecond) + ", \"sound_wave\":[";
    for (bool isFirst = true; const Level& level : levels) {
        if (!std::exchange(isFirst, false)) line += ",";
        line += "{\"stream_id\":" + Quoted(level.streamId) +
                ", \"volume\":" + std::to_string(Volume(level.peak)) + "}";
    }
    line += "]}\n";
    std::lock_guard lock(m_mutex);
    if (m_file) m_file->PostLine(line);
}

}  // namespace AVE
