#include "base/encoding.h"

#include <gtest/gtest.h>

#include <string>

using vumo::stream;

TEST(Encoding, Hexadecimal) {
    EXPECT_EQ(HexEncodeToString("\x0A\xFF", 2), "0aff");
    EXPECT_EQ(HexDecode("0AfF"), "\x0A\xFF");
    EXPECT_EQ(HexDecode("zz"), stream("\0", 1));
    EXPECT_EQ(HexDecode("123"), "\x12");
    vumo::strutf8 out = "kept";
    HexEncode(nullptr, 3, out);
    EXPECT_EQ(out, "kept");
    HexEncode("a", 1, out);
    EXPECT_EQ(out, "61");
}

TEST(Encoding, Base64) {
    const struct {
        std::string bytes;
        const char* text;
    } cases[] = {{"", ""},
                 {"f", "Zg=="},
                 {"fo", "Zm8="},
                 {"foo", "Zm9v"},
                 {"foob", "Zm9vYg=="},
                 {"fooba", "Zm9vYmE="},
                 {"\xFB\xFF\xBF", "+/+/"},
                 {std::string(1, '\0'), "AA=="}};
    for (const auto& c : cases) {
        EXPECT_EQ(Base64Encode(c.bytes.data(), c.bytes.size()), c.text);
        EXPECT_EQ(Base64Decode(c.text).view(), c.bytes);
    }
    EXPECT_EQ(Base64Decode("Zm9vYg"), "foob") << "without padding";
    EXPECT_EQ(Base64Decode("Zm9vY"), "foo") << "a single last digit gives nothing";
    EXPECT_EQ(Base64Decode("\xFF\xFF\xFF\xFF"), stream("\0\0\0", 3)) << "no digits";
}

TEST(Encoding, Hashes) {
    EXPECT_EQ(Sha256Hex("hello world"),
              "b94d27b9934d3e08a52e52d7da7dabfac484efe37a5380ee9088f7ace2efcde9");
    EXPECT_EQ(MurmurHash64A("hello", 5, 0), 0x1e68d17c457bf117u);
    EXPECT_EQ(MurmurHash64A("hello world, hello", 18, 0x9747b28c), 0x5b9f39481df9c41eu);
}
