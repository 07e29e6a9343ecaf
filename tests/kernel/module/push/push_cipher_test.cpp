/*
 * Checks the cipher of the push connection against a fixed block, by round trips, and with input
 * it has to refuse, along with the checksum beside it. The tests share one key, whose bytes count
 * up from 0.
 */
#include "kernel/module/push/push_cipher.h"

#include <gtest/gtest.h>

#include <numeric>

namespace VUMO::ROOM {
namespace {

TeaKey CountingKey() {
    TeaKey key;
    std::iota(key.begin(), key.end(), 0);
    return key;
}

TEST(PushCipher, EnciphersBlocksAsThePeerDoes) {
    const TeaBlock plain{1, 2, 3, 4, 5, 6, 7, 8};
    const TeaBlock cipher{0x6a, 0xc3, 0xf6, 0x6f, 0xac, 0x01, 0xd1, 0xad};
    EXPECT_EQ(TeaEncryptBlock(plain, CountingKey()), cipher);
    EXPECT_EQ(TeaDecryptBlock(cipher, CountingKey()), plain);
}

TEST(PushCipher, TextsOfEveryLengthComeBack) {
    struct {
        // The sizes fit the length plus 10, rounded up to a multiple of 8: 6 + 10 = 16 stays 16,
        // but 7 + 10 = 17 becomes 24.
        size_t length, enciphered;
    } cases[] = {{0, 16}, {6, 16}, {7, 24}, {40, 56}, {109, 120}};
    for (const auto& c : cases) {
        const std::string text(c.length, 'x');
        const std::string cipher = TeaEncrypt(text, CountingKey());
        EXPECT_EQ(cipher.size(), c.enciphered) << c.length;
        EXPECT_EQ(TeaEncryptedLength(c.length), c.enciphered) << c.length;
        EXPECT_NE(cipher, TeaEncrypt(text, CountingKey())) << "equal texts must not look equal";
        EXPECT_EQ(TeaDecrypt(cipher, CountingKey()), text) << c.length;
    }
}

TEST(PushCipher, Crc32GoesOnWhereItStopped) {
    // The first result is the start value of the second call, so the two pieces give the checksum
    // of "123456789" in one go.
    EXPECT_EQ(Crc32(Crc32(0, "1234", 4), "56789", 5), 0xcbf43926u);
    // Without data the start value comes back, whatever the length says.
    EXPECT_EQ(Crc32(7, nullptr, 5), 7u);
}

TEST(PushCipher, RefusesWhatWasNotEncipheredWithTheKey) {
    const std::string good = TeaEncrypt("some text", CountingKey());
    std::string changed = good;
    changed.back() ^= 1;
    // In turn: nothing, a single block, a length that is no multiple of 8, one flipped bit, and a
    // fitting length that was never enciphered.
    for (const std::string& bad :
         {std::string(), good.substr(0, 8), good + 'x', changed, std::string(16, 'x')})
        EXPECT_FALSE(TeaDecrypt(bad, CountingKey())) << bad.size();
    EXPECT_FALSE(TeaDecrypt(good, TeaKey{}));
}

}  // namespace
}  // namespace VUMO::ROOM
