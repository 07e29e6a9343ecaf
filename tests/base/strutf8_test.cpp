#include "tivora/strutf8.h"

#include <gtest/gtest.h>

#include "base/strutf16.h"

using vumo::strutf16;
using vumo::strutf8;

TEST(Strutf8, CapacityIsAPowerOfTwoAboveContentAndTerminator) {
    const struct {
        const char* text;
        uint32_t capacity;
    } cases[] = {{"", 0}, {"a", 4}, {"abc", 8}, {"abcdef", 8}, {"abcdefg", 16}};
    for (const auto& c : cases) EXPECT_EQ(strutf8(c.text).capacity(), c.capacity) << c.text;

    strutf8 text = "abc";
    text += "defgh";
    EXPECT_EQ(text.capacity(), 16u);
    text = "a";
    EXPECT_EQ(text.capacity(), 4u) << "shrinks below half its use";
    text = nullptr;
    EXPECT_EQ(text.data(), nullptr);
    EXPECT_EQ(text.capacity(), 0u);
    EXPECT_STREQ(text.c_str(), "");
}

TEST(Strutf8, Searches) {
    const strutf8 hello = "hello";
    EXPECT_EQ(hello.find("lo"), 3);
    EXPECT_EQ(hello.find("LO"), -1);
    EXPECT_EQ(hello.find("LO", 0, true), 3);
    EXPECT_EQ(hello.find("l", 3), 3);
    EXPECT_EQ(hello.find("o", 5), -1);
    EXPECT_EQ(hello.find("hello!"), -1);
    EXPECT_EQ(hello.find(nullptr), -1);
    EXPECT_EQ(hello.rfind("l"), 3);
    EXPECT_EQ(hello.rfind("l", 2), 2);
    EXPECT_EQ(hello.rfind("HE", 3, true), 0);
    EXPECT_EQ(hello.rfind("h", 5), -1);
    EXPECT_EQ(hello.rfind("h", 6), -1);
}

TEST(Strutf8, TakesRangesOnlyWhenTheyFit) {
    constexpr uint32_t kRest = static_cast<uint32_t>(-1);
    const strutf8 hello = "hello";
    EXPECT_EQ(hello.substr(2, kRest), "llo");
    EXPECT_EQ(hello.substr(1, 3), "ell");
    EXPECT_EQ(hello.substr(1, 0), "ello");
    EXPECT_EQ(hello.substr(3, 5), "");
    EXPECT_EQ(hello.substr(6, kRest), "");
    EXPECT_EQ(hello.compare(1, 2, "el"), 0);
    EXPECT_GT(hello.compare(1, 2, ""), 0);
    EXPECT_EQ(hello.compare(1, kRest, "ello"), -1);

    const struct {
        uint32_t pos, count;
        const char* text;
        const char* result;
    } cases[] = {
        {1, 3, "XY", "hXYo"},        {1, 3, "", "ho"},
        {0, 0, "oh, ", "oh, hello"}, {5, 0, "!", "hello!"},
        {4, 3, "x", "hello"},        {1, kRest, "x", "hello"},
        {1, 1, nullptr, "hello"},    {0, 1, "a jolly fine h", "a jolly fine hello"},
    };
    for (const auto& c : cases) {
        strutf8 text = hello;
        text.replace(c.pos, c.count, c.text);
        EXPECT_EQ(text, c.result);
        EXPECT_EQ(text.c_str()[text.length()], '\0');
    }

    strutf8 text = "a";
    EXPECT_EQ(text.append(hello, 1, 2), "ael");
    EXPECT_EQ(text.append(hello, 1, kRest), "ael");
}

TEST(Strutf8, ArgumentsMayPointIntoTheTextItself) {
    strutf8 text = "0123456789";
    text = text.c_str() + 3;
    EXPECT_EQ(text, "3456789");
    text += text;
    EXPECT_EQ(text, "34567893456789");
    text += text.c_str() + 12;
    EXPECT_EQ(text, "3456789345678989");
    text.replace(0, 15, text.c_str() + 14);
    EXPECT_EQ(text, "899");
    text.format("<%s>", text.c_str());
    EXPECT_EQ(text, "<899>");
}

TEST(Strutf8, FormatGivesUpAtHalfAMegabyte) {
    strutf8 text;
    for (int length : {0, 1, 1023, 1024, 524287})
        EXPECT_EQ(text.format("%*s", length, "").length(), static_cast<uint32_t>(length));
    text.format("%*s", 524288, "");
    EXPECT_EQ(text.data(), nullptr);
}

TEST(Strutf8, ChangesTheCaseOfAsciiLettersOnly) {
    // The last byte begins a character that was cut off.
    strutf8 text =
        "\xC3\x89"
        "Bc\xF0\x9F\x98\x80"
        "De\xE4";
    text.tolower();
    EXPECT_EQ(text,
              "\xC3\x89"
              "bc\xF0\x9F\x98\x80"
              "de\xE4");
    text.toupper();
    EXPECT_EQ(text,
              "\xC3\x89"
              "BC\xF0\x9F\x98\x80"
              "DE\xE4");
    strutf8().tolower();
}

TEST(Strutf8, TrimsTheChosenEnds) {
    const struct {
        bool right, left;
        const char* result;
    } cases[] = {{true, true, "a b"}, {true, false, " \ta b"}, {false, true, "a b\r\n "}};
    for (const auto& c : cases) {
        strutf8 text = " \ta b\r\n ";
        text.trim(c.right, c.left);
        EXPECT_EQ(text, c.result);
    }
    strutf8 blanks = " \t ";
    blanks.trim();
    EXPECT_EQ(blanks.data(), nullptr);
}

TEST(Strutf8, ComparesLengthAndBytes) {
    EXPECT_TRUE(strutf8() == "" && strutf8() < "a" && strutf8("a") < "ab");
    EXPECT_LT(strutf8("z"), "\xC3\x89");
    EXPECT_NE(strutf8("a\0b", 3), strutf8("a\0c", 3));
}

TEST(Strutf16, ConvertsFromAndToUtf8) {
    const strutf16 wide("\xE4\xBD\xA0\xE5\xA5\xBD");
    EXPECT_EQ(wide.view(), u"\u4F60\u597D");
    EXPECT_EQ(strutf8(wide), "\xE4\xBD\xA0\xE5\xA5\xBD");
    EXPECT_EQ(strutf8(u"abc", 2), "ab");
    EXPECT_TRUE(strutf16("\xE4\xBD").empty());
    EXPECT_TRUE(strutf16(strutf8()).empty());
}

TEST(Strutf16, SearchesAndTrims) {
    strutf16 text(u"  AbÉ\t ");
    EXPECT_EQ(text.find(u"b"), 3);
    EXPECT_EQ(text.find(u"b", 4), -1);
    text.trim();
    text.toupper();
    EXPECT_EQ(text.view(), u"ABÉ\t");
    text.tolower();
    text.append(u"xyz", 1);
    EXPECT_EQ(text.view(), u"abÉ\tx");
}
