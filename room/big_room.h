// Messages in rooms with very many users. The first message of a time window leaves at once, the
// others together in a later one.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "room/room_feature.h"
#include "room/window_queue.h"

namespace VUMO::ROOM {

class BigRoom final : public RoomFeature {
public:
    explicit BigRoom(RoomContext& room);

    void SendBigRoomMessage(VumoMessageType type, VumoMessageCategory category,
                            const std::string& content, int seq);

    void OnLoginAnswer(const AV::CVumoJson& data) override;
    void OnHeartBeat(const AV::CVumoJson& data) override { OnLoginAnswer(data); }
    void OnReady() override { m_queue.Resume(); }
    bool OnPush(uint32_t command, const AV::CVumoJson& push) override;
    void Reset() override;

    struct Message {
        int seq = 0;  // the application's
        VumoMessageCategory category{};
        VumoMessageType type{};
        std::string content;
        uint64_t sendTimeMs = 0;
    };
    WindowQueue<Message>& GetQueue() { return m_queue; }

private:
    void Send(const std::vector<Message>& messages);
    void OnSendBigRoomMessage(const std::vector<int>& seqs, const RoomAnswer& answer);

    WindowQueue<Message> m_queue;
    uint32_t m_lastIndex = 0;  // of the last window in which something was sent
};

}  // namespace VUMO::ROOM
