#pragma once

#include "engine/framework/rate_limit.h"

namespace AVE {

// For lines that a peer can cause with every packet: ten a minute tell what is wrong, more would
// only push others out of the log. One thread.
class CLogLimit : public CRateLimit {
public:
    CLogLimit() : CRateLimit(10, 60000) {}
};

}  // namespace AVE
