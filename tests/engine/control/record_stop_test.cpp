// What has arrived when a record is stopped.
#include <gtest/gtest.h>

#include <array>
#include <future>

#include "engine/control/engine_fixture.h"
#include "engine/control/rtmp_peer.h"
#include "engine/modules/net-src/rtmp-src/flv_parser.h"
#include "support/media_content.h"
#include "support/media_server.h"

namespace AVE {
namespace {

// The clip as a server sends it: its first second, and the rest.
std::array<std::vector<uint8_t>, 2> OnTheWire(const std::string& clip, bool isRtmp) {
    std::ifstream file(clip, std::ios::binary);
    std::vector<uint8_t> flv{std::istreambuf_iterator<char>(file), {}};
    std::array<std::vector<uint8_t>, 2> parts;
    // One writer serves both parts, because a chunk's header may build on the chunks before it.
    CRtmpChunkWriter writer;
    // How far the file has been handed out. For HTTP each piece runs from here to the end of the
    // tag's data, which takes the file and tag headers along.
    const uint8_t* sent = flv.data();
    const auto add = [&](RtmpType type) {
        return [&, type](uint8_t* data, int length, uint32_t timeMs) {
            // Tags before 1000 ms go to the first part. The HTTP parts join up to the file's own
            // order as long as the tags come in order of time.
            auto& part = parts[timeMs >= 1000];
            const uint8_t* const end = data + length;
            if (isRtmp)
                writer.Write({.type = type,
                              .chunkStream = 6,
                              .timeMs = timeMs,
                              .streamId = 1,
                              .payload = {data, data + length}},
                             part);
            else
                part.insert(part.end(), std::exchange(sent, end), end);
        };
    };
    CFlvParser(add(RtmpType::Audio), add(RtmpType::Video), [](auto) {
    }).Parse(flv.data(), int(flv.size()));
    return parts;
}

// Sound of 48000 Hz is encoded anew, which takes its time.
TEST_F(EngineTest, SecondsThatArriveJustBeforeTheStopAreRecorded) {
    // This server is never started; it lends its folder and its clip maker.
    const test::MediaServer folder;
    // Small enough to have arrived when it is sent.
    const auto clip = folder.MakeClip(
        "clip.flv",
        {.seconds = 3, .width = 32, .height = 32, .sampleRate = 48000, .extra = {"-b:a", "32k"}});
    const struct {
        const char* name;
        bool isRtmp;
        EngineMode mode = EngineMode::RecordOnly;
    } cases[] = {{"rtmp.flv", true},
                 {"http.mp3", false},
                 {"beside-a-mix.flv", false, EngineMode::MixAndSingle}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto parts = OnTheWire(clip, c.isRtmp);
        // These set the order between the threads: the rest is sent once recording is under way,
        // and the stop comes once the rest is sent.
        std::promise<void> begun, sent;
        test::ScriptedServer server([&](test::Peer& tcp) {
            if (c.isRtmp) {
                RtmpPeer(tcp).Play();
            } else {
                tcp.ReceiveUntil("\r\n\r\n");
                tcp.Send("HTTP/1.1 200 OK\r\n\r\n");
            }
            tcp.Send(parts[0]);
            begun.get_future().wait();
            tcp.Send(parts[1]);
            sent.set_value();
            // The connection stays open, so the record is ended by the stop and not by the end of
            // the stream.
            tcp.WaitForClose();
        });
        const std::string path = folder.Dir().File(c.name);
        const std::string url = std::string(c.isRtmp ? "rtmp" : "http") +
                                "://127.0.0.1:" + std::to_string(server.Port()) + "/live/s";
        ASSERT_EQ(m_engine->Start(c.mode), 0);
        // The record is begun before the play, so that the first sound is already in it.
        m_engine->StartRecord(0, {.path = path});
        m_engine->StartPlay(url.c_str(), 0, nullptr, 0, nullptr);
        // 800 ms can be reached with the first part alone, which holds one second.
        EXPECT_TRUE(WaitForRecordedTime(0, 800));
        begun.set_value();
        sent.get_future().wait();
        m_engine->StopRecord(0);
        StopEngine();
        EXPECT_EQ(m_receiver.records[path].ends, std::vector{0});
        // The two seconds sent just before the stop must be in the file: dropping even 200 ms
        // would leave the tolerance.
        EXPECT_NEAR(double(test::SoundOf(path).size()) / 8000, 3, 0.15);
    }
}

}  // namespace
}  // namespace AVE
