/*
 * Gives decoded media the stream ID that belongs to its channel and hands it to the application's
 * callback of the matching kind. Pictures get the ID from PictureSource(), which also knows the
 * two publishing channels; sound and side info look it up among the plays directly. What comes
 * from a channel without a stream is dropped silently. The bytes of a record come with their
 * stream ID and pass straight through.
 */
#include "facade/media_relay.h"

#include "av/settings/task_runner.h"
#include "tivora/tivora.h"

namespace VUMO::TIVORA {
namespace {

// Both are negative, so the sign alone tells OnPicture() that a picture comes from publishing and
// not from a play.
constexpr int kMainPublishing = -1;
constexpr int kAuxPublishing = -2;

}  // namespace

void MediaRelay::OnRecordData(const char* streamID, const void* data, unsigned length) {
    m_callbacks.Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnRecordData(streamID, data, length); });
}

void MediaRelay::OnRecordSeek(const char* streamID, long long offset, int whence) {
    m_callbacks.Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnRecordSeek(streamID, offset, whence); });
}

// Publishing channels are answered first and never looked up among the plays. For all others an
// empty ID becomes nullopt, so callers have one thing to test.
std::optional<std::string> MediaRelay::PictureSource(int channel) const {
    if (channel == kMainPublishing) return kVumoVideoDataMainPublishingStream;
    if (channel == kAuxPublishing) return kVumoVideoDataAuxPublishingStream;
    std::string streamID = m_plays.StreamIDOf(channel);
    if (streamID.empty()) return std::nullopt;
    return streamID;
}

void MediaRelay::OnPicture(const uint8_t* data, int length, int channel, int width, int height,
                           int format) {
    const auto streamID = PictureSource(channel);
    if (!streamID) return;
    m_callbacks.Slot<TIVORA::IVumoVideoRenderCallback>().Run([&](auto& callback) {
        callback.OnVideoDataCallback(data, length, streamID->c_str(), width, height, format);
    });
}

void MediaRelay::OnPicture(uint8_t** planes, int* lengths, int channel, int width, int height,
                           int* strides, int format) {
    const auto streamID = PictureSource(channel);
    if (!streamID) return;
    // Only this overload feeds the snapshots, and only for plays: a picture of channel -1 goes to
    // the callback alone. Three planes and three strides are read here, so both arrays need at
    // least three entries.
    if (channel >= 0)
        m_snapshots.OnPicture(channel, {.planes = {planes[0], planes[1], planes[2]},
                                        .strides = {strides[0], strides[1], strides[2]},
                                        .width = width,
                                        .height = height});
    m_callbacks.Slot<ICallback>().Run([&](auto& callback) {
        callback.OnPlayVideoData(planes, lengths, streamID->c_str(), width, height, strides,
                                 format);
    });
}

void MediaRelay::OnSound(int channel, const AVE::ChannelAudioFrame& frame) {
    const std::string streamID = m_plays.StreamIDOf(channel);
    if (streamID.empty()) return;
    m_callbacks.Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnPlayAudioData(streamID.c_str(), frame); });
}

void MediaRelay::OnSideInfo(int channel, const unsigned char* data, int length) {
    const std::string streamID = m_plays.StreamIDOf(channel);
    if (streamID.empty()) return;
    // Lives until the function returns and so spans the whole callback. A channel without a stream
    // returns before it is made.
    const AV::MediaThreadScope onMediaThread;
    m_callbacks.Slot<IMediaSideCallback>().Run(
        [&](auto& callback) { callback.OnRecvMediaSideInfo(streamID.c_str(), data, length); });
}

}  // namespace VUMO::TIVORA
