#pragma once

#include <cstdint>
#include <deque>

#include "engine/framework/media_frame.h"

namespace AVE {

// Chooses which picture of an input each picture of the mix shows.
//
// Pictures come a little early or late, and the mix asks on a clock of its own. So one after the
// other is shown, and the newest waits its turn: none is lost for coming just before another. Only
// when it had to wait longer than pictures usually scatter, because its input is faster than the
// mix, the one before it is left out.
//
// Times are of the mix's clock, in units of 100 ns. One thread at a time.
class CPictureQueue {
public:
    // How far pictures of a steady stream may scatter without being lost or shown twice.
    static constexpr int64_t kScatter = 400000;

    // Keeps a copy. -1: there is no memory for it.
    int Push(MediaFrame& picture, int64_t now);
    // For the mix's picture of that time. Null while there is none; valid until the next call.
    MediaFrame* Choose(int64_t time);
    void Clear();

private:
    struct Waiting {
        MediaFrame picture;
        int64_t since;
    };

    Ref<CDataBlockPool> m_pool;  // for pictures that don't lie in blocks of their own
    std::deque<Waiting> m_waiting;
    MediaFrame m_shown;
};

}  // namespace AVE
