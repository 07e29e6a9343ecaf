#include "base/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/log.h"

namespace {

constexpr char kTag[] = "vumofile";
constexpr uint64_t kCopyChunk = 512000;

std::string WithSlashes(std::string path) {
    std::replace(path.begin(), path.end(), '\\', '/');
    return path;
}

// As fopen() does, but never waits for the other end of a pipe: there is none where a file is
// expected. `more`: further flags of open().
std::FILE* OpenFile(const char* path, const char* mode, int more) {
    const bool both = std::strchr(mode, '+') != nullptr;
    int flags = both ? O_RDWR : *mode == 'r' ? O_RDONLY : O_WRONLY;
    if (*mode != 'r') flags |= O_CREAT | (*mode == 'a' ? O_APPEND : O_TRUNC);
    const int fd = open(path, flags | more | O_NONBLOCK | O_CLOEXEC, 0666);
    if (fd < 0) return nullptr;
    struct stat info;
    const bool isFile = fstat(fd, &info) == 0 && !S_ISFIFO(info.st_mode) &&
                        fcntl(fd, F_SETFL, fcntl(fd, F_GETFL) & ~O_NONBLOCK) == 0;
    std::FILE* const file = isFile ? fdopen(fd, mode) : nullptr;
    if (!file) close(fd);
    return file;
}

bool CopyBytes(vumo::io::CFile& from, vumo::io::CFile& to) {
    const int64_t size = from.GetSize();
    const auto buffer = std::make_unique<char[]>(kCopyChunk);
    for (int64_t left = size; left > 0;) {
        const auto count = static_cast<int64_t>(std::min<uint64_t>(left, kCopyChunk));
        if (from.Read(buffer.get(), count) != count || to.Write(buffer.get(), count) != count)
            return false;
        left -= count;
    }
    return size >= 0;
}

}  // namespace

namespace vumo::io {

bool CFile::Open(const char* path, const char* mode) {
    if (!path || !mode) {
        vumolog_print_inner(ESYSLOG_ERROR, kTag, __LINE__, "illegal agurment!");
        return false;
    }
    if (m_file) {
        vumolog_print_inner(ESYSLOG_WARNING, kTag, __LINE__, "CFile object is under used!");
        return false;
    }
    m_file = OpenFile(path, mode, 0);
    if (!m_file) {
        vumolog_print_inner(ESYSLOG_DEBUG, kTag, __LINE__, "failed to open file[%s]!", path);
        return false;
    }
    m_path = WithSlashes(path).c_str();
    return true;
}

bool CFile::OpenNoFollow(const char* path) {
    if (m_file) return false;
    m_file = OpenFile(path, "rb", O_NOFOLLOW);
    m_path = WithSlashes(path).c_str();
    return m_file != nullptr;
}

bool CFile::Open(const strutf16& path, const char* mode) {
    return Open(strutf8(path).c_str(), mode);
}

bool CFile::Close() {
    return !m_file || std::fclose(std::exchange(m_file, nullptr)) == 0;
}

void CFile::Attach(FILE* file) {
    Close();
    m_file = file;
}
FILE* CFile::Detach() {
    return std::exchange(m_file, nullptr);
}

bool CFile::Usable() const {
    if (!m_file) vumolog_print_inner(ESYSLOG_ERROR, kTag, __LINE__, "illegal operating!");
    return m_file != nullptr;
}

bool CFile::Seek(int64_t offset, int whence) {
    return Usable() && fseeko(m_file, offset, whence) == 0;
}
int64_t CFile::Tell() {
    return Usable() ? ftello(m_file) : -1;
}

int64_t CFile::GetSize() {
    const int64_t position = Tell();
    if (position < 0 || !Seek(0, SEEK_END)) return -1;
    const int64_t size = Tell();
    return Seek(position, SEEK_SET) ? size : -1;
}

bool CFile::SetSize(int64_t length) {
    if (!Usable()) return false;
    // GetSize() also writes out what is buffered, which would make the file longer again.
    return GetSize() == length || ftruncate(fileno(m_file), length) == 0;
}

int64_t CFile::Read(void* buffer, uint64_t n) {
    return Usable() ? static_cast<int64_t>(std::fread(buffer, 1, n, m_file)) : -1;
}
int64_t CFile::Write(const void* data, uint64_t n) {
    return Usable() ? static_cast<int64_t>(std::fwrite(data, 1, n, m_file)) : -1;
}
bool CFile::Flush() {
    return Usable() && std::fflush(m_file) == 0;
}

}  // namespace vumo::io

