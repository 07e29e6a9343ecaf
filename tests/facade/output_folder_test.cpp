/*
 * Checks that asking for an output folder on a disk that hangs returns to the caller, while the
 * thread that waits for its turn on the path is held until the folder exists. The test defines
 * mkdir itself and blocks it on a promise, which the test body fulfils to bring the disk back.
 */
#include "facade/output_folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <future>

#include "engine/framework/retired_threads.h"
#include "engine/record/path_turn.h"
#include "support/media_server.h"

using namespace std::chrono_literals;

static std::promise<void> networkDisk;

// In place of the C library's: folders of this name lie on a network disk that is away.
extern "C" int mkdir(const char* path, mode_t mode) noexcept {
    // A promise gives out its future once, so one mkdir per process may take this branch.
    if (std::string_view(path).ends_with("/away/")) networkDisk.get_future().wait();
    return mkdirat(AT_FDCWD, path, mode);
}

namespace VUMO::TIVORA {
namespace {

TEST(OutputFolder, ADiskThatHangsHoldsUpOnlyWhoeverWritesTheFile) {
    const test::TempDir dir;
    const std::string path = dir.File("away/a.flv");
    auto asked = std::async(std::launch::async, CreateFolderOf, path);
    EXPECT_EQ(asked.wait_for(10s), std::future_status::ready);
    auto written = std::async(std::launch::async, [&] {
        AVE::CPathTurn(path).Wait();
        return access(dir.File("away").c_str(), W_OK) == 0;
    });
    EXPECT_EQ(written.wait_for(100ms), std::future_status::timeout);
    networkDisk.set_value();
    EXPECT_TRUE(asked.get());
    EXPECT_TRUE(written.get());
    AVE::JoinRetiredThreads();
}

}  // namespace
}  // namespace VUMO::TIVORA
