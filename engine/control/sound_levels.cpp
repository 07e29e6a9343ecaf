#include "engine/control/sound_levels.h"

#include <cstdio>
#include <utility>

#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr int kTicksPerSecond = 50;
constexpr size_t kMaxStreams = 100;
constexpr int kMaxWaiting = 60;  // lines, while a disk stalls; later ones are dropped

std::string Quoted(const std::string& text) {
    std::string out = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') out += '\\';
        if (uint8_t(c) >= 0x20) out += c;
    }
    return out + '"';
}

// 0 to 100, for levels that a sound can have.
int Volume(float peak) {
    return int(peak * 0.00305f + 0.5f) & 0xFF;
}

}  // namespace

struct CSoundLevels::File {
    explicit File(const std::string& path) : file(fopen(path.c_str(), "we")) {
        if (!file) LogError("[ERROR] sound levels -- can't open %s\n", path.c_str());
    }
    ~File() {
        if (file) fclose(file);
    }
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    FILE* const file;
};

void CSoundLevels::Open(const std::string& recordPath) {
    Close();
    const std::string path = recordPath.substr(0, recordPath.rfind('.')) + ".sw";
    m_thread.Start("sound_levels");
    m_thread.Post([this, path] {
        m_file = std::make_shared<File>(path);
        return 0;
    });
    m_writeNow = true;
    m_ticks = 0;
}

void CSoundLevels::Close() {
    Finish();
    m_thread.Stop();
    m_file.reset();
}

bool CSoundLevels::IsDue() {
    if (m_ticks < 0) return false;
    return ++m_ticks % kTicksPerSecond == 0 || m_writeNow;
}

void CSoundLevels::Write(const std::vector<Level>& levels) {
    if (levels.empty()) return;
    m_writeNow = false;
    if (levels.size() > kMaxStreams) {
        Log("[Warning] too many actived play channels\n");
        return;
    }
    std::string line =
        "{\"time\":" + std::to_string(m_ticks / kTicksPerSecond) + ", \"sound_wave\":[";
    for (bool isFirst = true; const Level& level : levels) {
        if (!std::exchange(isFirst, false)) line += ",";
        line += "{\"stream_id\":" + Quoted(level.streamId) +
                ", \"volume\":" + std::to_string(Volume(level.peak)) + "}";
    }
    line += "]}\n";
    if (m_waiting >= kMaxWaiting) return;
    ++m_waiting;
    const bool posted = m_thread.Post([this, line] {
        --m_waiting;
        if (m_file->file && fputs(line.c_str(), m_file->file) >= 0) fflush(m_file->file);
        return 0;
    });
    if (!posted) --m_waiting;
}

}  // namespace AVE
