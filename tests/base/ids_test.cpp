/*
 * Checks random texts, sequence numbers, MD5 ids, service tokens and fixed names. The token tests
 * pass the time in as a number, so expiry is checked without waiting. Built tokens are kept
 * between calls, so each token test uses numbers of its own.
 */
#include "base/ids.h"

#include <gtest/gtest.h>

#include "base/encoding.h"
#include "base/md5.h"
#include "base/names.h"
#include "base/service_token.h"

namespace {

std::string Token(uint32_t number, uint64_t nowSec) {
    vumo::strutf8 token;
    BuildServiceToken(token, number, nowSec);
    return std::string(Base64Decode(token).view());
}

}  // namespace

TEST(Ids, RandomTextsDifferWithinOneSecond) {
    const std::string text = RandomString(1000);
    EXPECT_EQ(text.size(), 1000u);
    EXPECT_EQ(text.find_first_not_of("0123456789abcdefghijklmnopqrstuvwxyz"), text.npos);
    EXPECT_NE(RandomString(16), RandomString(16));
}

TEST(Ids, SequenceNumbersRise) {
    const uint32_t first = NextGlobalSeq();
    EXPECT_GE(first, 1u);
    EXPECT_EQ(NextGlobalSeq(), first + 1);
}

// The digest covers the second argument, the first and the key in lowercase hex: 7, 12345678901
// and the bytes 0A FF give 7123456789010aff. Of the 19 letters only a to p, 16 bytes, count.
TEST(Ids, Md5IdTakesUpTo16KeyBytes) {
    const struct {
        const char* key;
        const char* text;
    } cases[] = {{"", "712345678901"},
                 {"\x0A\xFF", "7123456789010aff"},
                 {"abcdefghijklmnopqrs", "7123456789016162636465666768696a6b6c6d6e6f70"}};
    for (const auto& c : cases) {
        uint8_t digest[16];
        vumomd5_digest(digest, c.text, std::strlen(c.text));
        vumo::strutf8 id;
        GenerateMd5Id(12345678901, 7, c.key, id);
        EXPECT_EQ(HexEncodeToString(id.data(), id.length()), HexEncodeToString(digest, 16));
    }
}

TEST(ServiceToken, CarriesAHashTheServiceCanCheck) {
    SetTokenSalt("salt-of-16-chars");
    const std::string json = Token(42, 1000000);
    // The match begins at the n, and the name with its quote, colon and opening quote is 8
    // characters long, so the value starts 8 further on.
    const std::string nonce = json.substr(json.find("nonce") + 8, 16);
    EXPECT_EQ(json, "{\"ver\": 2 ,\"hash\":\"" +
                        Sha256Hex("42salt-of-16-chars" + nonce + "1001800").str() +
                        "\",\"nonce\":\"" + nonce + "\",\"expire\":1001800}");
}

TEST(ServiceToken, IsKeptFor30MinutesForEachNumber) {
    const std::string first = Token(1, 5000);
    EXPECT_NE(Token(2, 5000), first);
    // Made at 5000, the token lasts 1800 seconds: 6799 still gets the kept one, 6800 a new one.
    EXPECT_EQ(Token(1, 6799), first);
    EXPECT_NE(Token(1, 6800), first);

    // Comparing only with the expiry would keep this token for ages once the clock goes back.
    const std::string future = Token(1, 900000000);
    EXPECT_NE(Token(1, 5000), future) << "the clock was set back";
}

TEST(Names, KeepTheirSpelling) {
    EXPECT_STREQ(SourceProtocolName(1), "FVL");
    EXPECT_STREQ(LoginStateName(1), "Logouted");
    EXPECT_STREQ(PublishErrorKindName(3), "Unknow");
    EXPECT_STREQ(ServerErrorStageName(-1), "UNKNOWN");
    EXPECT_STREQ(ServerErrorStageName(7), "WTF");
    EXPECT_STREQ(LiveStateName(0x303F3), "PLAY_FORBID_ERROR");
    EXPECT_STREQ(LiveStateName(11), "");
}
