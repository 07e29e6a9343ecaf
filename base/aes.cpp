#include "base/aes.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

namespace {

constexpr uint32_t kBlock = 16;

constexpr uint8_t Double(uint8_t x) {
    return static_cast<uint8_t>(x << 1 ^ (x & 0x80 ? 0x1b : 0));
}

constexpr uint8_t Multiply(uint8_t x, uint8_t y) {
    uint8_t product = 0;
    for (; y; y >>= 1, x = Double(x))
        if (y & 1) product ^= x;
    return product;
}

struct Boxes {
    std::array<uint8_t, 256> sub{}, inverse{};
    // Products with the coefficients of the inverse column mix.
    std::array<uint8_t, 256> by9{}, by11{}, by13{}, by14{};
};

constexpr Boxes kBoxes = [] {
    Boxes boxes;
    // p runs through the powers of 3, q through those of its inverse: q = 1/p.
    uint8_t p = 1, q = 1;
    do {
        p = Multiply(p, 3);
        q = Multiply(q, 0xf6);
        uint8_t mixed = q;
        for (int i = 1; i < 5; ++i) mixed ^= static_cast<uint8_t>(q << i | q >> (8 - i));
        boxes.sub[p] = mixed ^ 0x63;
    } while (p != 1);
    boxes.sub[0] = 0x63;
    for (int i = 0; i < 256; ++i) {
        const auto x = static_cast<uint8_t>(i);
        boxes.inverse[boxes.sub[x]] = x;
        boxes.by9[x] = Multiply(x, 9);
        boxes.by11[x] = Multiply(x, 11);
        boxes.by13[x] = Multiply(x, 13);
        boxes.by14[x] = Multiply(x, 14);
    }
    return boxes;
}();

int Rounds(int keyBits) {
    return keyBits == 128 || keyBits == 192 || keyBits == 256 ? keyBits / 32 + 6 : 0;
}

uint32_t SubWord(uint32_t word) {
    return uint32_t{kBoxes.sub[word >> 24]} << 24 | uint32_t{kBoxes.sub[word >> 16 & 0xff]} << 16 |
           uint32_t{kBoxes.sub[word >> 8 & 0xff]} << 8 | kBoxes.sub[word & 0xff];
}

// The state holds the block as it lies in memory: four columns of four bytes.
using State = std::array<uint8_t, kBlock>;

void AddRoundKey(State& state, const uint32_t* words) {
    for (int i = 0; i < 16; ++i)
        state[i] ^= static_cast<uint8_t>(words[i / 4] >> (24 - 8 * (i % 4)));
}

// SubBytes and ShiftRows in one step: row r moves r columns to the left.
void SubBytesShiftRows(State& state) {
    const State old = state;
    for (int i = 0; i < 16; ++i) state[i] = kBoxes.sub[old[(i + 4 * (i % 4)) % 16]];
}
void InvSubBytesShiftRows(State& state) {
    const State old = state;
    for (int i = 0; i < 16; ++i) state[(i + 4 * (i % 4)) % 16] = kBoxes.inverse[old[i]];
}

void MixColumns(State& state) {
    for (int i = 0; i < 16; i += 4) {
        uint8_t* s = &state[i];
        const uint8_t first = s[0];
        const uint8_t all = s[0] ^ s[1] ^ s[2] ^ s[3];
        for (int row = 0; row < 4; ++row)
            s[row] ^= all ^ Double(s[row] ^ (row == 3 ? first : s[row + 1]));
    }
}
void InvMixColumns(State& state) {
    for (int i = 0; i < 16; i += 4) {
        const uint8_t s[4] = {state[i], state[i + 1], state[i + 2], state[i + 3]};
        for (int row = 0; row < 4; ++row)
            state[i + row] = kBoxes.by14[s[row]] ^ kBoxes.by11[s[(row + 1) % 4]] ^
                             kBoxes.by13[s[(row + 2) % 4]] ^ kBoxes.by9[s[(row + 3) % 4]];
    }
}

void Xor(uint8_t* into, const uint8_t* with, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) into[i] ^= with[i];
}

void Increment(uint8_t counter[kBlock]) {
    for (int i = kBlock - 1; i >= 0 && ++counter[i] == 0; --i) {
    }
}

bool SetKey(const void* key, uint32_t length, AesKeyIv& context, AesSchedule schedule) {
    std::memset(context.key, 0, sizeof context.key);
    if (!Rounds(static_cast<int>(std::min(length, 64u) * 8))) return false;
    std::memcpy(context.key, key, length);
    return AesExpandKey(context.key, schedule, static_cast<int>(length * 8));
}

