#include "facade/output_folder.h"

#include "base/file.h"
#include "facade/log.h"

namespace VUMO::TIVORA {

static constexpr char kTag[] = "TVImpl";

bool CreateFolderOf(const std::string& path) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::CreateDir] path %s", path.c_str());
    const size_t slash = path.rfind('/');
    const std::string folder = path.substr(0, slash == std::string::npos ? 0 : slash + 1);
    if (!folder.empty() && vumofolder_ensure(folder.c_str())) return true;
    TV_LOG(ESYSLOG_ERROR, "KEY_RECORD [VumoTivoraImpl::CreateDir] fail to create dir:%s of path %s",
           folder.c_str(), path.c_str());
    return false;
}

}  // namespace VUMO::TIVORA