using vumo::strutf16;
using vumo::strutf8;

uint64_t vumofile_size(const char* path) {
    vumo::io::CFile file;
    if (!file.Open(path, "rb") || !file.Seek(0, SEEK_END)) return 0;
    return static_cast<uint64_t>(std::max<int64_t>(file.Tell(), 0));
}

bool vumofile_copy(const char* source, const char* target) {
    vumo::io::CFile from, to;
    if (!target || !from.Open(source, "rb")) return false;
    // Opening the target empties it, so it must not be the source.
    std::error_code none;
    if (std::filesystem::equivalent(source, target, none) || !to.Open(target, "wb")) return false;
    const bool copied = CopyBytes(from, to);
    if (to.Close() && copied) return true;
    if (std::filesystem::is_regular_file(target, none)) vumofile_remove(target);
    return false;
}

bool vumofile_exists(const char* path) {
    return path && (access(path, F_OK) == 0 || errno != ENOENT);
}
bool vumofile_rename(const char* from, const char* to) {
    return from && to && std::rename(from, to) == 0;
}
bool vumofile_remove(const char* path) {
    return path && std::remove(path) == 0;
}
bool vumofolder_exists(const char* path) {
    return vumofile_exists(path);
}

bool vumofolder_create(const char* path) {
    if (!path) {
        vumolog_print_inner(ESYSLOG_ERROR, kTag, __LINE__, "illegal agurment!");
        return false;
    }
    const std::string_view whole = path;
    const size_t lastOfName = whole.find_last_not_of("/\\");
    const size_t separator = lastOfName == whole.npos ? 0 : whole.find_last_of("/\\", lastOfName);
    if (separator != whole.npos && separator != 0) {
        const std::string parent(whole.substr(0, separator));
        if (!vumofolder_ensure(parent.c_str())) {
            vumolog_print_inner(ESYSLOG_WARNING, kTag, __LINE__, "failed to create path [%s]!",
                                parent.c_str());
            return false;
        }
    }
    if (vumofolder_exists(path)) {
        vumolog_print_inner(ESYSLOG_WARNING, kTag, __LINE__, "path [%s] is aready existed!", path);
        return false;
    }
    return mkdir(path, 0777) == 0;
}

bool vumofolder_ensure(const char* path) {
    // Asked again at the end: another process may have created it meanwhile.
    return vumofolder_exists(path) || vumofolder_create(path) || vumofolder_exists(path);
}

uint64_t vumofile_fsinfo(const char* path, uint64_t* total) {
    if (!path) {
        vumolog_print_inner(ESYSLOG_ERROR, kTag, __LINE__, "fsinfo illegal argument!");
        return 0;
    }
    struct statfs info;
    if (statfs(path, &info) != 0) return 0;
    const auto blockSize = static_cast<uint64_t>(info.f_bsize);
    if (total) *total = info.f_blocks * blockSize;
    return info.f_bfree * blockSize;
}

const char* vumofile_exe_dir() {
    static char folder[1024];
    static const bool known = [] {
        const ssize_t length = readlink("/proc/self/exe", folder, sizeof folder);
        if (length <= 0 || length >= static_cast<ssize_t>(sizeof folder)) {
            std::perror("asd");
            return false;
        }
        const size_t slash = std::string_view(folder, length).rfind('/');
        if (slash == std::string_view::npos) return false;
        folder[slash + 1] = '\0';
        return true;
    }();
    return known ? folder : nullptr;
}

uint64_t vumofile_size(const strutf16& path) {
    return vumofile_size(strutf8(path).c_str());
}
bool vumofile_copy(const strutf16& source, const strutf16& target) {
    return vumofile_copy(strutf8(source).c_str(), strutf8(target).c_str());
}
bool vumofile_exists(const strutf16& path) {
    return vumofile_exists(strutf8(path).c_str());
}
bool vumofile_rename(const strutf16& from, const strutf16& to) {
    return vumofile_rename(strutf8(from).c_str(), strutf8(to).c_str());
}
bool vumofile_remove(const strutf16& path) {
    return vumofile_remove(strutf8(path).c_str());
}
bool vumofolder_exists(const strutf16& path) {
    return vumofolder_exists(strutf8(path).c_str());
}
bool vumofolder_create(const strutf16& path) {
    return vumofolder_create(strutf8(path).c_str());
}
uint64_t vumofile_fsinfo(const strutf16& path, uint64_t* total) {
    return vumofile_fsinfo(strutf8(path).c_str(), total);
}
