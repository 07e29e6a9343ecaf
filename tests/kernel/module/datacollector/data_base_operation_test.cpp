/*
 * Checks that the store keeps its records through damage, shortages and a killed process, and that
 * it can be written again afterwards. The tests work on real files in a temporary folder: they
 * fill a database, close it, harm its files or limit the process, then open it again and count or
 * read what is left. Closing comes first because one open database shuts out a second, which is
 * why many fill it through a local object in an inner scope.
 */
#include "kernel/module/datacollector/data_base_operation.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <random>

#include "support/shortages.h"
#include "support/temp_folder.h"

namespace {

// Gathers the keys before reading, since ReadData can remove a damaged entry and the iterator
// hands out values in their stored form. A value that can't be read leaves an empty string under
// its key, so the size of the result counts the keys found, not the values read.
std::map<std::string, std::string> ReadAll(DataBaseOperation& db) {
    std::vector<std::string> keys;
    db.IteratorDB([&](std::string_view key, std::string_view) { keys.emplace_back(key); });
    std::map<std::string, std::string> entries;
    for (const auto& key : keys) db.ReadData(key, entries[key]);
    return entries;
}

// Doesn't compress.
std::string Random(size_t size) {
    // Static, so that calls go on in one sequence and don't repeat each other's bytes; the default
    // seed makes it the same in each run.
    static std::minstd_rand random;
    std::string text(size, ' ');
    for (char& c : text) c = char(random() % 256);
    return text;
}

// As a full disk does.
bool LimitFiles(rlim_t bytes) {
    // Without this the signal would end the process at the first write beyond the limit; ignored,
    // the write fails with an error instead.
    signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit is lowered. The hard one stays unlimited, so that a later call can raise
    // the soft one again.
    const rlimit limit{bytes, RLIM_INFINITY};
    return setrlimit(RLIMIT_FSIZE, &limit) == 0;
}

// Members go in reverse order, so db is closed before its folder is removed.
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
    EXPECT_EQ(std::filesystem::status(name).permissions(), std::filesystem::perms::owner_all);
    EXPECT_TRUE(db.AddData("1_1", all));
    EXPECT_FALSE(db.AddData("", all));
    EXPECT_TRUE(db.ReadData("1_1", out));
    EXPECT_EQ(out, all);
    db.IteratorDB([&](std::string_view, std::string_view stored) {
        EXPECT_EQ(stored.size(), all.size());
        EXPECT_NE(stored, all);
    });
    EXPECT_TRUE(db.DeleteData("1_1"));
    // Deleting a key that is no longer there counts as success.
    EXPECT_TRUE(db.DeleteData("1_1"));
    EXPECT_FALSE(db.ReadData("1_1", out));

    EXPECT_TRUE(db.AddData("1_2", ""));  // damage: gone after the first reading
    EXPECT_FALSE(db.ReadData("1_2", out));
    EXPECT_TRUE(ReadAll(db).empty());
}

TEST_F(DataBaseTest, FollowsNobodysLink) {
    using namespace std::filesystem;
    const std::string others = folder.Path() + "/others";
    create_directory(others);
    permissions(others, perms::all);
    create_directory_symlink(others, name);
    // Opening puts a directory of its own in place of the link; the link's target gets neither
    // files nor new permissions.
    ASSERT_TRUE(db.OpenDB(name));
    EXPECT_FALSE(is_symlink(name));
    EXPECT_TRUE(is_empty(others));
    EXPECT_EQ(status(others).permissions(), perms::all);
}

TEST_F(DataBaseTest, IsNotHeldUpByAPipe) {
    std::filesystem::create_directory(name);
    // leveldb reads CURRENT when it opens, and a plain open of a pipe for reading waits until
    // somebody writes to it.
    ASSERT_EQ(mkfifo((name + "/CURRENT").c_str(), 0600), 0);
    ASSERT_TRUE(db.OpenDB(name));
    EXPECT_TRUE(db.AddData("1_1", "text"));
}

TEST_F(DataBaseTest, SurvivesAKilledProcessAndAdmitsOnlyOne) {
    // The child sends a byte once its first hundred records are in, so the parent neither tries
    // the database too early nor kills the child before those records count.
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t child = fork();
    if (child == 0) {
        DataBaseOperation mine;
        mine.OpenDB(name);
        for (int i = 100; i < 200; ++i) mine.AddData("1_" + std::to_string(i), "record");
        [[maybe_unused]] const auto n = write(ready[1], "x", 1);
        for (int i = 0;; ++i)
            mine.AddData("2_" + std::to_string(i), "more");  // killed while writing
    }
    char byte;
    ASSERT_EQ(read(ready[0], &byte, 1), 1);
    EXPECT_FALSE(db.OpenDB(name)) << "another process has it open";
    kill(child, SIGKILL);
    // The signal alone doesn't mean that the child has ended. Only after this wait is its hold on
    // the database sure to be gone.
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
    // The last prefix fits the numbered files of leveldb, its logs and tables, such as 000003.log.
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
        // Only new data must work here; whether the old record outlived the damage is left open.
        EXPECT_TRUE(db.AddData("1_2", "new"));
        EXPECT_TRUE(db.ReadData("1_2", out));
        db.DeleteDB(name);
    }
}

