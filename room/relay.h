// Hands data of the application to the service, which answers each with a result. Relays leave one
// by one, each at some moment of the present time window or the next.
#pragma once

#include <string>

#include "room/room_feature.h"
#include "room/window_queue.h"

namespace VUMO::ROOM {

class Relay final : public RoomFeature {
public:
    explicit Relay(RoomContext& room);

    void Send(VumoRelayType type, const std::string& data, int seq);

    void OnLoginAnswer(const AV::CVumoJson& data) override;
    void OnHeartBeat(const AV::CVumoJson& data) override { OnLoginAnswer(data); }
    void OnReady() override { m_queue.Resume(); }
    void Reset() override { m_queue.Clear(); }

    struct Item {
        int seq = 0;  // the application's
        std::string type;
        std::string data;
    };
    WindowQueue<Item>& GetQueue() { return m_queue; }

private:
    void SendNow(const Item& item);

    WindowQueue<Item> m_queue;
};

}  // namespace VUMO::ROOM
