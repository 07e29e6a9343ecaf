#pragma once

#include <cstddef>
#include <cstdint>

struct vumomd5_context {
    uint32_t state[4];
    uint64_t bits;
    uint8_t block[64];
    uint32_t buffered;
};

// MD5 (RFC 1321) of the bytes, into 16 bytes.
void vumomd5_digest(uint8_t* out, const void* data, size_t length);

// The same in pieces: init, any number of updates, final.
void vumomd5_init(vumomd5_context* context);
void vumomd5_update(vumomd5_context* context, const void* data, size_t length);
void vumomd5_final(uint8_t* out, vumomd5_context* context);