void SetIv(const void* iv, uint32_t length, AesKeyIv& context) {
    std::memset(context.iv, 0, sizeof context.iv);
    if (length == kBlock) std::memcpy(context.iv, iv, kBlock);
}

using CbcFunction = decltype(AesCbcEncrypt);

// Replaces `text` by its CBC form; empty when key or length don't fit.
template <class Text>
Text Cbc(CbcFunction* run, AesKeyIv& context, Text text, const Text& key, const Text& iv) {
    AesSchedule schedule;
    SetIv(iv.data(), iv.length(), context);
    auto* bytes = reinterpret_cast<uint8_t*>(text.data());
    if (!SetKey(key.data(), key.length(), context, schedule) ||
        !run(bytes, text.length(), bytes, schedule, static_cast<int>(key.length() * 8), context.iv))
        return {};
    return text;
}

// Replaces every block of `text`, whose length is a multiple of 16.
vumo::strutf8 Ecb(decltype(AesEncryptBlock)* run, AesKeyIv& context, vumo::strutf8 text,
                  const vumo::strutf8& key) {
    AesSchedule schedule;
    SetIv(nullptr, 0, context);
    if (!SetKey(key.data(), key.length(), context, schedule)) return {};
    auto* bytes = reinterpret_cast<uint8_t*>(text.data());
    for (uint32_t at = 0; at < text.length(); at += kBlock)
        run(bytes + at, bytes + at, schedule, static_cast<int>(key.length() * 8));
    return text;
}

template <class Text>
Text Pad(const Text& plain) {
    Text padded = plain;
    const uint32_t tail = plain.length() % kBlock;
    if (tail) padded.append("                ", kBlock - tail);
    return padded;
}

// The authentication value of CCM over the plaintext, before it is enciphered.
void CcmTag(const uint8_t* plain, uint32_t length, const uint8_t* associated,
            uint32_t associatedLength, const uint8_t* nonce, uint32_t nonceLength,
            uint32_t tagLength, const AesSchedule schedule, int keyBits, uint8_t tag[kBlock]) {
    const uint32_t lengthBytes = 15 - nonceLength;
    std::vector<uint8_t> blocks(kBlock);
    blocks.reserve(size_t{length} + associatedLength + 3 * kBlock);
    blocks[0] = static_cast<uint8_t>((associatedLength ? 64 : 0) + 8 * ((tagLength - 2) / 2) +
                                     lengthBytes - 1);
    std::memcpy(&blocks[1], nonce, nonceLength);
    for (uint32_t i = 0; i < std::min(lengthBytes, 4u); ++i)
        blocks[15 - i] = static_cast<uint8_t>(length >> 8 * i);

    const auto fillBlock = [&] { blocks.resize((blocks.size() + kBlock - 1) / kBlock * kBlock); };
    if (associatedLength) {
        blocks.push_back(static_cast<uint8_t>(associatedLength >> 8));
        blocks.push_back(static_cast<uint8_t>(associatedLength));
        blocks.insert(blocks.end(), associated, associated + associatedLength);
        fillBlock();
    }
    blocks.insert(blocks.end(), plain, plain + length);
    fillBlock();

    static constexpr uint8_t kZeroIv[kBlock] = {};
    AesCbcMac(blocks.data(), static_cast<uint32_t>(blocks.size()), tag, schedule, keyBits, kZeroIv);
}

// A0, the counter block of the tag. The text is enciphered from the block behind it.
std::array<uint8_t, kBlock> CcmCounter(const uint8_t* nonce, uint32_t nonceLength) {
    std::array<uint8_t, kBlock> counter{static_cast<uint8_t>(14 - nonceLength)};
    std::memcpy(&counter[1], nonce, nonceLength);
    return counter;
}

bool CcmFits(uint32_t length, uint32_t associatedLength, uint32_t nonceLength, uint32_t tagLength) {
    if (tagLength < 4 || tagLength > 16 || tagLength % 2 || nonceLength < 7 || nonceLength > 13 ||
        associatedLength > 32768)
        return false;
    // The length has to fit into the bytes that the nonce leaves, and the work buffer into 4 GB.
    return nonceLength <= 11 ? length <= 0xffff0000 : length < 1u << 8 * (15 - nonceLength);
}

}  // namespace

