#include "kernel/module/datacollector/data_base_operation.h"

#include <fcntl.h>
#include <leveldb/cache.h>
#include <leveldb/db.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <mutex>

#include "av/settings/log_writer.h"
#include "av/settings/service_values.h"
#include "base/log.h"

namespace {

constexpr char kTag[] = "DBO";

constexpr size_t kBufferBytes = 1024 * 1024;
constexpr int kOpenAttempts = 6;

// Keeps the records from being read in passing; no protection. Applied twice it restores the text.
std::string Scramble(std::string_view text) {
    std::string out(text);
    VUMO::AV::ScrambleText(out, VUMO::AV::GetServiceValues().databaseScrambleKey);
    return out;
}

// leveldb would wait for ever for the other end of a pipe, and a repair leaves what it can't read
// in a folder "lost".
void RemoveAllButFiles(const std::string& folder) {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error))
        if (!entry.is_regular_file(error)) std::filesystem::remove_all(entry.path(), error);
}

// An input or output error may pass, and leave every file whole. Only "invalid argument" tells of a
// table that is shorter than its index says.
bool IsDamage(const leveldb::Status& status) {
    return !status.IsIOError() || status.ToString().ends_with(strerror(EINVAL));
}

}  // namespace

DataBaseOperation::DataBaseOperation() : m_cache(leveldb::NewLRUCache(kBufferBytes)) {}

DataBaseOperation::~DataBaseOperation() = default;

leveldb::Options DataBaseOperation::Options() const {
    leveldb::Options options;
    options.create_if_missing = true;
    options.paranoid_checks = true;  // else it trusts blocks that it merges, and aborts over them
    options.write_buffer_size = kBufferBytes;
    options.block_cache = m_cache.get();
    return options;
}

bool DataBaseOperation::OpenDB(const std::string& name) {
    TV_LOG(ESYSLOG_NOTICE, "[DataBaseOperation::OpenDB] enter");
    if (name.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[DataBaseOperation::OpenDB] dbName is empty");
        return false;
    }
    std::unique_lock lock(m_mutex);
    m_name = name;
    m_isOurs = Open();
    return m_isOurs;
}

bool DataBaseOperation::OpenLate() {
    std::unique_lock lock(m_mutex);
    if (m_isOurs || m_name.empty() || !IsTimeToRetry()) return false;
    m_isOurs = Open();
    return m_isOurs;
}

bool DataBaseOperation::Open() {
    for (int attempt = 1; attempt <= kOpenAttempts; ++attempt) {
        const leveldb::Status status = TryOpen();
        if (status.ok()) return true;
        TV_LOG(ESYSLOG_ERROR, "[DataBaseOperation::OpenDB] open DataBase failed %s",
               status.ToString().c_str());
        if (!IsDamage(status)) return false;
        if (attempt < kOpenAttempts - 1) {
            TV_LOG(ESYSLOG_NOTICE, "[DataBaseOperation::OpenDB] try reapire db");
            leveldb::RepairDB(m_name, Options());
        } else {
            DeleteLocked(m_name);
        }
    }
    return false;
}

bool DataBaseOperation::IsTimeToRetry() {
    const auto now = std::chrono::steady_clock::now();
    if (now < m_lastRetry + retryInterval) return false;
    m_lastRetry = now;
    return true;
}

