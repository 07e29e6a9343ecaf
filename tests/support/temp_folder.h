#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

namespace test {

// A new folder below the system's temporary one, removed at the end.
class TempFolder {
public:
    TempFolder() {
        std::string path = std::filesystem::temp_directory_path() / "tivoraXXXXXX";
        m_path = mkdtemp(path.data());
    }
    ~TempFolder() { std::filesystem::remove_all(m_path); }
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    const std::string& Path() const { return m_path; }

private:
    std::string m_path;
};

}  // namespace test
