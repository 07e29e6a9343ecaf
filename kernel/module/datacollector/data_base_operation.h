// The local database of everything that waits to be reported, shared by the data collector and the
// speed logger. Any thread: opening and deleting exclude the other operations.
// Without an open database every operation answers false and nothing is kept. A damaged database is
// repaired, and made anew when that fails; what was in it is lost then. After a full disk it stores
// again within a minute. One that can't be opened for want of room or descriptors stays as it is.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <shared_mutex>
#include <string>
#include <string_view>

namespace leveldb {
class Cache;
class DB;
struct Options;
class Status;
}  // namespace leveldb

class DataBaseOperation {
public:
    DataBaseOperation();
    ~DataBaseOperation();
    DataBaseOperation(const DataBaseOperation&) = delete;
    DataBaseOperation& operator=(const DataBaseOperation&) = delete;

    // name: the full path of the database's folder. False also while another process has it open.
    bool OpenDB(const std::string& name);
    // Tries again what OpenDB() could not do. True: it is open now, and holds what it held.
    bool OpenLate();
    // Closes the database and removes its files.
    void DeleteDB(const std::string& name);
    std::string Name() const;

    // Every entry in byte order of its key. The value is as stored: scrambled, of the same length.
    // The callback must not use this object.
    void IteratorDB(
        const std::function<void(std::string_view key, std::string_view value)>& callback) const;

    bool AddData(const std::string& key, std::string_view value);
    bool ReadData(const std::string& key, std::string& out);
    bool DeleteData(const std::string& key);

    // Between attempts to get a database going again that can't be opened or refuses to store.
    std::chrono::milliseconds retryInterval{60000};

private:
    leveldb::Options Options() const;
    leveldb::Status TryOpen();
    bool Open();
    bool Reopen();
    bool IsTimeToRetry();
    bool Put(const std::string& key, std::string_view value);
    void DeleteLocked(const std::string& name);

    mutable std::shared_mutex m_mutex;
    const std::unique_ptr<leveldb::Cache> m_cache;
    std::unique_ptr<leveldb::DB> m_db;
    std::string m_name;
    bool m_isOurs = false;  // was opened, so that no other process has written to it since
    std::chrono::steady_clock::time_point m_lastRetry;
};