int AesExpandKey(const uint8_t* key, AesSchedule schedule, int keyBits) {
    std::memset(schedule, 0, sizeof(AesSchedule));
    const int rounds = Rounds(keyBits);
    if (!rounds) return 0;
    const int keyWords = keyBits / 32;
    for (int i = 0; i < keyWords; ++i)
        schedule[i] = uint32_t{key[4 * i]} << 24 | uint32_t{key[4 * i + 1]} << 16 |
                      uint32_t{key[4 * i + 2]} << 8 | key[4 * i + 3];
    uint8_t roundConstant = 1;
    for (int i = keyWords; i < 4 * (rounds + 1); ++i) {
        uint32_t word = schedule[i - 1];
        if (i % keyWords == 0) {
            word = SubWord(word << 8 | word >> 24) ^ uint32_t { roundConstant } << 24;
            roundConstant = Double(roundConstant);
        } else if (keyWords == 8 && i % keyWords == 4) {
            word = SubWord(word);
        }
        schedule[i] = schedule[i - keyWords] ^ word;
    }
    return 1;
}

int AesEncryptBlock(const uint8_t in[16], uint8_t out[16], const AesSchedule schedule,
                    int keyBits) {
    const int rounds = Rounds(keyBits);
    if (!rounds) return 0;
    State state;
    std::memcpy(state.data(), in, kBlock);
    AddRoundKey(state, schedule);
    for (int round = 1; round < rounds; ++round) {
        SubBytesShiftRows(state);
        MixColumns(state);
        AddRoundKey(state, schedule + 4 * round);
    }
    SubBytesShiftRows(state);
    AddRoundKey(state, schedule + 4 * rounds);
    std::memcpy(out, state.data(), kBlock);
    return 1;
}

int AesDecryptBlock(const uint8_t in[16], uint8_t out[16], const AesSchedule schedule,
                    int keyBits) {
    const int rounds = Rounds(keyBits);
    if (!rounds) return 0;
    State state;
    std::memcpy(state.data(), in, kBlock);
    AddRoundKey(state, schedule + 4 * rounds);
    for (int round = rounds - 1; round > 0; --round) {
        InvSubBytesShiftRows(state);
        AddRoundKey(state, schedule + 4 * round);
        InvMixColumns(state);
    }
    InvSubBytesShiftRows(state);
    AddRoundKey(state, schedule);
    std::memcpy(out, state.data(), kBlock);
    return 1;
}

int AesCbcEncrypt(const uint8_t* in, uint32_t length, uint8_t* out, const AesSchedule schedule,
                  int keyBits, const uint8_t iv[16]) {
    if (length % kBlock || !Rounds(keyBits)) return 0;
    uint8_t chain[kBlock];
    std::memcpy(chain, iv, kBlock);
    for (uint32_t at = 0; at < length; at += kBlock) {
        Xor(chain, in + at, kBlock);
        AesEncryptBlock(chain, chain, schedule, keyBits);
        std::memcpy(out + at, chain, kBlock);
    }
    return 1;
}

int AesCbcDecrypt(const uint8_t* in, uint32_t length, uint8_t* out, const AesSchedule schedule,
                  int keyBits, const uint8_t iv[16]) {
    if (length % kBlock || !Rounds(keyBits)) return 0;
    uint8_t chain[kBlock], next[kBlock];
    std::memcpy(chain, iv, kBlock);
    for (uint32_t at = 0; at < length; at += kBlock) {
        std::memcpy(next, in + at, kBlock);
        AesDecryptBlock(next, out + at, schedule, keyBits);
        Xor(out + at, chain, kBlock);
        std::memcpy(chain, next, kBlock);
    }
    return 1;
}

int AesCbcMac(const uint8_t* in, uint32_t length, uint8_t mac[16], const AesSchedule schedule,
              int keyBits, const uint8_t iv[16]) {
    if (length % kBlock || !Rounds(keyBits)) return 0;
    uint8_t chain[kBlock];
    std::memcpy(chain, iv, kBlock);
    for (uint32_t at = 0; at < length; at += kBlock) {
        Xor(chain, in + at, kBlock);
        AesEncryptBlock(chain, chain, schedule, keyBits);
    }
    std::memcpy(mac, chain, kBlock);
    return 1;
}

