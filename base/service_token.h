#pragma once

#include <cstdint>

#include "base/time_util.h"
#include "tivora/strutf8.h"

// The signed token that requests to the service carry. Any thread.

// The 16 characters that belong to the service and enter every hash. Empty until set; setting
// another value drops the tokens built so far.
void SetTokenSalt(const vumo::strutf8& salt);
vumo::strutf8 GetTokenSalt();

// The current token of that application ID. A token is kept for 30 minutes.
void BuildServiceToken(vumo::strutf8& out, uint32_t number, uint64_t nowSec = GetCurrentTimeSec());
