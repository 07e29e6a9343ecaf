/*
 * Makes a file's folder on a short-lived thread of its own, so that a slow disk holds the caller
 * up for about a second at most once the job is posted.
 */
#include "facade/output_folder.h"

#include <chrono>
#include <future>
#include <memory>

#include "base/file.h"
#include "engine/framework/retired_threads.h"
#include "engine/record/path_turn.h"
#include "facade/log.h"

namespace VUMO::TIVORA {

namespace {

constexpr char kTag[] = "TVImpl";
constexpr std::chrono::seconds kDiskTime(1);

bool Create(const std::string& folder) {
    const auto isMade = std::make_shared<std::promise<bool>>();
    const auto thread = std::make_shared<AVE::CQueueThread>();
    thread->Start("folder");
    // Files in it are opened behind this.
    const auto turn = std::make_shared<AVE::CPathTurn>(folder);
    // The job shares the promise and the turn, so it can still finish after the caller has given
    // up waiting.
    const bool isPosted = thread->Post([isMade, folder, turn] {
        isMade->set_value(vumofolder_ensure(folder.c_str()));
        return 0;
    });
    if (!isPosted) return vumofolder_ensure(folder.c_str());
    AVE::RetireThread(thread);
    std::future<bool> answer = isMade->get_future();
    // A timeout counts as made; get() runs only when the answer is there, so it doesn't block.
    return answer.wait_for(kDiskTime) == std::future_status::timeout || answer.get();
}

}  // namespace

bool CreateFolderOf(const std::string& path) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::CreateDir] path %s", path.c_str());
    const size_t slash = path.rfind('/');
    // "/a/b/c.mp4" gives "/a/b/", while "c.mp4" gives an empty folder and so false.
    const std::string folder = path.substr(0, slash == std::string::npos ? 0 : slash + 1);
    if (!folder.empty() && Create(folder)) return true;
    TV_LOG(ESYSLOG_ERROR, "KEY_RECORD [VumoTivoraImpl::CreateDir] fail to create dir:%s of path %s",
           folder.c_str(), path.c_str());
    return false;
}

}  // namespace VUMO::TIVORA
