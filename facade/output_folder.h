#pragma once

#include <string>

namespace VUMO::TIVORA {

// Makes the folder that the file is to lie in. False, after logging: the path names none, or it
// can't be made. A disk that doesn't answer within a second is left to whoever writes the file, on
// a thread that may wait for it.
bool CreateFolderOf(const std::string& path);

}  // namespace VUMO::TIVORA
