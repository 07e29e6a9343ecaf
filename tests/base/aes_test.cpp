#include "base/aes.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <memory>
#include <string>
#include <vector>

#include "base/encoding.h"

using vumo::stream;
using vumo::strutf8;

namespace {

stream Hex(const char* text) {
    return HexDecode(text);
}
std::string Hex(const void* data, size_t length) {
    return HexEncodeToString(data, static_cast<uint32_t>(length)).str();
}

// What OpenSSL makes of the plaintext, whose length fits the cipher.
stream OpenSsl(const std::string& cipher, const stream& key, const uint8_t* iv,
               const stream& plain) {
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                            EVP_CIPHER_CTX_free);
    EXPECT_TRUE(EVP_EncryptInit_ex(context.get(), EVP_get_cipherbyname(cipher.c_str()), nullptr,
                                   key.data(), iv));
    EVP_CIPHER_CTX_set_padding(context.get(), 0);
    stream out;
    out.resize(plain.length());
    int length = 0;
    EXPECT_TRUE(EVP_EncryptUpdate(context.get(), out.data(), &length, plain.data(),
                                  static_cast<int>(plain.length())));
    EXPECT_EQ(length, static_cast<int>(plain.length()));
    return out;
}

stream Counting(uint32_t length, uint8_t factor) {
    stream bytes;
    bytes.resize(length);
    for (uint32_t i = 0; i < length; ++i) bytes[i] = static_cast<uint8_t>(i * factor + 3);
    return bytes;
}

}  // namespace

TEST(Aes, AgreesWithTheStandardsExamples) {
    const stream plain = Hex("00112233445566778899aabbccddeeff");
    const struct {
        uint32_t keyLength;
        const char* cipher;
    } cases[] = {{16, "69c4e0d86a7b0430d8cdb78070b4c55a"},
                 {24, "dda97ca4864cdfe06eaf70a0ec0d7191"},
                 {32, "8ea2b7ca516745bfeafc49904b496089"}};
    for (const auto& c : cases) {
        uint8_t key[32];
        for (uint8_t i = 0; i < 32; ++i) key[i] = i;
        const int bits = static_cast<int>(c.keyLength * 8);
        AesSchedule schedule;
        uint8_t block[16];
        ASSERT_TRUE(AesExpandKey(key, schedule, bits));
        AesEncryptBlock(plain.data(), block, schedule, bits);
        EXPECT_EQ(Hex(block, 16), c.cipher);
        AesDecryptBlock(block, block, schedule, bits);
        EXPECT_EQ(stream(block, 16), plain);
    }
}

TEST(Aes, ModesAgreeWithOpenSsl) {
    uint8_t iv[16];
    std::fill(iv, iv + 16, 0xff);  // the counter runs over all its bytes
    for (uint32_t keyLength : {16, 24, 32}) {
        const std::string name = "aes-" + std::to_string(keyLength * 8);
        const int bits = static_cast<int>(keyLength * 8);
        const stream key = Counting(keyLength, 7);
        AesSchedule schedule;
        ASSERT_TRUE(AesExpandKey(key.data(), schedule, bits));

        const stream plain = Counting(4096, 11);
        stream text = plain;
        ASSERT_TRUE(AesCbcEncrypt(text.data(), 4096, text.data(), schedule, bits, iv));
        EXPECT_EQ(text, OpenSsl(name + "-cbc", key, iv, plain));
        uint8_t mac[16];
        ASSERT_TRUE(AesCbcMac(plain.data(), 4096, mac, schedule, bits, iv));
        EXPECT_EQ(Hex(mac, 16), Hex(text.data() + 4080, 16));
        ASSERT_TRUE(AesCbcDecrypt(text.data(), 4096, text.data(), schedule, bits, iv));
        EXPECT_EQ(text, plain);
        EXPECT_FALSE(AesCbcEncrypt(text.data(), 17, text.data(), schedule, bits, iv));

        const stream odd = Counting(101, 5);
        text = odd;
        ASSERT_TRUE(AesCtr(text.data(), 101, text.data(), schedule, bits, iv));
        EXPECT_EQ(text, OpenSsl(name + "-ctr", key, iv, odd));
    }
}

TEST(Aes, CcmAgreesWithThePublishedPacket) {
    AesKeyIv context{};
    for (uint8_t i = 0; i < 16; ++i) context.key[i] = 0xc0 + i;
    const stream nonce = Hex("00000003020100a0a1a2a3a4a5");
    const stream header = Hex("0001020304050607");
    const stream plain = Hex("08090a0b0c0d0e0f101112131415161718191a1b1c1d1e");
    uint8_t packet[64], out[64];
    uint32_t length = 0;
    const auto encrypt = [&](uint32_t tagLength, uint32_t nonceLength) {
        return AesCcmEncrypt(plain.data(), plain.length(), header.data(), 8, nonce.data(),
                             nonceLength, packet, &length, tagLength, context, 128);
    };
    EXPECT_FALSE(encrypt(5, 13));
    EXPECT_FALSE(encrypt(8, 6));
    ASSERT_TRUE(encrypt(8, 13));
    EXPECT_EQ(Hex(packet, length),
              "588c979a61c663d2f066d0c2c0f989806d5f6b61dac38417e8d12cfdf926e0");

    const auto decrypt = [&] {
        int verified = -1;
        uint32_t plainLength = 0;
        EXPECT_TRUE(AesCcmDecrypt(packet, length, header.data(), 8, nonce.data(), 13, out,
                                  &plainLength, 8, &verified, context, 128));
        EXPECT_EQ(plainLength, plain.length());
        return verified;
    };
    EXPECT_EQ(decrypt(), 1);
    EXPECT_EQ(stream(out, plain.length()), plain);
    packet[length - 1] ^= 1;
    EXPECT_EQ(decrypt(), 0);
    EXPECT_EQ(Hex(out, plain.length()), std::string(plain.length() * 2, '0'));
}

TEST(Aes, TextsAreFilledWithBlanks) {
    const strutf8 key = "0123456789abcdef", iv = "fedcba9876543210";
    AesKeyIv context;
    const struct { uint32_t length, padded; } cases[] = {{0, 0}, {1, 16}, {16, 16}, {20, 32}};
    for (const auto& c : cases) {
        const std::string plain(c.length, 'x');
        const std::string padded = plain + std::string(c.padded - c.length, ' ');
        EXPECT_EQ(PadWithSpaces(plain), padded);
        const strutf8 cipher = AesEncrypt(context, plain, key, iv);
        EXPECT_EQ(cipher.length(), c.padded);
        EXPECT_EQ(AesDecryptString(context, cipher, key, iv), padded);
        EXPECT_EQ(AesEcbDecrypt(context, AesEcbEncrypt(context, plain, key), key), padded);
    }
}

TEST(Aes, KeysAndIvsOfOtherLengths) {
    AesKeyIv context;
    const stream key = Counting(32, 3), plain = Counting(32, 9);
    const stream zeroIv =
        AesEncryptStreams(context, plain, key, Hex("00000000000000000000000000000000"));
    EXPECT_EQ(AesEncryptStreams(context, plain, key, "fifteen letters"), zeroIv);
    EXPECT_EQ(AesDecrypt(context, zeroIv, key, ""), plain);

    for (uint32_t length : {0, 15, 33, 5000})
        EXPECT_TRUE(AesEncryptStreams(context, plain, Counting(length, 1), "").empty()) << length;
    EXPECT_TRUE(AesDecrypt(context, Counting(17, 1), key, "").empty());
}
