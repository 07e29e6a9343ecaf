#include "engine/control/engine_receivers.h"

#include <algorithm>

#include "engine/framework/log.h"

namespace AVE {

void CEngineReceivers::SetPlaying(int channel, bool playing) {
    std::lock_guard lock(m_playingMutex);
    const auto known = std::ranges::find(m_playing, channel);
    if (playing && known == m_playing.end()) m_playing.push_back(channel);
    if (!playing && known != m_playing.end()) m_playing.erase(known);
    Log("[Info] engine -- active play channels count: %d\n", int(m_playing.size()));
}

std::vector<int> CEngineReceivers::PlayingChannels() const {
    std::lock_guard lock(m_playingMutex);
    return m_playing;
}

void CEngineReceivers::ForgetPlayingChannels() {
    std::lock_guard lock(m_playingMutex);
    m_playing.clear();
}

void CEngineReceivers::OnPlayBegin(int channel, const char* url, uint64_t userValue) {
    SetPlaying(channel, true);
    if (auto* receiver = notify.load()) receiver->AVE_OnPlayBegin(channel, url, userValue);
}

void CEngineReceivers::OnPlayEnd(int channel, const char* url, int reason, uint64_t userValue,
                                 std::span<const uint8_t> detail) {
    SetPlaying(channel, false);
    if (auto* receiver = notify.load())
        receiver->AVE_OnPlayEnd(channel, url, reason, userValue, detail.data(), int(detail.size()));
}

void CEngineReceivers::OnBreak(int kind, int code, int channel) {
    // Category and event as the receiver numbers them.
    static constexpr struct {
        int kind, code;
        int category, event;
    } kNotices[] = {
        {3, 2, 5, 8}, {3, 4, 5, 9}, {3, 16, 5, 13}, {4, 1, 4, 6}, {4, 2, 4, 7}, {4, 3, 4, 12},
    };
    auto* receiver = notify.load();
    for (const auto& n : kNotices)
        if (receiver && n.kind == kind && n.code == code)
            receiver->AVE_OnPlayTraceEvent(n.category, n.event, channel);
}

void CEngineReceivers::OnRecordBegin(int channel, const RecordSettings& record) {
    if (auto* receiver = notify.load())
        receiver->AVE_OnRecordBegin(channel, record.number, record.path.c_str());
    else
        Log("[INFO] engine -- record begin: %s\n", record.path.c_str());
}

void CEngineReceivers::OnRecordEnd(int channel, const RecordSettings& record, RecordEnd reason) {
    if (auto* receiver = notify.load())
        receiver->AVE_OnRecordEnd(channel, record.number, record.path.c_str(), reason);
    else
        Log("[INFO] engine -- record end[%d]: %s\n", reason, record.path.c_str());
}

int CEngineReceivers::OnRecordData(int channel, const RecordSettings& record, const uint8_t* data,
                                   int size) {
    auto* receiver = recordData.load();
    return receiver ? receiver->OnRecordData(channel, record.number, data, size) : 0;
}

int CEngineReceivers::OnRecordSeek(int channel, const RecordSettings& record, int64_t offset,
                                   int whence) {
    auto* receiver = recordData.load();
    return receiver ? receiver->OnSeek(channel, record.number, offset, whence) : 0;
}

void CEngineReceivers::OnRecordFile(int channel, const RecordSettings& record,
                                    const std::string& path, int kind, uint32_t first,
                                    uint32_t second) {
    if (auto* receiver = recordPath.load())
        receiver->OnRecordFilePath(channel, record.number, path.c_str(), kind, first, second);
}

void CEngineReceivers::OnVideoSize(int channel, int width, int height) {
    if (auto* receiver = notify.load()) receiver->AVE_OnVideoSizeChanged(channel, width, height);
}

void CEngineReceivers::OnMediaSide(int channel, const uint8_t* data, int size) {
    m_mediaSide.Call(channel, data, size);
}

void CEngineReceivers::OnPicture(int channel, const MediaFrame& picture) {
    m_videoFrame.Call(channel, picture);
}

}  // namespace AVE
