#pragma once

#include <string>

namespace VUMO::TIVORA {

// Makes the folder that the file is to lie in. False, after logging: the path names none, or it
// can't be made.
bool CreateFolderOf(const std::string& path);

}  // namespace VUMO::TIVORA