leveldb::Status DataBaseOperation::TryOpen() {
    m_db.reset();
    // Only for its owner, like the logs: the records name URLs with all their parameters. Nobody's
    // link leads to another folder, which would lose its rights: this removes all but folders.
    unlink(m_name.c_str());
    mkdir(m_name.c_str(), S_IRWXU);
    const int folder = open(m_name.c_str(), O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (folder < 0) return leveldb::Status::IOError(m_name, strerror(errno));
    fchmod(folder, S_IRWXU);
    close(folder);
    RemoveAllButFiles(m_name);
    leveldb::DB* db = nullptr;
    leveldb::Status status = leveldb::DB::Open(Options(), m_name, &db);
    if (!status.ok()) return status;
    m_db.reset(db);
    // Opening reads no records. A damaged one would show only later, and then nothing could be
    // stored any more, not even after a restart.
    leveldb::ReadOptions everything;
    everything.verify_checksums = true;
    everything.fill_cache = false;
    std::unique_ptr<leveldb::Iterator> entry(m_db->NewIterator(everything));
    for (entry->SeekToFirst(); entry->Valid();) entry->Next();
    status = entry->status();
    entry.reset();
    if (!status.ok()) m_db.reset();
    return status;
}

bool DataBaseOperation::Reopen() {
    std::unique_lock lock(m_mutex);
    if (!m_isOurs || !IsTimeToRetry()) return false;
    TV_LOG(ESYSLOG_NOTICE, "[DataBaseOperation::Reopen]");
    return Open();
}

void DataBaseOperation::DeleteDB(const std::string& name) {
    std::unique_lock lock(m_mutex);
    DeleteLocked(name);
}

void DataBaseOperation::DeleteLocked(const std::string& name) {
    TV_LOG(ESYSLOG_NOTICE, "[DataBaseOperation::DeleteDB] delete db");
    if (name.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[DataBaseOperation::DeleteDB] dbName is empty");
        return;
    }
    m_db.reset();
    leveldb::Options options;
    options.create_if_missing = true;
    leveldb::DestroyDB(name, options);
}

std::string DataBaseOperation::Name() const {
    std::shared_lock lock(m_mutex);
    return m_name;
}

void DataBaseOperation::IteratorDB(
    const std::function<void(std::string_view, std::string_view)>& callback) const {
    std::shared_lock lock(m_mutex);
    if (!m_db) {
        TV_LOG(ESYSLOG_NOTICE, "[DataBaseOperation::IteratorDB] db is not opened");
        return;
    }
    const std::unique_ptr<leveldb::Iterator> entry(m_db->NewIterator(leveldb::ReadOptions()));
    for (entry->SeekToFirst(); entry->Valid(); entry->Next())
        callback({entry->key().data(), entry->key().size()},
                 {entry->value().data(), entry->value().size()});
}

bool DataBaseOperation::AddData(const std::string& key, std::string_view value) {
    if (key.empty()) {
        TV_LOG(ESYSLOG_NOTICE, "[DataBaseOperation::AddData] key is empty");
        return false;
    }
    // After a full disk the library refuses every write until the database is opened afresh.
    return Put(key, value) || (Reopen() && Put(key, value));
}

bool DataBaseOperation::Put(const std::string& key, std::string_view value) {
    std::shared_lock lock(m_mutex);
    if (!m_db) {
        TV_LOG(ESYSLOG_NOTICE, "[DataBaseOperation::AddData] db is not opened");
        return false;
    }
    const leveldb::Status status = m_db->Put(leveldb::WriteOptions(), key, Scramble(value));
    if (!status.ok())
        TV_LOG(ESYSLOG_ERROR, "[DataBaseOperation::AddData] error %s", status.ToString().c_str());
    return status.ok();
}

bool DataBaseOperation::ReadData(const std::string& key, std::string& out) {
    std::shared_lock lock(m_mutex);
    if (!m_db) {
        TV_LOG(ESYSLOG_NOTICE, "[DataBaseOperation::ReadData] db is not opened");
        return false;
    }
    if (key.empty()) {
        TV_LOG(ESYSLOG_NOTICE, "[DataBaseOperation::ReadData] key is empty");
        return false;
    }
    std::string stored;
    const leveldb::Status status = m_db->Get(leveldb::ReadOptions(), key, &stored);
    if (!status.ok()) {
        TV_LOG(ESYSLOG_ERROR, "[DataBaseOperation::ReadData] error %s", status.ToString().c_str());
        return false;
    }
    if (stored.empty()) {
        TV_LOG(ESYSLOG_ERROR, "[DataBaseOperation::ReadData] value is empty");
        m_db->Delete(leveldb::WriteOptions(), key);
        return false;
    }
    out = Scramble(stored);
    return true;
}

bool DataBaseOperation::DeleteData(const std::string& key) {
    std::shared_lock lock(m_mutex);
    if (!m_db) {
        TV_LOG(ESYSLOG_NOTICE, "[DataBaseOperation::DeleteData] db is not opened");
        return false;
    }
    if (key.empty()) {
        TV_LOG(ESYSLOG_NOTICE, "[DataBaseOperation::DeleateData] key is empty");
        return false;
    }
    const leveldb::Status status = m_db->Delete(leveldb::WriteOptions(), key);
    if (!status.ok())
        TV_LOG(ESYSLOG_ERROR, "[DataBaseOperation::DeleteData] error %s",
               status.ToString().c_str());
    return status.ok();
}
