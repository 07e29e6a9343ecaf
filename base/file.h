#pragma once

#include <cstdint>
#include <cstdio>

#include "base/strutf16.h"
#include "tivora/strutf8.h"

namespace vumo::io {

// An open file, closed with the object. One thread at a time.
// Without an open file Seek, SetSize and Flush give false, the others -1.
class CFile {
public:
    CFile() = default;
    CFile(const CFile&) = delete;
    CFile& operator=(const CFile&) = delete;
    virtual ~CFile() { Close(); }

    // Modes as for fopen(). False also for a named pipe, which could hold up its thread for ever,
    // and when a file is open already, which then stays open.
    bool Open(const char* path, const char* mode);
    bool Open(const strutf16& path, const char* mode);
    // For reading, and only the file itself: not what somebody else's link leads to.
    bool OpenNoFollow(const char* path);
    bool IsOpen() const { return m_file != nullptr; }
    // False: what was still buffered did not reach the file.
    bool Close();

    void Attach(FILE* file);
    FILE* Detach();

    bool Seek(int64_t offset, int whence);
    int64_t Tell();
    int64_t GetSize();
    bool SetSize(int64_t length);
    // The count of bytes moved: less than n at the end of the file, or when the disk fails.
    int64_t Read(void* buffer, uint64_t n);
    int64_t Write(const void* data, uint64_t n);
    bool Flush();

    // As given to Open(), with "/" for "\".
    const strutf16& GetPath() const { return m_path; }

private:
    bool Usable() const;

    FILE* m_file = nullptr;
    strutf16 m_path;
};

// An open folder, for its path.
class CFolder {
public:
    bool Open(const char* path, const char* mode) { return m_folder.Open(path, mode); }
    const strutf16& GetPath() const { return m_folder.GetPath(); }

private:
    CFile m_folder;
};

}  // namespace vumo::io

// Paths are UTF-8, or UTF-16 in the second form.

// 0 when the file cannot be opened.
uint64_t vumofile_size(const char* path);
uint64_t vumofile_size(const vumo::strutf16& path);
// Copies as many bytes as the source has at the start. False: there is no new target, whole or
// in part.
bool vumofile_copy(const char* source, const char* target);
bool vumofile_copy(const vumo::strutf16& source, const vumo::strutf16& target);
// Also true for what exists but cannot be examined.
bool vumofile_exists(const char* path);
bool vumofile_exists(const vumo::strutf16& path);
bool vumofile_rename(const char* from, const char* to);
bool vumofile_rename(const vumo::strutf16& from, const vumo::strutf16& to);
bool vumofile_remove(const char* path);
bool vumofile_remove(const vumo::strutf16& path);

bool vumofolder_exists(const char* path);
bool vumofolder_exists(const vumo::strutf16& path);
// Creates missing parents too. False when the folder exists already.
bool vumofolder_create(const char* path);
bool vumofolder_create(const vumo::strutf16& path);
// True when the folder is there afterwards, whoever created it.
bool vumofolder_ensure(const char* path);

// Free bytes of the file system that holds the path; 0 when it cannot be asked.
uint64_t vumofile_fsinfo(const char* path, uint64_t* total = nullptr);
uint64_t vumofile_fsinfo(const vumo::strutf16& path, uint64_t* total = nullptr);

// The folder of the running program, with a slash at its end; null when it cannot be told.
const char* vumofile_exe_dir();
