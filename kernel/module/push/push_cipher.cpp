/*
 * Enciphers and deciphers whole texts by chaining TEA blocks, and supplies the random bytes,
 * digests and checksums that go with it. Before encryption a text is laid out as one byte with the
 * pad's length in its low three bits, the pad, two random bytes, the text itself and seven zero
 * bytes. Decryption runs the chain backwards and accepts the result only if those zero bytes come
 * out again.
 */
#include "kernel/module/push/push_cipher.h"

#include <algorithm>
#include <random>

#include "base/crc32.h"
#include "base/md5.h"

namespace VUMO::ROOM {
namespace {

constexpr uint32_t kDelta = 0x9E3779B9;
constexpr uint32_t kRounds = 16;
constexpr size_t kRandomBytes = 2;  // besides the first byte and the pad
constexpr size_t kZeroBytes = 7;    // at the end, to know the right key by
constexpr size_t kBlock = sizeof(TeaBlock);

// Most significant byte first, whatever the machine's own order. Join() is the reverse.
uint32_t Read(const uint8_t* p) {
    return uint32_t{p[0]} << 24 | uint32_t{p[1]} << 16 | uint32_t{p[2]} << 8 | p[3];
}

TeaBlock Join(uint32_t y, uint32_t z) {
    TeaBlock block;
    for (int i = 0; i < 4; ++i) {
        block[i] = uint8_t(y >> (24 - 8 * i));
        block[4 + i] = uint8_t(z >> (24 - 8 * i));
    }
    return block;
}

TeaBlock Xor(TeaBlock a, const TeaBlock& b) {
    for (size_t i = 0; i < a.size(); ++i) a[i] ^= b[i];
    return a;
}

TeaBlock BlockAt(std::string_view text, size_t at) {
    TeaBlock block;
    std::copy_n(text.begin() + at, kBlock, block.begin());
    return block;
}

// Fills up to whole blocks: 5 bytes make 15 with the fixed parts, so the pad is 1. For 6 bytes
// they make 16, and the outer remainder turns 8 into 0, which keeps the pad within three bits.
size_t PadLength(size_t length) {
    return (kBlock - (length + 1 + kRandomBytes + kZeroBytes) % kBlock) % kBlock;
}

}  // namespace

TeaBlock TeaEncryptBlock(const TeaBlock& plain, const TeaKey& key) {
    uint32_t y = Read(&plain[0]), z = Read(&plain[4]);
    const uint32_t k0 = Read(&key[0]), k1 = Read(&key[4]), k2 = Read(&key[8]), k3 = Read(&key[12]);
    uint32_t sum = 0;
    for (uint32_t i = 0; i < kRounds; ++i) {
        sum += kDelta;
        y += ((z << 4) + k0) ^ (z + sum) ^ ((z >> 5) + k1);
        // Uses the y just changed, so decryption has to undo z first.
        z += ((y << 4) + k2) ^ (y + sum) ^ ((y >> 5) + k3);
    }
    return Join(y, z);
}

TeaBlock TeaDecryptBlock(const TeaBlock& cipher, const TeaKey& key) {
    uint32_t y = Read(&cipher[0]), z = Read(&cipher[4]);
    const uint32_t k0 = Read(&key[0]), k1 = Read(&key[4]), k2 = Read(&key[8]), k3 = Read(&key[12]);
    // The sum at which encryption ends, modulo 2^32.
    uint32_t sum = kDelta * kRounds;
    for (uint32_t i = 0; i < kRounds; ++i) {
        z -= ((y << 4) + k2) ^ (y + sum) ^ ((y >> 5) + k3);
        y -= ((z << 4) + k0) ^ (z + sum) ^ ((z >> 5) + k1);
        sum -= kDelta;
    }
    return Join(y, z);
}

size_t TeaEncryptedLength(size_t length) {
    return length + PadLength(length) + 1 + kRandomBytes + kZeroBytes;
}

std::string TeaEncrypt(std::string_view plain, const TeaKey& key) {
    const size_t pad = PadLength(plain.size());
    std::string text = PushRandom(1 + pad + kRandomBytes);
    text[0] = char((text[0] & 0xF8) | pad);
    text.append(plain).append(kZeroBytes, '\0');

    TeaBlock lastMixed{}, lastCipher{};
    for (size_t at = 0; at < text.size(); at += kBlock) {
        const TeaBlock mixed = Xor(BlockAt(text, at), lastCipher);
        // `lastMixed` must still be that of the previous block here; it moves on only afterwards.
        lastCipher = Xor(TeaEncryptBlock(mixed, key), lastMixed);
        lastMixed = mixed;
        std::ranges::copy(lastCipher, text.begin() + at);
    }
    return text;
}

std::optional<std::string> TeaDecrypt(std::string_view cipher, const TeaKey& key) {
    if (cipher.size() < 2 * kBlock || cipher.size() % kBlock != 0) return std::nullopt;
    std::string text(cipher);
    TeaBlock lastMixed{}, lastCipher{};
    for (size_t at = 0; at < text.size(); at += kBlock) {
        const TeaBlock block = BlockAt(cipher, at);
        // Undoes the outer mix, then the cipher, which gives the mixed block. The cipher block
        // before it then takes away the inner mix.
        lastMixed = TeaDecryptBlock(Xor(block, lastMixed), key);
        std::ranges::copy(Xor(lastMixed, lastCipher), text.begin() + at);
        lastCipher = block;
    }
    const size_t start = 1 + (text[0] & 7) + kRandomBytes;
    // Two blocks with a pad of 7 would start at 10 and end at 9, and the length below would wrap
    // around.
    if (text.size() < start + kZeroBytes) return std::nullopt;
    const size_t end = text.size() - kZeroBytes;
    if (text.find_first_not_of('\0', end) != std::string::npos) return std::nullopt;
    return text.substr(start, end - start);
}

std::string PushRandom(size_t count) {
    std::random_device system;
    std::string bytes(count, '\0');
    std::ranges::generate(bytes, [&] { return char(system()); });
    return bytes;
}

std::string Md5Digest(std::string_view data) {
    std::string digest(16, '\0');
    vumomd5_digest(reinterpret_cast<uint8_t*>(digest.data()), data.data(), data.size());
    return digest;
}

uint32_t Crc32(uint32_t crc, const void* data, int length) {
    return vumocrc32_update(crc, data, length);
}

}  // namespace VUMO::ROOM
