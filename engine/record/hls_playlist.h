#pragma once

#include <cstdio>
#include <memory>
#include <string>

namespace AVE {

// An M3U8 playlist that grows with the record and can be read meanwhile: a segment stands in it
// once its file is complete.
class CHlsPlaylist {
public:
    ~CHlsPlaylist() { Close(); }

    // All three: false with errno set when the disk refuses.
    bool Open(const std::string& path, int targetSeconds);
    bool AddSegment(const std::string& segmentPath, double seconds);
    // Ends the list and corrects the announced longest duration.
    bool Close();

    bool IsOpen() const { return m_file != nullptr; }
    const std::string& Path() const { return m_path; }

private:
    struct Closer {
        void operator()(FILE* file) const { fclose(file); }
    };
    bool Write(const std::string& text);
    bool RewriteTarget(int seconds);

    std::unique_ptr<FILE, Closer> m_file;
    std::string m_path;
    int m_targetSeconds = 0;
    double m_longest = 0;
};

}  // namespace AVE
