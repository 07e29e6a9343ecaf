#pragma once

#include <cstdint>

namespace AVE {

// Thins out a stream of pictures to 30 a second. Times are in units of 100 ns.
class CFramePacer {
public:
    // False: the picture comes too early. Times that go back start anew.
    bool Accept(int64_t time);

private:
    int64_t m_previous = 0;
    int64_t m_lastKept = 0;
    int64_t m_error = 0;  // how late the kept pictures have become
};

}  // namespace AVE
