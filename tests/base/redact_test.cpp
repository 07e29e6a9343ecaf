/*
 * Checks that RedactSecrets empties the values of secret names and cuts queries after the question
 * mark, also in texts that end early.
 */
#include "base/redact.h"

#include <gtest/gtest.h>

TEST(Redact, LeavesOutSecretsAlsoOfDamagedTexts) {
    // The bare name in a sentence changes nothing. Inside a text in a text the value runs to the
    // outer quote, so its own closing quote and brace go as well.
    struct {
        const char *what, *text, *shown;
    } cases[] = {
        {"nothing secret", R"({"code":0,"hb":"x"})", R"({"code":0,"hb":"x"})"},
        {"several", R"({"token_key":"abc","a":1,"tv_key" : "d\"ef"})",
         R"({"token_key":"","a":1,"tv_key" : ""})"},
        {"cut", R"({"data":{"vp_key":"abcde)", R"({"data":{"vp_key":")"},
        {"text in a text", R"({"m":"{\"tv_key\":\"abc\"}"})", R"({"m":"{\"tv_key\":\""}"})"},
        {"number", R"({"token_key":123,"a":1})", R"({"token_key":,"a":1})"},
        {"queries", R"({"a":"x?t=1&u=2","b":"why? a=b","c":"{\"d\":\"y?t=1\"}","e":"z?t=1)",
         R"({"a":"x?","b":"why? a=b","c":"{\"d\":\"y?\"}","e":"z?)"},
        {"name alone", R"(the tv_key is "missing")", R"(the tv_key is "missing")"},
        {"name at the end", R"({"tv_key":)", R"({"tv_key":)"},
    };
    for (const auto& c : cases) EXPECT_EQ(RedactSecrets(c.text), c.shown) << c.what;
}
