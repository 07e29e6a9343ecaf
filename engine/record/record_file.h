#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/record/record_types.h"

namespace AVE {

// Where the bytes of one container go: a file, or the application's data sink. Collects them, so
// that the disk sees few large writes.
//
// The first failure sticks: later bytes are refused, and Failure() tells the record's end reason.
class CRecordFile {
public:
    static constexpr int kMinCache = 65408;
    static constexpr int kMaxCache = 1048576;

    // `total` counts the bytes that were taken; `instance` stands in log lines.
    CRecordFile(int instance, int cacheLimit, std::atomic<uint64_t>& total)
        : m_instance(instance), m_cacheLimit(size_t(cacheLimit)), m_total(total) {}
    ~CRecordFile() { Close(); }
    CRecordFile(const CRecordFile&) = delete;
    CRecordFile& operator=(const CRecordFile&) = delete;

    // Creates or empties the file. False, with errno set, when that fails.
    bool Open(const std::string& path);
    // Writes behind the `begin` bytes that the sink holds already. The references outlive the file.
    // False: the sink can't be moved there.
    bool OpenSink(const RecordSinks& sinks, const RecordSettings& record, int64_t begin);

    bool Write(const uint8_t* data, size_t size);
    // The new position, or -1.
    int64_t Seek(int64_t offset, int whence);
    int64_t Position() const { return m_position; }
    int64_t Size() const { return m_size; }
    bool Flush();
    // Writes out what is left. Failures show in Failure().
    void Close();

    // Keeps `bytes` of disk free behind the end of the file, so that a container which needs an
    // index at its end still gets it on a full disk: the disk then counts as full that much
    // earlier. File systems that can't reserve ignore it.
    void Reserve(int64_t bytes) { m_reserve = bytes; }

    const std::string& Path() const { return m_path; }  // empty for a sink
    std::optional<RecordEnd> Failure() const { return m_failure; }

private:
    bool WriteOut(const uint8_t* data, size_t size);
    bool KeepReserve();
    void Fail(RecordEnd reason, int64_t taken);

    const int m_instance;
    const size_t m_cacheLimit;
    std::atomic<uint64_t>& m_total;
    std::string m_path;
    int m_fd = -1;
    const RecordSinks* m_sinks = nullptr;
    const RecordSettings* m_record = nullptr;  // for the sinks
    int64_t m_begin = 0;                       // of this file within the sink
    std::vector<uint8_t> m_cache;
    int64_t m_position = 0;  // where the next byte given to Write belongs
    int64_t m_size = 0;
    int64_t m_reserve = 0;
    int64_t m_reservedTo = 0;
    std::optional<RecordEnd> m_failure;
    bool m_refusing = false;
};

}  // namespace AVE
