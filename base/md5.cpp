/*
 * Computes MD5 digests, whole or in pieces. Init sets the start state, update collects bytes and
 * runs Transform() on each full 64-byte block, and final adds the padding and the bit count
 * through update itself. Between calls the context's block holds the bytes that don't fill a block
 * yet, always fewer than 64. Final uses the context up: it needs init before the next message.
 */
#include "base/md5.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

static_assert(std::endian::native == std::endian::little, "words are read as they lie in memory");

constexpr uint32_t kSines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};

// One row for each 16 steps; its four amounts repeat within them.
constexpr int kRotations[4][4] = {
    {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

void Transform(uint32_t state[4], const uint8_t* block) {
    uint32_t words[16];
    std::memcpy(words, block, sizeof words);
    uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
    for (int i = 0; i < 64; ++i) {
        uint32_t mixed;
        int word;
        switch (i / 16) {
            case 0:
                mixed = (b & c) | (~b & d);
                word = i;
                break;
            case 1:
                mixed = (d & b) | (~d & c);
                // Step 16 reads word 81 % 16 = 1 and step 17 word 6. As the factors 5, 3 and 7 are
                // odd, each round still reads all 16 words once.
                word = (5 * i + 1) % 16;
                break;
            case 2:
                mixed = b ^ c ^ d;
                word = (3 * i + 5) % 16;
                break;
            default:
                mixed = c ^ (b | ~d);
                word = 7 * i % 16;
                break;
        }
        // Taken before the variables move on, since it needs the old a.
        const uint32_t sum = a + mixed + kSines[i] + words[word];
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, kRotations[i / 16][i % 4]);
    }
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
}

}  // namespace

void vumomd5_init(vumomd5_context* context) {
    *context = {.state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}};
}

void vumomd5_update(vumomd5_context* context, const void* data, size_t length) {
    // Ends here also for null data, which memcpy() must not get even for no bytes.
    if (length == 0) return;
    auto* bytes = static_cast<const uint8_t*>(data);
    context->bits += uint64_t{length} * 8;
    if (context->buffered) {
        const size_t taken = std::min(length, size_t{64} - context->buffered);
        std::memcpy(context->block + context->buffered, bytes, taken);
        context->buffered += static_cast<uint32_t>(taken);
        bytes += taken;
        length -= taken;
        if (context->buffered < 64) return;
        Transform(context->state, context->block);
    }
    // Full blocks are hashed where they lie; the memcpy() in Transform() allows any alignment.
    for (; length >= 64; bytes += 64, length -= 64) Transform(context->state, bytes);
    std::memcpy(context->block, bytes, length);
    context->buffered = static_cast<uint32_t>(length);
}

void vumomd5_final(uint8_t* out, vumomd5_context* context) {
    static constexpr uint8_t kPadding[64] = {0x80};
    // Kept now, because the padding goes through update and would be counted as message bits.
    const uint64_t bits = context->bits;
    // Fills up to 56 bytes modulo 64, which leaves 8 for the bit count: 3 buffered bytes get 53
    // more, while 60 get 60 and so run into a second block. The 0x80 is added in any case.
    const uint32_t padding = (context->buffered < 56 ? 56 : 120) - context->buffered;
    vumomd5_update(context, kPadding, padding);
    vumomd5_update(context, &bits, sizeof bits);
    std::memcpy(out, context->state, 16);
}

void vumomd5_digest(uint8_t* out, const void* data, size_t length) {
    vumomd5_context context;
    vumomd5_init(&context);
    vumomd5_update(&context, data, length);
    vumomd5_final(out, &context);
}
