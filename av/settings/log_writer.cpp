#include "av/settings/log_writer.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "av/settings/av_context.h"
#include "av/settings/service_values.h"
#include "av/settings/task_runner.h"
#include "av/settings/version.h"
#include "base/control_characters.h"
#include "base/file.h"
#include "base/task_base.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "VumoLog";
constexpr size_t kMaxPending = 16 << 20;

std::string Header() {
    return std::string("*** SDK Version: ") + GetSDKBuildTag() + "\n";
}

class LogWriter {
public:
    struct Files {
        std::string paths[3];  // in rotation order
        uint64_t maxSize = 0;
    };

    // Any thread.
    void Add(std::string text);
    void PostWrite();

    // Below: only on "log".
    void Start(Files files);
    void Close();
    void Restart();
    void WritePending();

private:
    struct CloseFile {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };

    bool Open(const std::string& path);
    void Rotate();
    void Write(std::string text);
    void Put(std::string text);
    void CountAgain();

    std::mutex m_mutex;
    std::vector<std::string> m_pending;
    size_t m_pendingBytes = 0;
    uint64_t m_dropped = 0;
    bool m_posted = false;

    Files m_files;
    std::unique_ptr<std::FILE, CloseFile> m_file;
    bool m_closed = true;    // on purpose; else a missing file is opened again
    uint64_t m_written = 0;  // bytes in the file
    int m_index = 0;
};

std::atomic<int> g_level{ESYSLOG_DEBUG};

// Leaked on purpose: threads log until the process is gone.
LogWriter& Writer() {
    static LogWriter& writer = *new LogWriter;
    return writer;
}

void RunOnLog(Job job) {
    if (CVUMOTaskBase* task = GetLogTask()) PostToTask(std::move(job), task);
}

void LogWriter::Add(std::string text) {
    {
        std::lock_guard lock(m_mutex);
        if (m_pendingBytes + text.size() > kMaxPending) {
            ++m_dropped;
            return;
        }
        m_pendingBytes += text.size();
        m_pending.push_back(std::move(text));
        if (m_posted) return;
        m_posted = true;
    }
    PostWrite();
}

void LogWriter::PostWrite() {
    // The guard notices a job that is dropped with its AV object: the lines stay for the next one.
    struct Posted {
        ~Posted() {
            if (taken) return;
            std::lock_guard lock(Writer().m_mutex);
            Writer().m_posted = false;
        }
        bool taken = false;
    };
    auto posted = std::make_shared<Posted>();
    RunOnLog([this, posted] {
        posted->taken = true;
        WritePending();
    });
}

void LogWriter::WritePending() {
    std::vector<std::string> lines;
    uint64_t dropped;
    {
        std::lock_guard lock(m_mutex);
        lines.swap(m_pending);
        m_pendingBytes = 0;
        dropped = std::exchange(m_dropped, 0);
        m_posted = false;
    }
    if (!m_file && !m_closed) Open(m_files.paths[0]);
    for (std::string& line : lines) Write(std::move(line));
    if (dropped) Write("*** lines dropped: " + std::to_string(dropped));
    if (m_file && std::fflush(m_file.get()) != 0) CountAgain();
}

void LogWriter::Start(Files files) {
    m_files = std::move(files);
    m_written = vumofile_size(m_files.paths[0].c_str());
    m_index = 0;
    m_closed = false;
    // Also when a file is open: it may be another one, or deleted meanwhile.
    Open(m_files.paths[0]);
}

void LogWriter::Close() {
    m_file.reset();
    m_closed = true;
}

void LogWriter::Restart() {
    m_file.reset();
    m_closed = false;
    m_written = 0;
    m_index = 0;
    for (const std::string& path : m_files.paths) unlink(path.c_str());
    if (Open(m_files.paths[0])) Put(Header());
}

bool LogWriter::Open(const std::string& path) {
    m_file.reset();
    // Nobody's link there may lead the log elsewhere, nor a pipe hold it up.
    struct stat found;
    if (lstat(path.c_str(), &found) == 0 && !S_ISREG(found.st_mode)) unlink(path.c_str());
    const int fd =
        open(path.c_str(), O_RDWR | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC,
             S_IRUSR | S_IWUSR);
    if (fd < 0) return false;
    fchmod(fd, S_IRUSR | S_IWUSR);  // also a file that was there: lines name users and streams
    m_file.reset(fdopen(fd, "ab+"));
    if (!m_file) close(fd);
    return m_file != nullptr;
}

void LogWriter::Rotate() {
    m_file.reset();
    m_index = (m_index + 1) % 3;
    const std::string& target = m_files.paths[m_index];
    unlink(target.c_str());
    m_written = 0;
    if (Open(target)) {
        const std::string header = Header();
        Put(header);
        m_written = header.size() + 1;
    } else if (Open(m_files.paths[0])) {
        Put("*** open log file error:" + target + "\n");
    }
}

void LogWriter::Write(std::string text) {
    if (!m_file) return;
    if (m_written > m_files.maxSize) Rotate();
    if (!m_file) return;
    m_written += text.size() + 1;
    Put(std::move(text) + "\n");
}

void LogWriter::Put(std::string text) {
    ScrambleText(text, GetServiceValues().logScrambleKey);
    if (std::fwrite(text.data(), 1, text.size(), m_file.get()) != text.size()) CountAgain();
}

// After a write has failed. Lines that a full disk refuses must not push older ones out.
void LogWriter::CountAgain() {
    struct stat found;
    if (fstat(fileno(m_file.get()), &found) == 0) m_written = uint64_t(found.st_size);
    std::fputc('\n', m_file.get());  // the next line doesn't go on where this one broke off
}

}  // namespace

void ScrambleText(std::string& text, const std::string& key) {
    if (key.empty()) return;
    for (size_t i = 0; i < text.size(); ++i) {
        const char scrambled = static_cast<char>(text[i] ^ key[i % key.size()]);
        const bool stays =
            text[i] == '\0' || text[i] == '\n' || scrambled == '\0' || scrambled == '\n';
        if (!stays) text[i] = scrambled;
    }
}

void vumo_log_hook(esyslog_type level, const char*, int, const char* text, int) {
    if (level <= g_level) Writer().Add(text);
}

void init_log(const char* path, const char* nextPath, const char* lastPath, uint64_t maxSize) {
    LogWriter::Files files{{path, nextPath, lastPath}, maxSize};
    RunOnLog([files = std::move(files)] { Writer().Start(files); });
    vumolog_set_hook(1, vumo_log_hook);
    TV_LOG(ESYSLOG_NOTICE, "*** SDK Version: %s[%x]", GetSDKBuildTag(), GetSDKBuildTime());
}

void close_log() {
    RunOnLog([] { Writer().Close(); });
}

void remove_log_after_upload() {
    RunOnLog([] {
        Writer().Restart();
        TV_LOG(ESYSLOG_NOTICE, "[remove_log_after_upload]");
    });
}

}  // namespace VUMO::AV

void SetLogFileLevel(int level) {
    VUMO::AV::g_level = level;
}

void engine_log_hook(unsigned, const char* text) {
    vumolog_print(1, ESYSLOG_NOTICE, "VumoLog", __LINE__, "%s", text);
}

void PrintConsoleLog(const char* format, ...) {
    char line[10240];
    const time_t now = time(nullptr);
    tm local;
    localtime_r(&now, &local);
    const size_t prefix = strftime(line, sizeof line, "[%Y-%m-%d %H:%M:%S][vumo] ", &local);
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line + prefix, sizeof line - prefix, format, arguments);
    va_end(arguments);
    puts(EscapeControls(line).c_str());
}
