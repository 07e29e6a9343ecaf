/*
 * Checks CFile and the vumofile_ and vumofolder_ functions against the real file system. The
 * fixture gives every test a new temporary folder and removes it with its content afterwards, so
 * names such as a and b never meet those of another test. Fill and Content go through standard
 * streams, which keeps preparation and verdict independent of the code under test. Failures show
 * as false, -1 or 0, depending on the function.
 */
#include "base/file.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <atomic>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

using vumo::io::CFile;
namespace fs = std::filesystem;

namespace {

class File : public testing::Test {
protected:
    File() {
        char pattern[] = "/tmp/tivora-file-XXXXXX";
        // mkdtemp writes the chosen name over the six X, so pattern has to be a writable array and
        // not a pointer to a literal.
        folder = mkdtemp(pattern);
    }
    ~File() override { fs::remove_all(folder); }

    std::string Path(const char* name) const { return folder / name; }
    void Fill(const char* name, const std::string& text) const {
        std::ofstream(Path(name)) << text;
    }
    std::string Content(const char* name) const {
        std::ostringstream text;
        text << std::ifstream(Path(name)).rdbuf();
        return text.str();
    }

    fs::path folder;
};

}  // namespace

TEST_F(File, ReadsAndWrites) {
    CFile file;
    ASSERT_TRUE(file.Open(Path("a").c_str(), "w+b"));
    EXPECT_FALSE(file.Open(Path("b").c_str(), "wb")) << "in use";
    EXPECT_EQ(file.Write("0123456789", 10), 10);
    EXPECT_EQ(file.GetSize(), 10);
    EXPECT_TRUE(file.Seek(4, SEEK_SET));
    EXPECT_EQ(file.GetSize(), 10);
    EXPECT_EQ(file.Tell(), 4);
    char text[16] = {};
    EXPECT_EQ(file.Read(text, sizeof text), 6);
    EXPECT_STREQ(text, "456789");
    EXPECT_TRUE(file.Seek(0, SEEK_END));
    EXPECT_EQ(file.Write("more", 4), 4);
    // The file now holds the 14 bytes 0123456789more, of which the first three stay.
    EXPECT_TRUE(file.SetSize(3));
    EXPECT_TRUE(file.Close());
    EXPECT_EQ(Content("a"), "012");
    EXPECT_EQ(vumofile_size(Path("a").c_str()), 3u);
    EXPECT_EQ(vumo::strutf8(file.GetPath()), Path("a"));
}

TEST_F(File, WithoutAnOpenFileEverythingFails) {
    CFile file;
    char byte;
    EXPECT_FALSE(file.Open(nullptr, "rb"));
    EXPECT_FALSE(file.Open(Path("missing").c_str(), "rb"));
    EXPECT_FALSE(file.Seek(0, SEEK_SET) || file.SetSize(0) || file.Flush());
    EXPECT_EQ(file.Tell(), -1);
    EXPECT_EQ(file.GetSize(), -1);
    EXPECT_EQ(file.Read(&byte, 1), -1);
    EXPECT_EQ(file.Write("", 1), -1);
    EXPECT_EQ(vumofile_size(Path("missing").c_str()), 0u);
}

TEST_F(File, PathsMayBeUtf16AndUseBackslashes) {
    // C3 A9 is one UTF-8 character and names a folder that the test never makes, so opening for
    // writing has to create it.
    const vumo::strutf16 path(Path("\xC3\xA9\\x").c_str());
    CFile file;
    ASSERT_TRUE(file.Open(path, "wb"));
    EXPECT_EQ(vumo::strutf8(file.GetPath()), Path("\xC3\xA9/x"));
    EXPECT_TRUE(vumofile_exists(path));
    EXPECT_TRUE(vumofile_remove(path));
    EXPECT_FALSE(vumofile_exists(path));
}

