/*
 * Passes data of the application to the service and reports each result through OnRelay with the
 * caller's sequence number. Send refuses bad arguments at once, and otherwise either asks the
 * service directly or leaves the item to the window queue, which calls SendNow later. The window's
 * length comes from the login answer and the heartbeats.
 */
#include "room/relay.h"

#include "base/log.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";
constexpr char kDati[] = "dati";

}  // namespace

// The delay is drawn from the rest of the present window plus one full length: with 400 ms left of
// 1000 ms, RandomDelay gets 1400. As a batch holds one item, front() is all of it.
Relay::Relay(RoomContext& room)
    : RoomFeature(room),
      m_queue(room,
              {.timerText = "[OnTimer] relay timer",
               .armedText = "[CreateRelayTimer] tw: %u, interval: %d, residue: %d",
               .batch = 1,
               .delayMs =
                   [](const SendWindow& now) { return RandomDelay(now.RestMs() + now.lengthMs); },
               .send = [this](const std::vector<Item>& items) { SendNow(items.front()); }}) {}

void Relay::OnLoginAnswer(const AV::CVumoJson& data) {
    m_queue.SetWindow(data["dati_time_window"].GetUInt());
}

void Relay::Send(VumoRelayType type, const std::string& data, int seq) {
    TV_LOG(ESYSLOG_NOTICE, "[Relay] reqSeq %d", seq);
    int error = Refuse("Relay", {{data}});
    if (!error && type == kRelayNone) {
        TV_LOG(ESYSLOG_ERROR, "[Relay] type is None");
        error = kRoomBadArgument;
    }
    if (error) return m_room.callbacks.OnRelay(error, nullptr, seq, type, nullptr);
    Item item{.seq = seq, .type = type == kRelayDati ? kDati : "", .data = data};
    // Both conditions count: with items waiting, a direct request would overtake them, and a
    // window with a length asks for a delay.
    if (m_queue.IsEmpty() && m_queue.Now().lengthMs == 0) {
        TV_LOG(ESYSLOG_NOTICE, "[Relay] relay directly");
        SendNow(item);
    } else if (!m_queue.Add(std::move(item))) {
        // An item that the queue doesn't take never reaches SendNow, so its answer has to come
        // from here.
        m_room.callbacks.OnRelay(kRoomTooManyRequests, nullptr, seq, type, nullptr);
    }
}

void Relay::SendNow(const Item& item) {
    m_room.Ask({.path = "/tivora/relay",
                .name = "Relay",
                .answerText = "[Relay] error: %u, rsp: %s",
                .members = {{"relay_type", item.type}, {"relay_data", item.data}}},
               [this, seq = item.seq](const RoomAnswer& answer) {
                   // After an error the fields are read from an empty object, so nothing of a
                   // failed answer reaches the application.
                   const AV::CVumoJson data = answer.result == 0 ? answer.data : AV::CVumoJson();
                   const std::string result = data["relay_data"].GetStdString();
                   const bool isDati = data["relay_type"].GetStdString().starts_with(kDati);
                   TV_LOG(ESYSLOG_NOTICE, "[OnRelay] %d", answer.result);
                   const std::string roomID = m_room.info.session.roomID;
                   m_room.callbacks.OnRelay(answer.result, roomID.c_str(), seq,
                                            isDati ? kRelayDati : kRelayNone, result.c_str());
               });
}

}  // namespace VUMO::ROOM
