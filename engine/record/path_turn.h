#pragma once

#include <cstdint>
#include <string>

namespace AVE {

// A place in the queue for one path of the process: two records never write it at the same time,
// and none before its folder is made. Folders end with a slash.
class CPathTurn {
public:
    // Behind all who have asked for the path so far.
    explicit CPathTurn(const std::string& path);
    // Lets the next one in.
    ~CPathTurn();
    CPathTurn(const CPathTurn&) = delete;
    CPathTurn& operator=(const CPathTurn&) = delete;

    // Returns when those in front are gone, also those for the folder that it lies in.
    void Wait() const;

private:
    uint64_t m_number;
};

}  // namespace AVE
