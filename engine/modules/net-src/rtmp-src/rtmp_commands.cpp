// What CRtmpClient says to the server.
#include "engine/framework/log.h"
#include "engine/modules/net-src/rtmp-src/rtmp_client.h"

namespace AVE {
namespace {

constexpr uint32_t kChunkSize = 4096;
constexpr uint32_t kCommandStream = 3;
// The publish command, metadata and video share this chunk stream, while audio uses kPlayStream.
// Each medium's headers are thus shortened against messages of its own kind, even when the two
// alternate.
constexpr uint32_t kPublishStream = 4;
constexpr uint32_t kPlayStream = 8;
constexpr size_t kMaxStreamName = 1023;

}  // namespace

// Stream part and query: signed addresses carry their token there.
std::string CRtmpClient::StreamName() const {
    std::string name = m_url.GetStream();
    if (!m_url.GetQuery().empty()) name += "?" + m_url.GetQuery();
    // Stream abc with query k=1 gives abc?k=1. A longer name is cut at its end, so the query loses
    // characters first.
    return name.substr(0, kMaxStreamName);
}

void CRtmpClient::SendConnect() {
    // Goes ahead of the connect command, so that the server knows the chunk size before the first
    // command arrives.
    m_channel.SendSetChunkSize(kChunkSize);

    // Built from the URL even if the connection goes to another address, so the server sees the
    // name that was asked for. The port appears only if the URL has one; 1935 is not filled in.
    std::string tcUrl = m_url.GetScheme() + "://" + m_url.GetHost();
    if (!m_url.GetPortText().empty()) tcUrl += ":" + m_url.GetPortText();
    tcUrl += "/" + m_url.GetApp();

    CRtmpMessage m{.chunkStream = kCommandStream};
    CAmf0Writer out(m.payload);
    out.String("connect").Number(1).BeginObject().Name("app").String(m_url.GetApp());
    if (m_publish) out.Name("type").String("nonprivate");
    out.Name("flashVer").String("MAC 10,0,32,18").Name("tcUrl").String(tcUrl);
    if (!m_publish) {
        out.Name("fpad").Boolean(false);
        out.Name("capabilities").Number(15);
        out.Name("audioCodecs").Number(1024);
        out.Name("videoCodecs").Number(128);
        out.Name("videoFunction").Number(1);
    }
    out.End();
    m_channel.SendMessage(m);
}

// The arguments have a fixed order: method, transaction id, a null in place of the command object,
// then the stream name if there is one. Without a name nothing is written for it, not even a null.
void CRtmpClient::SendCommand(std::string_view method, double transactionId,
                              RtmpHeaderPolicy policy, const std::string* streamName) {
    CRtmpMessage m{.chunkStream = kCommandStream, .policy = policy};
    CAmf0Writer out(m.payload);
    out.String(method).Number(transactionId).Null();
    if (streamName) out.String(*streamName);
    m_channel.SendMessage(m);
}

void CRtmpClient::SendPlay() {
    const auto streamId = static_cast<uint32_t>(m_streamId.load());
    // The policy stays Full, which puts the new stream's id into the header.
    CRtmpMessage m{.chunkStream = kPlayStream, .streamId = streamId};
    CAmf0Writer(m.payload).String("play").Number(0).Null().String(StreamName()).Number(-1000);
    m_channel.SendMessage(m);
    // In milliseconds: an hour.
    m_channel.SendSetBufferLength(streamId, 3600000);
}

void CRtmpClient::SendPublish() {
    CRtmpMessage m{.chunkStream = kPublishStream,
                   .streamId = static_cast<uint32_t>(m_streamId.load())};
    CAmf0Writer(m.payload).String("publish").Number(0).Null().String(StreamName()).String("live");
    m_channel.SendMessage(m);
}

// Leaves the connection open. The server's NetStream.Unpublish.Success moves the state to
// Unpublished, after which a disconnect counts as no error. Does nothing unless a publish has
// started.
void CRtmpClient::Unpublish() {
    if (!m_publish || !m_streaming || m_streamId < 0) return;
    const std::string stream = StreamName();
    SendCommand("FCUnpublish", 0, RtmpHeaderPolicy::SameStream, &stream);
    SendCommand("closeStream", 0, RtmpHeaderPolicy::Full);
}

int CRtmpClient::SendMetaData(const RtmpMetaData& info, uint32_t timeMs) {
    if (!m_publish || !m_streaming) return -1;
    Log("[DEBUG] rtmp[%s]: channel -- SendMetaData(%d,%d,%d)\n", m_name.c_str(), info.width,
        info.height, m_streamId.load());
    CRtmpMessage m{.type = RtmpType::Data,
                   .chunkStream = kPublishStream,
                   .timeMs = timeMs,
                   .streamId = static_cast<uint32_t>(m_streamId.load())};
    CAmf0Writer out(m.payload);
    // 14 is the count of entries that follow: the twelve numbers, stereo and encoder. It must
    // change along with them.
    out.String("@setDataFrame").String("onMetaData").BeginEcmaArray(14);
    // The data rate is given in thousands of bits: 1500000 becomes 1500, and a remainder is
    // dropped.
    const struct {
        const char* name;
        int value;
    } numbers[] = {
        {"duration", 0},
        {"fileSize", 0},
        {"width", info.width},
        {"height", info.height},
        {"videocodecid", info.videoCodec},
        {"videodatarate", info.videoBitrate / 1000},
        {"framerate", info.frameRate},
        {"audiocodecid", 10},
        {"audiodatarate", 48},
        {"audiosamplerate", 44100},
        {"audiosamplesize", 16},
        {"audiochannels", 1},
    };
    for (const auto& n : numbers) out.Name(n.name).Number(n.value);
    out.Name("stereo").Boolean(false).Name("encoder").String("Vumo RTMP 1.0.0").End();
    return m_channel.SendMessage(m);
}

// SameStream leaves out the message stream id. That works because the publish command has already
// sent it on this chunk stream with a full header.
int CRtmpClient::SendVideo(std::span<const uint8_t> tag, uint32_t timeMs) {
    if (!m_publish || !m_streaming) return -1;
    return m_channel.SendMessage({.type = RtmpType::Video,
                                  .chunkStream = kPublishStream,
                                  .timeMs = timeMs,
                                  .streamId = static_cast<uint32_t>(m_streamId.load()),
                                  .policy = RtmpHeaderPolicy::SameStream,
                                  .payload = {tag.begin(), tag.end()}});
}

int CRtmpClient::SendAudio(std::span<const uint8_t> tag, uint32_t timeMs) {
    if (!m_publish || !m_streaming) return -1;
    // Publishing sends its command on another chunk stream, so the first audio message has to
    // bring the stream id itself. The exchange gives the full header to one caller, even if
    // several threads send audio.
    const auto policy =
        m_firstAudio.exchange(false) ? RtmpHeaderPolicy::Full : RtmpHeaderPolicy::SameStream;
    return m_channel.SendMessage({.type = RtmpType::Audio,
                                  .chunkStream = kPlayStream,
                                  .timeMs = timeMs,
                                  .streamId = static_cast<uint32_t>(m_streamId.load()),
                                  .policy = policy,
                                  .payload = {tag.begin(), tag.end()}});
}

}  // namespace AVE
