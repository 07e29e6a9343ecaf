// Commands of a media server, before and after it has given a session.
#include "../engine/modules/net-src/avertp-src/fake_connection.h"
#include "engine/framework/log.h"
#include "engine/modules/net-src/avertp-src/avertp_src.h"
#include "split_input.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace AVE;
    SetLogCallback([](int, const char*) {});
    if (size < 1) return 0;
    NetSourceStatus status;
    auto made = std::make_unique<CFakeConnection>();
    CFakeConnection& connection = *made;
    CFakeServer server(connection);
    CAveRtpSrc source(status, nullptr, std::move(made), true);
    source.Start("avertp://host/app/stream", nullptr, 0);
    if (data[0] & 1) server.Establish();
    ForEachPacket(data + 1, size - 1, [&](std::vector<uint8_t> packet) {
        // Without the session's number a packet would go no further.
        if (connection.open && packet.size() >= kPacketHeaderSize) server.Send(std::move(packet));
        connection.RunTimers();
    });
    return 0;
}
