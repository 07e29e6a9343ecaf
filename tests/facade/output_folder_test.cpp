#include "facade/output_folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <unistd.h>

#include <chrono>
#include <future>

#include "engine/framework/retired_threads.h"
#include "support/media_server.h"

namespace VUMO::TIVORA {
namespace {

// A file system whose server never answers, as a network disk that is away.
TEST(OutputFolder, ADiskThatHangsHoldsUpNobodyForLong) {
    const test::TempDir dir;
    const int server = open("/dev/fuse", O_RDWR | O_CLOEXEC);
    const std::string options =
        "fd=" + std::to_string(server) + ",rootmode=40000,user_id=0,group_id=0";
    if (mount("away", dir.Path().c_str(), "fuse", 0, options.c_str()) != 0) {
        close(server);
        GTEST_SKIP() << "needs the right to mount";
    }
    auto created = std::async(std::launch::async, CreateFolderOf, dir.File("new/a.flv"));
    EXPECT_EQ(created.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    close(server);  // from now on it is known to be gone
    EXPECT_TRUE(created.get());
    AVE::JoinRetiredThreads();
    umount2(dir.Path().c_str(), MNT_DETACH);
}

}  // namespace
}  // namespace VUMO::TIVORA
