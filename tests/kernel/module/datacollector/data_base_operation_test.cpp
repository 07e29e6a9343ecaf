#include "kernel/module/datacollector/data_base_operation.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <map>

#include "support/temp_folder.h"

namespace {

std::map<std::string, std::string> ReadAll(DataBaseOperation& db) {
    std::vector<std::string> keys;
    db.IteratorDB([&](std::string_view key, std::string_view) { keys.emplace_back(key); });
    std::map<std::string, std::string> entries;
    for (const auto& key : keys) db.ReadData(key, entries[key]);
    return entries;
}

class DataBaseTest : public testing::Test {
protected:
    test::TempFolder folder;
    const std::string name = folder.Path() + "/vumodc";
    DataBaseOperation db;
};

TEST_F(DataBaseTest, KeepsEveryByteAndNeedsAnOpenDatabase) {
    std::string all, out;
    for (int i = 0; i < 3 * 256; ++i) all += char(i / 3);  // each byte at each place of the key
    EXPECT_FALSE(db.AddData("1_1", all));
    EXPECT_FALSE(db.OpenDB(""));
    ASSERT_TRUE(db.OpenDB(name));
    EXPECT_TRUE(db.AddData("1_1", all));
    EXPECT_FALSE(db.AddData("", all));
    EXPECT_TRUE(db.ReadData("1_1", out));
    EXPECT_EQ(out, all);
    db.IteratorDB([&](std::string_view, std::string_view stored) {
        EXPECT_EQ(stored.size(), all.size());
        EXPECT_NE(stored, all);
    });
    EXPECT_TRUE(db.DeleteData("1_1"));
    EXPECT_TRUE(db.DeleteData("1_1"));
    EXPECT_FALSE(db.ReadData("1_1", out));

    EXPECT_TRUE(db.AddData("1_2", ""));  // damage: gone after the first reading
    EXPECT_FALSE(db.ReadData("1_2", out));
    EXPECT_TRUE(ReadAll(db).empty());
}

TEST_F(DataBaseTest, SurvivesAKilledProcessAndAdmitsOnlyOne) {
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t child = fork();
    if (child == 0) {
        DataBaseOperation mine;
        mine.OpenDB(name);
        for (int i = 100; i < 200; ++i) mine.AddData("1_" + std::to_string(i), "record");
        [[maybe_unused]] const auto n = write(ready[1], "x", 1);
        for (int i = 0;; ++i) mine.AddData("2_" + std::to_string(i), "more");  // killed while writing
    }
    char byte;
    ASSERT_EQ(read(ready[0], &byte, 1), 1);
    EXPECT_FALSE(db.OpenDB(name)) << "another process has it open";
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    close(ready[0]);
    close(ready[1]);

    ASSERT_TRUE(db.OpenDB(name));
    const auto entries = ReadAll(db);
    for (int i = 100; i < 200; ++i) {
        const auto found = entries.find("1_" + std::to_string(i));
        ASSERT_NE(found, entries.end()) << i;
        EXPECT_EQ(found->second, "record");
    }
}

TEST_F(DataBaseTest, OpensAgainWhateverFileIsDamaged) {
    for (const char* prefix : {"CURRENT", "MANIFEST", "0000"}) {
        SCOPED_TRACE(prefix);
        {
            DataBaseOperation former;
            ASSERT_TRUE(former.OpenDB(name));
            ASSERT_TRUE(former.AddData("1_1", std::string(5000, 'x')));
        }
        for (const auto& file : std::filesystem::directory_iterator(name))
            if (file.path().filename().string().starts_with(prefix))
                std::ofstream(file.path()) << std::string(3000, '\x5a');
        ASSERT_TRUE(db.OpenDB(name));
        std::string out;
        EXPECT_TRUE(db.AddData("1_2", "new"));
        EXPECT_TRUE(db.ReadData("1_2", out));
        db.DeleteDB(name);
    }
}

}  // namespace