// leveldb merges tables as soon as it is open, and ended the process over the contents of some.
TEST_F(DataBaseTest, OutlivesAPageThatAPowerCutEmptied) {
    const std::string good = folder.Path() + "/good";
    // Four openings make several tables, as each turns the log of the one before into a table.
    // Together they hold 800 records of 1000 bytes.
    for (int table = 0; table < 4; ++table) {
        DataBaseOperation former;
        ASSERT_TRUE(former.OpenDB(good));
        for (int i = 0; i < 200; ++i)
            former.AddData("1_" + std::to_string(table * 200 + i), Random(1000));
    }
    for (int round = 0; round < 15; ++round) {
        std::filesystem::copy(good, name);
        std::vector<std::filesystem::path> tables;
        for (const auto& file : std::filesystem::directory_iterator(name))
            if (file.path().extension() == ".ldb") tables.push_back(file.path());
        ASSERT_FALSE(tables.empty());
        std::fstream table(tables[round % tables.size()], std::ios::in | std::ios::out);
        // Each round empties another page, and never the first: round 5 clears the 4096 bytes from
        // offset 24576.
        table.seekp(4096 * (round + 1));
        // The stream is still open when the database reads the file, so without the flush the
        // zeros might still sit in its buffer.
        table << std::string(4096, '\0') << std::flush;
        ASSERT_TRUE(db.OpenDB(name));
        // One page holds about four records, so fewer than 20 of the 800 may be missing.
        EXPECT_GT(ReadAll(db).size(), 780u) << round;
        EXPECT_FALSE(std::filesystem::exists(name + "/lost"));
        db.DeleteDB(name);
    }
}

TEST_F(DataBaseTest, AShortageAtTheStartTakesNothingFromIt) {
    {
        DataBaseOperation former;
        ASSERT_TRUE(former.OpenDB(name));
        for (int i = 0; i < 100; ++i) former.AddData("1_" + std::to_string(i), Random(1000));
    }
    for (const bool isDiskFull : {false, true}) {
        DataBaseOperation late;
        // With no interval, OpenLate may try again at once.
        late.retryInterval = {};
        {
            std::optional<NoDescriptors> descriptors;
            isDiskFull ? void(LimitFiles(10)) : void(descriptors.emplace());
            EXPECT_FALSE(late.OpenDB(name));
            EXPECT_FALSE(late.OpenLate());
        }
        // The descriptors came back with the end of the scope, but the file limit holds for the
        // whole process and must be lifted by hand.
        LimitFiles(RLIM_INFINITY);
        EXPECT_TRUE(late.OpenLate());
        EXPECT_EQ(ReadAll(late).size(), 100u);
        EXPECT_FALSE(late.OpenLate()) << "it is open";
    }
}

// Damage in a table shows only when it is merged with others; from then on every write failed.
TEST_F(DataBaseTest, StoresAgainAfterATableWasDamaged) {
    {
        DataBaseOperation former;
        ASSERT_TRUE(former.OpenDB(name));
        for (int i = 0; i < 1000; ++i) former.AddData("1_" + std::to_string(i), Random(1000));
    }
    ASSERT_TRUE(DataBaseOperation().OpenDB(name));  // turns the log into a table
    bool isDamaged = false;
    for (const auto& file : std::filesystem::directory_iterator(name)) {
        if (file.path().extension() != ".ldb") continue;
        std::fstream table(file.path(), std::ios::in | std::ios::out);
        table.seekp(std::streamoff(file_size(file.path()) / 2));
        table << std::string(9000, '\x5a');
        isDamaged = true;
    }
    ASSERT_TRUE(isDamaged);
    ASSERT_TRUE(db.OpenDB(name));
    EXPECT_GT(ReadAll(db).size(), 900u) << "the rest is still there";
    // About 10 MB, enough to make leveldb merge. The first thousand keys are those already stored,
    // so the damaged table is drawn into it.
    for (int i = 0; i < 10000; ++i)
        ASSERT_TRUE(db.AddData("1_" + std::to_string(i), Random(1000))) << i;
}

TEST_F(DataBaseTest, StoresAgainOnceAFullDiskHasRoom) {
    ASSERT_TRUE(db.OpenDB(name));
    ASSERT_TRUE(LimitFiles(1100000));  // enough for a log, too little for a merged table
    int refused = 0;
    // Some 30 MB against a limit of 1.1 MB for each file, so that some writes must be refused.
    for (int i = 0; i < 3000; ++i) refused += !db.AddData("1_" + std::to_string(i), Random(10000));
    ASSERT_TRUE(LimitFiles(RLIM_INFINITY));
    EXPECT_GT(refused, 0);
    db.retryInterval = {};
    EXPECT_TRUE(db.AddData("2_1", "new"));
}

}  // namespace
