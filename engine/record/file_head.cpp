/*
 * Keeps a copy of a file's first bytes and corrects the description of its tracks once their real
 * parameters are known. OnWritten fills the copy, SetVideo and SetAacConfig just note what should
 * stand there, and Correct and Finish search the copy for the places to patch and pass them to the
 * overwrite callback.
 */
#include "engine/record/file_head.h"

#include <algorithm>

namespace AVE {
namespace {

constexpr size_t kMaxSize = 16384;  // holds the list of tracks

}  // namespace

void CFileHead::OnWritten(size_t position, std::span<const uint8_t> bytes) {
    // A write across the limit is kept in part: of 1000 bytes at position 16000, the first 384
    // stay here.
    if (position >= kMaxSize) return;
    const size_t end = std::min(position + bytes.size(), kMaxSize);
    if (m_bytes.size() < end) m_bytes.resize(end);
    std::copy_n(bytes.begin(), end - position, m_bytes.begin() + std::ptrdiff_t(position));
}

void CFileHead::SetVideo(std::span<const uint8_t> config, int width, int height) {
    m_video = {{config.begin(), config.end()}, width, height};
}

void CFileHead::SetAacConfig(std::span<const uint8_t> described, std::span<const uint8_t> config,
                             int channels, int sampleRate) {
    m_audio = {
        {described.begin(), described.end()}, {config.begin(), config.end()}, channels, sampleRate};
}

void CFileHead::Correct() {
    CorrectAudio();
    if (!m_isVideoCorrected) CorrectVideo();
}

void CFileHead::Finish(bool isVideoEmpty) {
    CorrectAudio();
    CorrectVideo();  // also again: libavformat writes the description of Matroska anew
    if (isVideoEmpty)
        m_overwrite(m_isMatroska ? HideMatroskaVideo(m_bytes) : HideMp4Video(m_bytes));
}

// The request is dropped after a successful overwrite, so a head that isn't complete yet gets
// another try at the next call.
void CFileHead::CorrectAudio() {
    if (m_audio && m_overwrite(ReplaceMp4AacConfig(m_bytes, m_audio->described, m_audio->config,
                                                   m_audio->channels, m_audio->sampleRate)))
        m_audio.reset();
}

void CFileHead::CorrectVideo() {
    if (!m_video) return;
    const auto& [config, width, height] = *m_video;
    m_isVideoCorrected =
        m_overwrite(m_isMatroska ? DescribeMatroskaVideo(m_bytes, config, width, height)
                                 : DescribeMp4Video(m_bytes, config, width, height));
}

}  // namespace AVE
