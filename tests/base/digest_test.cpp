#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "base/charset.h"
#include "base/crc32.h"
#include "base/encoding.h"
#include "base/md5.h"

namespace {

// Updates of every size up to `piece`, so that blocks are completed from both sides.
std::string Md5(const std::string& data, size_t piece) {
    vumomd5_context context;
    vumomd5_init(&context);
    for (size_t at = 0; at < data.size(); at += piece)
        vumomd5_update(&context, data.data() + at, std::min(piece, data.size() - at));
    uint8_t digest[16];
    vumomd5_final(digest, &context);
    return HexEncodeToString(digest, sizeof digest).str();
}

}  // namespace

TEST(Md5, AgreesWithPublishedDigests) {
    const struct {
        std::string data;
        const char* digest;
    } cases[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72"},
        {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789",
         "d174ab98d277d9f5a5611c2c9f419d9f"},
        {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
         "57edf4a22be3c955ac49da2e2107b67a"},
        {std::string(1000000, 'a'), "7707d6ae4e027c70eea2a935c2296f21"},
    };
    for (const auto& c : cases)
        for (size_t piece : {1, 63, 64, 1000}) EXPECT_EQ(Md5(c.data, piece), c.digest) << piece;
}

TEST(Crc32, AgreesWithZlibAndContinues) {
    EXPECT_EQ(vumocrc32_update(0, "123456789", 9), 0xcbf43926u);
    EXPECT_EQ(vumocrc32_update(vumocrc32_update(0, "1234", 4), "56789", 5), 0xcbf43926u);
    EXPECT_EQ(vumocrc32_update(7, "x", 0), 7u);
    EXPECT_EQ(vumocrc32_update(7, nullptr, 1), 7u);
}

TEST(Charset, ConvertsBetweenGbkUtf8AndUtf16) {
    const std::string utf8 = "\xE4\xBD\xA0\xE5\xA5\xBD";
    const std::string gbk = "\xC4\xE3\xBA\xC3";
    vumo::strutf16 wide;
    ASSERT_TRUE(vumoconv_gbk_to_utf16(gbk.data(), gbk.size(), wide));
    EXPECT_EQ(wide.view(), u"\u4F60\u597D");
    vumo::strutf8 narrow;
    ASSERT_TRUE(vumoconv_utf16_to_gbk(wide.data(), wide.length(), narrow));
    EXPECT_EQ(narrow, gbk);
    ASSERT_TRUE(vumoconv_utf16_to_utf8(wide.data(), wide.length(), narrow));
    EXPECT_EQ(narrow, utf8);

    EXPECT_FALSE(vumoconv_utf8_to_utf16(utf8.data(), 5, wide)) << "cut inside a character";
    EXPECT_FALSE(vumoconv_utf8_to_utf16(utf8.data(), 0, wide));
    EXPECT_EQ(wide.length(), 2u) << "unchanged";

    char* buffer = nullptr;
    EXPECT_EQ(vumoconv_utf16_to_utf8_buf(u"A", 1, &buffer), 1u);
    EXPECT_STREQ(buffer, "A");
    std::free(buffer);
    char16_t* units = nullptr;
    EXPECT_EQ(vumoconv_utf8_to_utf16_buf(utf8.data(), 6, &units), 2u);
    EXPECT_EQ(units[1], u'\u597D');
    std::free(units);
}
