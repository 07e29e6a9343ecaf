/*
 * Gathers a container's bytes in a cache and hands them in blocks to a file descriptor or to the
 * application's sink. Write fills the cache, Flush passes it to WriteOut, and Seek and Close flush
 * first. m_position counts cached bytes as well, so the cache is a run of bytes that ends there.
 * m_failure keeps the first reason for the record's end, while m_refusing stops further output; a
 * disk too full for the reserve sets just the former.
 */
#include "engine/record/record_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "engine/framework/log.h"

namespace AVE {
namespace {

// Space is reserved this much further than needed, so that few calls are made for it.
constexpr int64_t kReserveStep = 4 << 20;

// A used-up quota counts as a full disk, since the record can't grow in either case.
RecordEnd ReasonOf(int error) {
    switch (error) {
        case ENOSPC:
        case EDQUOT:
            return kRecordDiskFull;
        case EBADF:
            return kRecordBadDescriptor;
        default:
            return kRecordWriteFailed;
    }
}

}  // namespace

bool CRecordFile::Open(const std::string& path) {
    m_fd = open(path.c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_CLOEXEC, 0666);
    if (m_fd < 0) return false;
    m_path = path;
    return true;
}

bool CRecordFile::OpenSink(const RecordSinks& sinks, const RecordSettings& record, int64_t begin) {
    m_record = &record;
    m_sinks = &sinks;
    m_begin = begin;
    // A container without an index at its end never moves the sink, which may not be able to.
    return begin == 0 || !sinks.seek || Seek(0, SEEK_SET) == 0;
}

bool CRecordFile::Write(const uint8_t* data, size_t size) {
    // With a limit of 65408 and 60000 bytes cached, 10000 more first send out the 60000. A block
    // above the limit is still cached whole and leaves with the next flush. True means that the
    // bytes were cached, not that they were written.
    if (m_cache.size() + size > m_cacheLimit && !Flush()) return false;
    m_cache.insert(m_cache.end(), data, data + size);
    m_position += int64_t(size);
    m_size = std::max(m_size, m_position);
    return true;
}

int64_t CRecordFile::Seek(int64_t offset, int whence) {
    // WriteOut derives the block's place from m_position, so the cache must be empty before that
    // moves.
    if (!Flush()) return -1;
    const int64_t target = whence == SEEK_SET   ? offset
                           : whence == SEEK_CUR ? m_position + offset
                                                : m_size + offset;
    if (m_sinks) {
        if (!m_sinks->seek) {
            Fail(kRecordWriteFailed, -1);
            return -1;
        }
        // The sink gets an offset from its own start: with m_begin 1000 and m_size 500, Seek(-8,
        // SEEK_END) moves it to 1492. For a file, pwrite takes the offset and nothing has to move
        // here.
        const int result = m_sinks->seek(*m_record, m_begin + target, SEEK_SET);
        if (result != 0) {
            Log("[WARNING] Muxer -- %d seek failed: %lld, whence %d\n", m_instance,
                static_cast<long long>(offset), whence);
            return -1;
        }
    }
    m_position = target;
    return target;
}

// The destructor calls this again; by then the cache is empty and m_fd is -1, so nothing happens
// twice.
void CRecordFile::Close() {
    Flush();
    m_cache = std::vector<uint8_t>();
    m_sinks = nullptr;
    if (m_fd < 0) return;
    // Gives back what was reserved behind the end, which is before m_size if the disk refused data.
    // File systems differ in which call does it.
    const int64_t end = lseek(m_fd, 0, SEEK_END);
    if (end >= 0 && m_reservedTo > end && ftruncate(m_fd, end) == 0)
        fallocate(m_fd, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, end, m_reservedTo - end);
    if (close(m_fd) != 0 && !m_failure) Fail(ReasonOf(errno), 0);
    m_fd = -1;
}

bool CRecordFile::Flush() {
    // After a refusal even an empty flush fails, which makes a later Seek fail too.
    if (m_cache.empty()) return !m_refusing;
    const bool written = WriteOut(m_cache.data(), m_cache.size());
    m_cache.clear();
    return written;
}

bool CRecordFile::WriteOut(const uint8_t* data, size_t size) {
    if (m_sinks) {
        if (m_refusing) return false;
        // A sink must take the whole block; a part of it, or no data callback, is a failure.
        const int taken = m_sinks->data ? m_sinks->data(*m_record, data, int(size)) : 0;
        if (taken != int(size)) {
            Fail(kRecordWriteFailed, taken);
            m_refusing = true;
            return false;
        }
        m_total += size;
        return true;
    }
    if (m_refusing || m_fd < 0) return false;
    struct stat status {};
    if (fstat(m_fd, &status) == 0 && status.st_nlink == 0) {
        // Somebody deleted the file: the disk would take the rest of the record and keep nothing.
        errno = ENOENT;
        Fail(kRecordWriteFailed, 0);
        m_refusing = true;
        return false;
    }

    // m_position lies behind the block already: at 300000 with 65000 bytes, writing begins at
    // 235000.
    const int64_t begin = m_position - int64_t(size);
    // Without m_refusing, later writes still reach the disk, so the container can put its index
    // into the reserved space.
    if (!KeepReserve()) Fail(kRecordDiskFull, 0);  // and go on: this much is still free
    size_t done = 0;
    while (done < size) {
        const ssize_t count = pwrite(m_fd, data + done, size - done, begin + int64_t(done));
        if (count < 0 && errno == EINTR) continue;
        // A short write goes round the loop again, but a count of 0 would do so forever and
        // therefore counts as a failure.
        if (count <= 0) {
            Fail(count < 0 ? ReasonOf(errno) : kRecordWriteFailed, int64_t(done));
            m_refusing = true;
            return false;
        }
        done += size_t(count);
    }
    m_total += size;
    return true;
}

bool CRecordFile::KeepReserve() {
    if (m_reserve == 0 || m_position + m_reserve <= m_reservedTo) return true;
    // With 1 MiB to keep free at position 10 MiB, this reserves up to 15 MiB, or up to 11 MiB if
    // the disk hasn't that much. In the first case no further call is needed until the position
    // passes 14 MiB.
    for (const int64_t extra : {kReserveStep, int64_t{0}}) {
        const int64_t to = m_position + m_reserve + extra;
        if (fallocate(m_fd, FALLOC_FL_KEEP_SIZE, m_reservedTo, to - m_reservedTo) == 0) {
            m_reservedTo = to;
            return true;
        }
        // Other errors say nothing about free space, so the record goes on without a reserve.
        if (errno != ENOSPC && errno != EDQUOT) return true;
    }
    return false;
}

void CRecordFile::Fail(RecordEnd reason, int64_t taken) {
    // Later failures often follow from the first, so its reason stays. The log line prints errno,
    // which callers must not disturb before they come here.
    if (m_failure) return;
    LogError("[ERROR] Muxer -- %d write data error[%d]:, %lld, stop muxer.\n", m_instance, errno,
             static_cast<long long>(taken));
    m_failure = reason;
}

}  // namespace AVE