int AesCtr(const uint8_t* in, uint32_t length, uint8_t* out, const AesSchedule schedule,
           int keyBits, const uint8_t counter[16]) {
    if (!Rounds(keyBits)) return 0;
    uint8_t current[kBlock], stream[kBlock];
    std::memcpy(current, counter, kBlock);
    for (uint32_t at = 0; at < length;) {
        const uint32_t count = std::min(kBlock, length - at);
        AesEncryptBlock(current, stream, schedule, keyBits);
        Increment(current);
        Xor(stream, in + at, count);
        std::memcpy(out + at, stream, count);
        at += count;
    }
    return 1;
}

int AesCcmEncrypt(const uint8_t* in, uint32_t length, const uint8_t* associated,
                  uint32_t associatedLength, const uint8_t* nonce, uint32_t nonceLength,
                  uint8_t* out, uint32_t* outLength, uint32_t tagLength, const AesKeyIv& context,
                  int keyBits) {
    AesSchedule schedule;
    if (!CcmFits(length, associatedLength, nonceLength, tagLength) ||
        !AesExpandKey(context.key, schedule, keyBits))
        return 0;
    uint8_t tag[kBlock];
    CcmTag(in, length, associated, associatedLength, nonce, nonceLength, tagLength, schedule,
           keyBits, tag);
    auto counter = CcmCounter(nonce, nonceLength);
    AesCtr(tag, tagLength, tag, schedule, keyBits, counter.data());
    Increment(counter.data());
    AesCtr(in, length, out, schedule, keyBits, counter.data());
    std::memcpy(out + length, tag, tagLength);
    *outLength = length + tagLength;
    return 1;
}

int AesCcmDecrypt(const uint8_t* in, uint32_t length, const uint8_t* associated,
                  uint32_t associatedLength, const uint8_t* nonce, uint32_t nonceLength,
                  uint8_t* out, uint32_t* outLength, uint32_t tagLength, int* verified,
                  const AesKeyIv& context, int keyBits) {
    AesSchedule schedule;
    if (length <= tagLength ||
        !CcmFits(length - tagLength, associatedLength, nonceLength, tagLength) ||
        !AesExpandKey(context.key, schedule, keyBits))
        return 0;
    length -= tagLength;
    auto counter = CcmCounter(nonce, nonceLength);
    uint8_t received[kBlock];
    AesCtr(in + length, tagLength, received, schedule, keyBits, counter.data());
    Increment(counter.data());
    AesCtr(in, length, out, schedule, keyBits, counter.data());
    *outLength = length;
    if (!verified) return 1;

    uint8_t tag[kBlock];
    CcmTag(out, length, associated, associatedLength, nonce, nonceLength, tagLength, schedule,
           keyBits, tag);
    uint8_t difference = 0;  // every byte is compared, so that the time tells nothing
    for (uint32_t i = 0; i < tagLength; ++i) difference |= tag[i] ^ received[i];
    *verified = difference == 0;
    if (!*verified) std::memset(out, 0, length);
    return 1;
}

vumo::strutf8 PadWithSpaces(const vumo::strutf8& plain) {
    return Pad(plain);
}

vumo::strutf8 AesEncrypt(AesKeyIv& context, const vumo::strutf8& plain, const vumo::strutf8& key,
                         const vumo::strutf8& iv) {
    return Cbc(AesCbcEncrypt, context, Pad(plain), key, iv);
}
vumo::stream AesEncryptStreams(AesKeyIv& context, const vumo::stream& plain,
                               const vumo::stream& key, const vumo::stream& iv) {
    return Cbc(AesCbcEncrypt, context, Pad(plain), key, iv);
}
vumo::stream AesDecrypt(AesKeyIv& context, const vumo::stream& cipher, const vumo::stream& key,
                        const vumo::stream& iv) {
    return Cbc(AesCbcDecrypt, context, cipher, key, iv);
}
vumo::strutf8 AesDecryptString(AesKeyIv& context, const vumo::strutf8& cipher,
                               const vumo::strutf8& key, const vumo::strutf8& iv) {
    return Cbc(AesCbcDecrypt, context, cipher, key, iv);
}

vumo::strutf8 AesEcbEncrypt(AesKeyIv& context, const vumo::strutf8& plain,
                            const vumo::strutf8& key) {
    return Ecb(AesEncryptBlock, context, Pad(plain), key);
}
vumo::strutf8 AesEcbDecrypt(AesKeyIv& context, const vumo::strutf8& cipher,
                            const vumo::strutf8& key) {
    vumo::strutf8 blocks = cipher;
    blocks.resize(cipher.length() / kBlock * kBlock);
    return Ecb(AesDecryptBlock, context, blocks, key);
}
