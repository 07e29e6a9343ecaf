#pragma once

#include <cstdint>

#include "tivora/stream.h"
#include "tivora/strutf8.h"

// AES (FIPS-197) with 128, 192 or 256 key bits, and its modes. Any thread; nothing is kept.

using AesSchedule = uint32_t[60];

// What the text-level functions below built from their key and IV.
struct AesKeyIv {
    uint8_t key[32];
    uint8_t iv[16];
};

// Raw buffers. 1 on success; 0, with nothing written, when the arguments are refused.
int AesExpandKey(const uint8_t* key, AesSchedule schedule, int keyBits);
int AesEncryptBlock(const uint8_t in[16], uint8_t out[16], const AesSchedule schedule, int keyBits);
int AesDecryptBlock(const uint8_t in[16], uint8_t out[16], const AesSchedule schedule, int keyBits);

// Refuse a length that is no multiple of 16. Output may be the input.
int AesCbcEncrypt(const uint8_t* in, uint32_t length, uint8_t* out, const AesSchedule schedule,
                  int keyBits, const uint8_t iv[16]);
int AesCbcDecrypt(const uint8_t* in, uint32_t length, uint8_t* out, const AesSchedule schedule,
                  int keyBits, const uint8_t iv[16]);
int AesCbcMac(const uint8_t* in, uint32_t length, uint8_t mac[16], const AesSchedule schedule,
              int keyBits, const uint8_t iv[16]);

// Enciphers and deciphers any length; counter is the first counter block.
int AesCtr(const uint8_t* in, uint32_t length, uint8_t* out, const AesSchedule schedule,
           int keyBits, const uint8_t counter[16]);

// CCM (RFC 3610): the ciphertext is followed by the tag of tagLength bytes (4 to 16, even).
// The nonce has 7 to 13 bytes, the associated data at most 32768.
int AesCcmEncrypt(const uint8_t* in, uint32_t length, const uint8_t* associated,
                  uint32_t associatedLength, const uint8_t* nonce, uint32_t nonceLength,
                  uint8_t* out, uint32_t* outLength, uint32_t tagLength, const AesKeyIv& context,
                  int keyBits);
// Without `verified` the tag is not checked. With it, a wrong tag still returns 1, but sets
// *verified to 0 and zeroes the output.
int AesCcmDecrypt(const uint8_t* in, uint32_t length, const uint8_t* associated,
                  uint32_t associatedLength, const uint8_t* nonce, uint32_t nonceLength,
                  uint8_t* out, uint32_t* outLength, uint32_t tagLength, int* verified,
                  const AesKeyIv& context, int keyBits);

// Whole texts. The key has 16, 24 or 32 bytes: any other length gives an empty result. An IV that
// has not 16 bytes counts as 16 zero bytes. Plaintext is filled with blanks to a multiple of 16,
// and deciphering leaves them in place; ciphertext that is no multiple of 16 gives an empty result.
vumo::strutf8 AesEncrypt(AesKeyIv& context, const vumo::strutf8& plain, const vumo::strutf8& key,
                         const vumo::strutf8& iv);
vumo::stream AesEncryptStreams(AesKeyIv& context, const vumo::stream& plain,
                               const vumo::stream& key, const vumo::stream& iv);
vumo::stream AesDecrypt(AesKeyIv& context, const vumo::stream& cipher, const vumo::stream& key,
                        const vumo::stream& iv);
vumo::strutf8 AesDecryptString(AesKeyIv& context, const vumo::strutf8& cipher,
                               const vumo::strutf8& key, const vumo::strutf8& iv);
vumo::strutf8 AesEcbEncrypt(AesKeyIv& context, const vumo::strutf8& plain,
                            const vumo::strutf8& key);
// Deciphers the whole blocks; what follows them is dropped.
vumo::strutf8 AesEcbDecrypt(AesKeyIv& context, const vumo::strutf8& cipher,
                            const vumo::strutf8& key);

vumo::strutf8 PadWithSpaces(const vumo::strutf8& plain);
