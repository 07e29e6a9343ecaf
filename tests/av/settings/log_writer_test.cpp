#include "av/settings/log_writer.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <algorithm>
#include <csignal>
#include <fstream>
#include <thread>

#include "av/settings/service_values.h"
#include "support/av_context.h"

namespace VUMO::AV {
namespace {

// One process has one log, so the tests share it and start it anew.
class LogWriterTest : public testing::Test {
protected:
    void SetUp() override { Log("takes what earlier tests logged with it: no file is open"); }
    void Start(uint64_t maxSize) {
        init_log((av.folder / "1.txt").c_str(), (av.folder / "2.txt").c_str(),
                 (av.folder / "3.txt").c_str(), maxSize);
    }
    void TearDown() override {
        close_log();
        av.Drain(av.log.get());
    }

    void Log(const std::string& text) {
        vumo_log_hook(ESYSLOG_NOTICE, "t", 1, text.c_str(), 0);
        av.Drain(av.log.get());
    }
    std::vector<std::string> Lines(const char* file) {
        std::ifstream in(av.folder / file);
        std::vector<std::string> lines;
        for (std::string line; std::getline(in, line);) {
            ScrambleText(line, GetServiceValues().logScrambleKey);
            lines.push_back(line);
        }
        return lines;
    }

    test::AVFixture av;
};

TEST(ScrambleText, IsItsOwnReverseAndMakesNoLines) {
    std::string all;
    for (int i = 0; i < 3 * 256; ++i) all.push_back(static_cast<char>(i));
    std::string text = all;
    ScrambleText(text, "abc");
    EXPECT_NE(text, all);
    for (size_t i = 0; i < all.size(); ++i) {
        EXPECT_EQ(text[i] == '\n', all[i] == '\n');
        EXPECT_EQ(text[i] == '\0', all[i] == '\0');
    }
    ScrambleText(text, "abc");
    EXPECT_EQ(text, all);
}

TEST_F(LogWriterTest, RotatesOnlyAboveTheLimit) {
    std::ofstream(av.folder / "1.txt") << std::string(89, 'x') << '\n';
    std::ofstream(av.folder / "2.txt") << "old\n";
    SetLogFileLevel(ESYSLOG_IMPORTANT);  // without the start line
    Start(100);
    SetLogFileLevel(ESYSLOG_DEBUG);
    Log("123456789");  // exactly at the limit
    Log("one more");
    EXPECT_EQ(Lines("1.txt").size(), 3u);
    Log("next file");
    const std::vector<std::string> second = Lines("2.txt");
    ASSERT_EQ(second.size(), 2u);
    EXPECT_TRUE(second[0].starts_with("*** SDK Version: "));
    EXPECT_EQ(second[1], "next file");
    using std::filesystem::perms;
    for (const char* file : {"1.txt", "2.txt"})
        EXPECT_EQ(std::filesystem::status(av.folder / file).permissions(),
                  perms::owner_read | perms::owner_write)
            << file;
}

TEST_F(LogWriterTest, MovesAtOnceToOtherFiles) {
    Start(1 << 30);
    Log("before");
    std::filesystem::remove(av.folder / "1.txt");  // as a smaller limit does with full files
    Start(1 << 29);
    Log("after");
    EXPECT_EQ(Lines("1.txt").back(), "after");
    init_log((av.folder / "x.txt").c_str(), (av.folder / "y.txt").c_str(),
             (av.folder / "z.txt").c_str(), 1 << 29);
    Log("elsewhere");
    EXPECT_EQ(Lines("x.txt").back(), "elsewhere");
}

TEST_F(LogWriterTest, FollowsNobodysLinks) {
    std::ofstream(av.folder / "victim") << "precious";
    std::filesystem::create_symlink(av.folder / "victim", av.folder / "1.txt");
    Start(1 << 30);
    Log("kept");
    EXPECT_EQ(Lines("1.txt").back(), "kept");
    EXPECT_EQ(std::filesystem::file_size(av.folder / "victim"), 8u);
}

TEST_F(LogWriterTest, IsNotHeldUpByAPipe) {
    for (const char* file : {"1.txt", "2.txt"})
        ASSERT_EQ(mkfifo((av.folder / file).c_str(), 0600), 0);
    Start(100000);
    Log(std::string(100001, 'x'));  // more than a pipe holds
    Log("kept");
    EXPECT_EQ(Lines("2.txt").back(), "kept");
}

TEST_F(LogWriterTest, FallsBackToTheFirstFile) {
    std::filesystem::create_directories(av.folder / "2.txt" / "in the way");
    Start(100000);
    Log(std::string(100001, 'x'));
    Log("kept");
    const std::vector<std::string> lines = Lines("1.txt");
    ASSERT_GE(lines.size(), 3u);
    EXPECT_TRUE(lines[lines.size() - 2].starts_with("*** open log file error:"));
    EXPECT_EQ(lines.back(), "kept");
}

TEST_F(LogWriterTest, AFullDiskPushesNoOlderLinesOut) {
    std::ofstream(av.folder / "2.txt") << "old\n";
    signal(SIGXFSZ, SIG_IGN);
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit full{5000, usual.rlim_max};
    Start(10000);
    Log("how it began");
    setrlimit(RLIMIT_FSIZE, &full);
    for (int i = 0; i < 50; ++i) Log(std::string(1000, 'x'));
    setrlimit(RLIMIT_FSIZE, &usual);
    Log("room again");
    const std::vector<std::string> lines = Lines("1.txt");
    EXPECT_EQ(std::ranges::count(lines, "how it began"), 1);
    EXPECT_TRUE(lines.back().ends_with("room again"));
    EXPECT_EQ(std::filesystem::file_size(av.folder / "2.txt"), 4u);
}

TEST_F(LogWriterTest, GoesOnWhenTheFolderIsBack) {
    Start(10);
    const std::filesystem::path away = av.folder.string() + "-away";
    std::filesystem::rename(av.folder, away);
    Log("has no file to go to");
    std::filesystem::rename(away, av.folder);
    Log("is kept");
    const std::vector<std::string> lines = Lines("1.txt");
    ASSERT_FALSE(lines.empty());
    EXPECT_EQ(lines.back(), "is kept");
}

TEST_F(LogWriterTest, KeepsEveryLineOfEveryThreadInOrder) {
    Start(1 << 30);
    std::vector<std::thread> threads;
    for (char name : {'a', 'b', 'c', 'd'})
        threads.emplace_back([name] {
            for (int i = 0; i < 5000; ++i)
                vumo_log_hook(ESYSLOG_NOTICE, "t", 1, (name + std::to_string(i)).c_str(), 0);
        });
    for (std::thread& thread : threads) thread.join();
    av.Drain(av.log.get());
    std::map<char, int> next;
    for (const std::string& line : Lines("1.txt")) {
        if (line[0] < 'a' || line[0] > 'd') continue;
        EXPECT_EQ(line.substr(1), std::to_string(next[line[0]]++));
    }
    for (char name : {'a', 'b', 'c', 'd'}) EXPECT_EQ(next[name], 5000);
}

}  // namespace
}  // namespace VUMO::AV