TEST_F(File, CopiesWholeFilesOrLeavesNone) {
    const std::string text(1000000, 'x');
    Fill("a", text);
    ASSERT_TRUE(vumofile_copy(Path("a").c_str(), Path("b").c_str()));
    EXPECT_EQ(Content("b"), text);
    Fill("empty", "");
    // b still holds a million bytes here, so the copy must also shorten an existing target.
    EXPECT_TRUE(vumofile_copy(Path("empty").c_str(), Path("b").c_str()));
    EXPECT_EQ(Content("b"), "");
    EXPECT_FALSE(vumofile_copy(Path("missing").c_str(), Path("c").c_str()));
    EXPECT_FALSE(vumofile_exists(Path("c").c_str()));
    EXPECT_FALSE(vumofile_copy(Path("a").c_str(), Path("a").c_str())) << "onto itself";
    EXPECT_EQ(Content("a"), text);

    // A file-size limit stands for the full disk.
    const auto oldHandler = std::signal(SIGXFSZ, SIG_IGN);
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    // The million bytes of a pass this soft limit part of the way through. With SIGXFSZ ignored
    // the write fails instead of ending the process, and the unchanged hard limit lets the old
    // soft limit be set again.
    const rlimit full{600000, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const bool copied = vumofile_copy(Path("a").c_str(), Path("b").c_str());
    setrlimit(RLIMIT_FSIZE, &old);
    std::signal(SIGXFSZ, oldHandler);
    EXPECT_FALSE(copied);
    // b was there, empty, before the failed copy, so a failure removes an earlier target too.
    EXPECT_FALSE(vumofile_exists(Path("b").c_str()));
}

TEST_F(File, NeverWaitsForTheOtherEndOfAPipe) {
    const std::string pipe = Path("pipe");
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    // A blocking open of a pipe waits for its other end, so a mistake here shows as a hanging
    // test. On Linux r+b would not wait, yet it is refused like the other modes.
    for (const char* mode : {"rb", "wb", "ab", "r+b"})
        EXPECT_FALSE(CFile().Open(pipe.c_str(), mode)) << mode;
    EXPECT_FALSE(CFile().OpenNoFollow(pipe.c_str()));
    EXPECT_EQ(vumofile_size(pipe.c_str()), 0u);
    Fill("a", "text");
    EXPECT_FALSE(vumofile_copy(Path("a").c_str(), pipe.c_str()));
}

TEST_F(File, CreatesFoldersWithTheirParents) {
    ASSERT_TRUE(vumofolder_create(Path("a").c_str()));
    EXPECT_TRUE(vumofolder_create(Path("a/b/c//").c_str()));
    EXPECT_TRUE(fs::is_directory(Path("a/b/c")));
    EXPECT_FALSE(vumofolder_create(Path("a/b/c").c_str())) << "exists";
    Fill("file", "");
    EXPECT_FALSE(vumofolder_create(Path("file/x").c_str()));
    EXPECT_FALSE(vumofolder_create(nullptr));
    EXPECT_FALSE(vumofolder_create("/"));

    // The current folder belongs to the whole process, so it is put back before the checks, which
    // use absolute paths.
    const fs::path old = fs::current_path();
    fs::current_path(folder);
    EXPECT_TRUE(vumofolder_create("here/there"));
    fs::current_path(old);
    EXPECT_TRUE(vumofolder_exists(Path("here/there").c_str()));
    EXPECT_TRUE(vumofile_rename(Path("here").c_str(), Path("gone").c_str()));
    EXPECT_FALSE(vumofolder_exists(Path("here").c_str()));
}

TEST_F(File, SeveralMayCreateTheSameParentAtOnce) {
    for (int round = 0; round < 50; ++round) {
        std::atomic<int> waiting{4};
        std::atomic<int> created{0};
        std::vector<std::jthread> creators;
        for (int i = 0; i < 4; ++i) {
            creators.emplace_back([&, path = Path(("p" + std::to_string(round)).c_str()), i] {
                // Each thread counts itself off and spins until all four are there, so that they
                // reach the shared parents together. Losing the race for a parent must not fail a
                // call, since the last folder differs for each thread.
                for (--waiting; waiting;) std::this_thread::yield();
                created += vumofolder_create((path + "/a/b/" + std::to_string(i)).c_str());
            });
        }
        // Destroying the jthreads joins them, which makes created final before the check.
        creators.clear();
        EXPECT_EQ(created, 4);
    }
}

TEST_F(File, TellsAboutTheSystem) {
    uint64_t total = 0;
    const uint64_t free = vumofile_fsinfo(folder.c_str(), &total);
    EXPECT_GT(free, 0u);
    EXPECT_GE(total, free);
    EXPECT_EQ(vumofile_fsinfo(Path("missing").c_str()), 0u);
    EXPECT_EQ(vumofile_exe_dir(), fs::read_symlink("/proc/self/exe").parent_path().string() + "/");
}
