#pragma once

#include <cstdint>
#include <string>

#include "tivora/stream.h"
#include "tivora/strutf8.h"

// Identifiers of requests, tasks and reports. Any thread.

// Counts 1, 2, 3 … over the whole process.
uint32_t NextGlobalSeq();

// That many characters of 0-9 and a-z, from the kernel's random source.
std::string RandomString(uint32_t length);

// out = the 16 raw bytes of an MD5 digest: over the decimal text of a, then of t, then the
// hexadecimal text of the first 16 bytes of key (of all of them when there are fewer).
void GenerateMd5Id(uint64_t t, uint32_t a, const vumo::stream& key, vumo::strutf8& out);
