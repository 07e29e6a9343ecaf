#include "av/live/log_archive.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zip.h>

#include <algorithm>
#include <memory>

#include "base/file.h"
#include "base/log.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "LogUploader";
constexpr size_t kPiece = 512000;

struct CloseZip {
    void operator()(void* zip) const { zipClose(zip, nullptr); }
};

// The service knows the logs by the names of the copies that used to be packed.
std::string EntryName(const std::string& file) {
    return file.substr(file.rfind('/') + 1) + ".txt";
}

// Where the part to be sent begins.
uint64_t FindStart(vumo::io::CFile& file, uint64_t size) {
    if (size <= kMaxArchivedLog) return 0;
    uint64_t start = size - kMaxArchivedLog;
    std::string piece(kPiece, '\0');
    file.Seek(int64_t(start), SEEK_SET);
    const int64_t read = file.Read(piece.data(), piece.size());
    const size_t lineEnd = piece.substr(0, size_t(std::max<int64_t>(read, 0))).find('\n');
    return lineEnd == piece.npos ? start : start + lineEnd + 1;
}

// False: the archive is damaged.
bool AddFile(zipFile zip, const std::string& path) {
    vumo::io::CFile file;
    const int64_t size = file.OpenNoFollow(path.c_str()) ? file.GetSize() : 0;
    if (size <= 0) {
        TV_LOG(ESYSLOG_WARNING, "[LogUploader::CreateZipFile], open file %s failed. size: %llu",
               path.c_str(), 0ull);
        return true;
    }
    const uint64_t start = FindStart(file, uint64_t(size));
    uint64_t left = uint64_t(size) - start;
    file.Seek(int64_t(start), SEEK_SET);
    const zip_fileinfo noDate{};
    if (zipOpenNewFileInZip(zip, EntryName(path).c_str(), &noDate, nullptr, 0, nullptr, 0, nullptr,
                            Z_DEFLATED, Z_DEFAULT_COMPRESSION) != ZIP_OK) {
        TV_LOG(ESYSLOG_ERROR, "[LogUploader::CreateZipFile], add new file %s failed.",
               path.c_str());
        return false;
    }
    std::string piece(kPiece, '\0');
    bool isWritten = true;
    while (left > 0 && isWritten) {
        const int64_t read = file.Read(piece.data(), std::min<uint64_t>(left, piece.size()));
        if (read <= 0) break;
        left -= uint64_t(read);
        isWritten = zipWriteInFileInZip(zip, piece.data(), unsigned(read)) == ZIP_OK;
    }
    if (zipCloseFileInZip(zip) != ZIP_OK || !isWritten) return false;
    TV_LOG(ESYSLOG_NOTICE, "[LogUploader::CreateZipFile] added file %s, size: %llu", path.c_str(),
           static_cast<unsigned long long>(uint64_t(size) - start));
    return true;
}

}  // namespace

bool CreateZipFile(const std::string& archive, const std::vector<std::string>& files) {
    // Only for its owner, like the logs.
    unlink(archive.c_str());
    const int fd =
        open(archive.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, S_IRUSR | S_IWUSR);
    // By the descriptor: the name may lead elsewhere by now.
    const std::string opened = "/proc/self/fd/" + std::to_string(fd);
    std::unique_ptr<void, CloseZip> zip(fd < 0 ? nullptr
                                               : zipOpen(opened.c_str(), APPEND_STATUS_CREATE));
    if (fd >= 0) close(fd);
    bool isWhole = zip != nullptr;
    for (const std::string& file : files) isWhole = isWhole && AddFile(zip.get(), file);
    if (zip) isWhole = zipClose(zip.release(), nullptr) == ZIP_OK && isWhole;
    if (isWhole) return true;
    TV_LOG(ESYSLOG_ERROR, "[LogUploader::CreateZipFile], CREATE ZIP FILE FAILED.");
    unlink(archive.c_str());
    return false;
}

}  // namespace VUMO::AV
