/*
 * Checks the bodies sent to the service and the fields that identify the application.
 * BuildReqFromJson's result is deciphered again with the same request key, and what
 * AddReqCommonFields writes is compared with a signature calculated from the same time, id and
 * key.
 */
#include "av/net/service_request.h"

#include <gtest/gtest.h>

#include "av/settings/service_values.h"
#include "service/cipher.h"
#include "support/av_context.h"

namespace {

using VUMO::AV::AppSignature;

TEST(ServiceRequest, WrapsTheDocumentForTheService) {
    const standin::Secrets secrets{.requestKey = VUMO::AV::GetServiceValues().requestKey};
    // The JSON around the value takes 11 bytes, so 21 gives 32 and 22 gives 33. The first fills
    // two 16-byte blocks exactly, 64 hex digits with no further block; the second needs a third,
    // 96 digits.
    const struct { size_t value, hex; } cases[] = {{21, 64}, {22, 96}};  // texts of 32 and 33 bytes
    for (const auto& c : cases) {
        rapidjson::Document document(rapidjson::kObjectType);
        const std::string value(c.value, 'v');
        document.AddMember("name", rapidjson::Value(value.c_str(), document.GetAllocator()),
                           document.GetAllocator());
        const std::string form = BuildReqFromJson(document, false);
        EXPECT_EQ(form.size(), 2 + c.hex);
        // Both shapes carry the same digits: the form puts two characters before them, the JSON
        // puts them under "s".
        EXPECT_EQ(BuildReqFromJson(document, true), "{\"s\":\"" + form.substr(2) + "\"}");
        const std::string text = standin::DecipherBody(form, secrets).value_or("");
        // Padding may follow the document, 15 bytes in the second case, so the start alone is
        // compared.
        EXPECT_TRUE(text.starts_with("{\"name\":\"" + value + "\"}")) << text;
    }
}

TEST(ServiceRequest, CommonFieldsProveTheApplication) {
    test::AVFixture av;
    av.setting.Init(42, AppSignature(24, 0xab));
    rapidjson::Document signedOne(rapidjson::kObjectType);
    AddReqCommonFields(signedOne, "", 7);
    // The time is taken inside AddReqCommonFields, so it is read back to calculate the expected
    // signature.
    const uint64_t time = signedOne["timestamp"].GetInt64();
    EXPECT_EQ(signedOne["signature"].GetString(),
              VUMO::AV::CalcRequestSignature(time, 42, AppSignature(24, 0xab)));
    EXPECT_STREQ(signedOne["session_secret"].GetString(), "");
    EXPECT_STREQ(signedOne["AppSecret"].GetString(), "abababababababab");
    EXPECT_EQ(signedOne["seq"].GetUint(), 7u);
    EXPECT_FALSE(signedOne.HasMember("liteSign"));

    // Two things change at once, an empty signature and a null session secret. An empty secret, as
    // above, is still written as a field.
    av.setting.Init(42, {});
    rapidjson::Document unsignedOne(rapidjson::kObjectType);
    AddReqCommonFields(unsignedOne, nullptr, 8);
    EXPECT_TRUE(unsignedOne.HasMember("liteSign"));
    for (const char* absent : {"signature", "session_secret", "AppSecret"})
        EXPECT_FALSE(unsignedOne.HasMember(absent)) << absent;
}

TEST(ServiceRequest, SignatureIsTheDigestOfItsParts) {
    // MD5 of "12" and sixteen times "01".
    EXPECT_EQ(VUMO::AV::CalcRequestSignature(2, 1, AppSignature(20, 1)),
              "e65271ce0fc612465c0fdb8faf66ea7c");
}

}  // namespace
