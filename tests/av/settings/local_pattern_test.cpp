/*
 * Checks the enciphered local store from the cipher up to the device id kept in it. The cipher
 * tests work on strings in memory; the store tests write files through the context's log task, so
 * they drain that task before they look at a file. To get past the cache they either make a second
 * CVumoLocalPattern or call ClearCache. Contents are tied to the application or to the store by
 * the PatternKey, which must be the same for saving and reading.
 */
#include "av/settings/local_pattern.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <fstream>

#include "av/settings/device_id.h"
#include "av/settings/pattern_cipher.h"
#include "service/cipher.h"
#include "support/av_context.h"

namespace VUMO::AV {
namespace {

const std::string kMaterial(32, 'k');

TEST(PatternCipher, GivesBackWhatItWasGiven) {
    for (uint32_t id : {1u, 99u, 100u, 1234567u}) {
        // The lengths lie on both sides of 100, and some are no multiple of the 16-byte block.
        for (size_t length : {1u, 99u, 100u, 101u, 133u, 5000u}) {
            std::string content(length, 'x');
            // Steps of 7 reach each of the 256 byte values in the long content and start with a
            // zero byte, so a cipher that treats its input as a C string would fail.
            for (size_t i = 0; i < length; ++i) content[i] = static_cast<char>(i * 7);
            const std::string stored = EncryptPattern(content, {id, kMaterial});
            EXPECT_EQ(DecryptPattern(stored, {id, kMaterial}), content) << id << " " << length;
            // The result is an optional: another id or an empty key material gives no content
            // rather than a wrong one.
            EXPECT_FALSE(DecryptPattern(stored, {id + 1, kMaterial}));
            EXPECT_FALSE(DecryptPattern(stored, {id, ""}));
        }
    }
}

TEST(PatternCipher, RefusesDamagedInput) {
    const PatternSecret secret{99, kMaterial};
    const std::string stored = EncryptPattern(std::string(150, 'x'), secret);
    // Tries each proper prefix, starting with the empty string.
    for (size_t length = 0; length < stored.size(); ++length)
        EXPECT_FALSE(DecryptPattern(stored.substr(0, length), secret)) << length;
    for (size_t i = 0; i < stored.size(); ++i) {
        std::string damaged = stored;
        damaged[i] ^= 1;
        DecryptPattern(damaged, secret);  // may find a content, must not read beyond the bytes
    }
    // Whole blocks missing at the end, with the closing marker in place.
    for (size_t blocks = 1; blocks < stored.size() / 16; ++blocks) {
        std::string cut = stored;
        // Keeps the first 4 bytes, the given number of blocks and the last 4 bytes. With 168
        // stored bytes and 9 blocks, it erases 168 - 8 - 144 = 16 bytes from offset 148, so the
        // closing 4 move up behind the ninth block.
        cut.erase(4 + blocks * 16, stored.size() - 8 - blocks * 16);
        EXPECT_FALSE(DecryptPattern(cut, secret)) << blocks;
    }
}

TEST(LocalPattern, ReadsWhatTheServiceEnciphers) {
    test::AVFixture av;
    const ServiceValues& service = GetServiceValues();
    // Covers an application without a signature and one with 32 bytes. Both sides take their
    // secrets from the same service values, and the id 1234 must agree as well.
    for (size_t signature : {0, 32}) {
        av.setting.Init(1234, AppSignature(signature, 's'));
        const standin::Secrets secrets{.marker = service.patternMarker,
                                       .unsignedKeyText = service.tokenSalt,
                                       .storeId = service.patternStoreId,
                                       .storeKey = service.patternStoreKey,
                                       .appId = 1234,
                                       .appSign = std::string(signature, 's')};
        for (size_t length : {100, 101}) {
            const std::string content(length, 'c');
            std::string out;
            EXPECT_TRUE(CVumoLocalPattern::DecryptContent(standin::EncipherForApp(content, secrets),
                                                          out, PatternKey::Application));
            EXPECT_EQ(out, content);
            EXPECT_TRUE(CVumoLocalPattern::DecryptContent(
                standin::EncipherForStore(content, secrets), out, PatternKey::Store));
            EXPECT_EQ(out, content);
        }
    }
}

TEST(LocalPattern, SurvivesARestartForTheSameApplicationOnly) {
    test::AVFixture av;
    av.setting.Init(42, AppSignature(32, 7));
    av.patterns.SaveLocalPattern("data", "key", PatternKey::Application);
    av.patterns.SaveLocalPattern("mine", "own", PatternKey::Store);
    std::string content;
    // The write may still be waiting on the log task here, so the content has to be available
    // without the file.
    EXPECT_TRUE(av.patterns.GetContentFromLocalPattern("key", content, PatternKey::Application));
    av.Drain(av.log.get());

    // A new object has nothing cached, so it stands for a restart and must read the files.
    CVumoLocalPattern later;
    EXPECT_TRUE(later.GetContentFromLocalPattern("key", content, PatternKey::Application));
    EXPECT_EQ(content, "data");
    // Without this the content read for application 42 would still be in the cache, and the check
    // for 43 would not reach the file.
    later.ClearCache();
    av.setting.Init(43, AppSignature(32, 7));
    EXPECT_FALSE(later.GetContentFromLocalPattern("key", content, PatternKey::Application));
    // The store's key doesn't depend on the application, so this content remains readable under id
    // 43.
    EXPECT_TRUE(later.GetContentFromLocalPattern("own", content, PatternKey::Store));
    EXPECT_EQ(content, "mine");

    // A content that cannot be stored leaves the good file alone.
    later.SaveLocalPattern(std::string(CVumoLocalPattern::kMaxContent + 1, 'x'), "own",
                           PatternKey::Store);
    av.Drain(av.log.get());
    // Makes the next read go to the file, where the old content must still be.
    later.ClearCache();
    EXPECT_TRUE(later.GetContentFromLocalPattern("own", content, PatternKey::Store));
    EXPECT_EQ(content, "mine");
}

TEST(LocalPattern, FollowsNobodysLinks) {
    test::AVFixture av;
    av.patterns.SaveLocalPattern("mine", "real", PatternKey::Store);
    av.Drain(av.log.get());
    std::filesystem::create_symlink(av.folder / "real", av.folder / "link");
    std::string content;
    // A link is refused on reading even though it leads to a file with good content.
    EXPECT_FALSE(av.patterns.GetContentFromLocalPattern("link", content, PatternKey::Store));
    // Saving must replace the link itself. Had it written through the link, "real" would hold
    // "other" below.
    av.patterns.SaveLocalPattern("other", "link", PatternKey::Store);
    av.Drain(av.log.get());
    CVumoLocalPattern later;
    EXPECT_TRUE(later.GetContentFromLocalPattern("real", content, PatternKey::Store));
    EXPECT_EQ(content, "mine");
    EXPECT_TRUE(later.GetContentFromLocalPattern("link", content, PatternKey::Store));
    EXPECT_EQ(content, "other");
}

TEST(LocalPattern, FindsAFileThatWasMissingBefore) {
    test::AVFixture av;
    std::string content;
    EXPECT_FALSE(av.patterns.GetContentFromLocalPattern("cert", content, PatternKey::Store));
    // The miss above must not be remembered, or the new content would stay hidden.
    av.patterns.SaveLocalPattern("pem", "cert", PatternKey::Store);
    EXPECT_TRUE(av.patterns.GetContentFromLocalPattern("cert", content, PatternKey::Store));
}

TEST(LocalPattern, ReadsAFileThatCouldNotBeOpenedBefore) {
    test::AVFixture av;
    av.patterns.SaveLocalPattern("pem", "cert", PatternKey::Store);
    av.Drain(av.log.get());
    av.patterns.ClearCache();
    std::string content;
    rlimit limit;
    getrlimit(RLIMIT_NOFILE, &limit);
    // With a soft limit of 0 no file can be opened. The hard limit is kept, as otherwise an
    // ordinary process could not raise the soft one again.
    const rlimit none{0, limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    // An EXPECT and not an ASSERT, since leaving the test here would keep the limit at 0 for the
    // rest of the process. The failure must not be cached as a missing file either, as the read
    // after the limit is restored shows.
    EXPECT_FALSE(av.patterns.GetContentFromLocalPattern("cert", content, PatternKey::Store));
    setrlimit(RLIMIT_NOFILE, &limit);
    EXPECT_TRUE(av.patterns.GetContentFromLocalPattern("cert", content, PatternKey::Store));
}

TEST(DeviceID, StaysTheSameUntilItsFileIsLost) {
    test::AVFixture av;
    // Imitates a new process: waits until the id's file is written, then empties the process-wide
    // store so that GetDeviceID has to read the file.
    const auto restart = [&] {
        av.Drain(av.log.get());
        GetProcessPatternStore().Reset();
        return GetDeviceID();
    };
    const std::string id = restart();
    // Stops the test on another length, as the checks below index into the string.
    ASSERT_EQ(id.size(), 36u);
    for (size_t dash : {8, 13, 18, 23}) EXPECT_EQ(id[dash], '-');
    // Position 14 holds the version of a UUID, here 1, and position 19 its variant, which is one
    // of 8, 9, a and b.
    EXPECT_EQ(id[14], '1');
    EXPECT_NE(std::string("89ab").find(id[19]), std::string::npos);
    EXPECT_EQ(restart(), id);
    // A write still waiting could otherwise replace the damaged file with a good one.
    av.Drain(av.log.get());
    std::ofstream(av.folder / "vumo_did_config.db") << "damaged";
    const std::string next = restart();
    EXPECT_NE(next, id);
    // The new id must have been saved over the damaged file, or this restart would give yet
    // another.
    EXPECT_EQ(restart(), next);
}

}  // namespace
}  // namespace VUMO::AV
