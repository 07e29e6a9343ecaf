/*
 * Checks what CVumoJson reads, refuses and keeps alive. Lookups by name or index return wrappers
 * that can be chained, and a miss yields an invalid wrapper whose getters give 0 or an empty text,
 * so callers need no check at each step. The later tests guard the limits on the number of values,
 * the nesting depth and the copying of foreign values.
 */
#include "base/json.h"

#include <gtest/gtest.h>
#include <rapidjson/document.h>

#include <string>

using VUMO::AV::CVumoJson;

TEST(Json, ReadsNumbersAndTexts) {
    const CVumoJson json(R"({"text":"12","int":7,"hex":" 0x1F","tail":"12a","neg":-3,"half":2.5,
        "big":4294967295,"huge":18446744073709551615,"yes":true,"zero":"a\u0000b","three":"3"})");
    ASSERT_TRUE(json.IsValid());
    const struct {
        const char* name;
        int number;
        unsigned int positive;
        uint64_t big;
        double real;
    } cases[] = {
        {"text", 12, 12, 12, 0}, {"int", 7, 7, 7, 7},
        {"hex", 31, 31, 31, 0},  {"tail", 12, 12, 12, 0},
        {"neg", -3, 0, 0, -3},   {"half", 0, 0, 0, 2.5},
        {"yes", 0, 0, 0, 0},     {"big", 0, 4294967295, 4294967295, 0},
        {"missing", 0, 0, 0, 0}, {"huge", 0, 0, 18446744073709551615u, 0},
    };
    // Each getter answers 0 for what it does not take: big is 4294967295, too large for GetInt but
    // fine for GetUInt. Texts are read as whole numbers, hex included, up to the first foreign
    // character, so 12a gives 12, while GetDouble leaves them at 0.
    for (const auto& c : cases) {
        const CVumoJson value = json[c.name];
        EXPECT_EQ(value.GetInt(), c.number) << c.name;
        EXPECT_EQ(value.GetUInt(), c.positive) << c.name;
        EXPECT_EQ(value.GetUInt64(), c.big) << c.name;
        EXPECT_EQ(value.GetDouble(), c.real) << c.name;
    }
    EXPECT_EQ(json["zero"].GetStdString(), std::string("a\0b", 3));
    EXPECT_EQ(*json["three"].GetSharedString(), "3");
    EXPECT_EQ(json["int"].GetString(), "");
}

TEST(Json, MissingAndWrongKindsGiveEmptyWrappers) {
    const CVumoJson json(R"({"list":[1,2],"a":{"b":null}})");
    EXPECT_TRUE(json.HasMember("a"));
    EXPECT_FALSE(json.HasMember("b"));
    // A null member is there and valid, unlike a missing one.
    EXPECT_TRUE(json["a"]["b"].IsValid());
    EXPECT_EQ(json["list"].GetArraySize(), 2u);
    EXPECT_EQ(json["list"][1].GetInt(), 2);
    for (const CVumoJson& value : {json["list"][2], json["list"]["a"], json[0], json["a"][0],
                                   json["x"]["y"], CVumoJson(), CVumoJson(nullptr)}) {
        EXPECT_FALSE(value.IsValid());
        EXPECT_EQ(value.GetArraySize(), 0u);
        EXPECT_EQ(value.GetString(), "");
    }
}

TEST(Json, ChildrenOutliveTheirParent) {
    CVumoJson child;
    {
        const CVumoJson parent(R"({"a":[{"name":"kept"}]})");
        // child must share ownership of the tree, since parent is destroyed at the end of this
        // block.
        child = parent["a"][0];
    }
    EXPECT_EQ(child["name"].GetString(), "kept");
}

TEST(Json, RefusesWhatIsNoJson) {
    for (const char* text : {"", "{", "{}x", "[1,]", "{\"a\":}", "nothing"})
        EXPECT_FALSE(CVumoJson(text).IsValid()) << text;
    CVumoJson json("[1]");
    // Null leaves the old value in place, whereas a text that fails to parse drops it.
    EXPECT_FALSE(json.Parse(nullptr));
    EXPECT_TRUE(json.IsValid());
    EXPECT_FALSE(json.Parse("["));
    EXPECT_FALSE(json.IsValid());
}

// What costs two bytes to send costs dozens to keep.
TEST(Json, RefusesMoreValuesThanAnyAnswerNeeds) {
    // The final 0 takes up the last comma, so 40000 repeats give an array of 40001.
    const auto repeat = [](const std::string& text, int count) {
        std::string all = "[";
        for (int i = 0; i < count; ++i) all += text;
        return all + "0]";
    };
    EXPECT_FALSE(CVumoJson(repeat("0,", 2000000).c_str()).IsValid());
    EXPECT_FALSE(CVumoJson(repeat("{\"a\":0},", 700000).c_str()).IsValid());
    const std::string stream = R"({"id":"a","name":"b","x":"","y":"","z":1,"v":2,"w":3,"t":"4"},)";
    EXPECT_EQ(CVumoJson(repeat(stream, 40000).c_str()).GetArraySize(), 40001u);
    // Commas inside a text, here after an escaped quote, must not count as separators.
    EXPECT_TRUE(CVumoJson(repeat(R"("\",,,,,,,,,",)", 300000).c_str()).IsValid())
        << "one text each";
}

TEST(Json, DeepNestingNeedsNoStack) {
    constexpr size_t kDepth = 200000;
    const std::string text = std::string(kDepth, '[') + std::string(kDepth, ']');
    const CVumoJson json(text.c_str());
    EXPECT_EQ(json[0][0].GetArraySize(), 1u);
    EXPECT_FALSE(CVumoJson(std::string(kDepth, '[').c_str()).IsValid());

    rapidjson::Document document;
    // rapidjson's default parser recurses for each level and could run out of stack at 200000,
    // hence the iterative one. SetValue has to copy just as deep.
    document.Parse<rapidjson::kParseIterativeFlag>(text.c_str());
    CVumoJson copy;
    copy.SetValue(document);
    EXPECT_EQ(copy[0][0].GetArraySize(), 1u);
}

TEST(Json, SetValueCopies) {
    CVumoJson json;
    {
        rapidjson::Document document;
        // rapidjson stores short texts inside the value itself, so only a long one shows whether
        // SetValue copied it before document went away.
        document.Parse(R"({"a":[1,{"b":"a text too long to be kept inside the value"}],"c":2.5})");
        json.SetValue(document);
    }
    EXPECT_EQ(json["a"][1]["b"].GetString(), "a text too long to be kept inside the value");
    EXPECT_EQ(json["c"].GetDouble(), 2.5);
}
