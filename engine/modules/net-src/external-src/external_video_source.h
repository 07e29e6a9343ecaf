#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "engine/audio/pcm_utils.h"
#include "engine/codec/video/color_space_converter.h"
#include "engine/framework/net_source.h"
#include "engine/framework/tick_ms.h"
#include "engine/modules/net-src/external-src/frame_pacer.h"
#include "engine/modules/net-src/external-src/mem_source_wrapper.h"

namespace AVE {

// One picture as the application pushes it; see CExternalDataSource::PushVideoFrame.
struct ExternalPicture {
    ExternalVideoPlanes planes;
    ExternalVideoStrides strides;
    int width = 0;
    int height = 0;
    int format = 0;
    int64_t referenceTime = 0;
    int32_t referenceTimeScale = 0;
};

// A stream that the application feeds. Output 0 gives I420 pictures, at most 30 a second, output 1
// PCM in the format of the first block. Each frame carries its format, and a time that pictures
// and sound share: 0 is the begin of whichever comes first.
//
// The pushes run on the application's threads, one at a time, and pass everything on before they
// return.
class CExternalVideoSource final : public CNetSource {
public:
    explicit CExternalVideoSource(NetSourceStatus& status, uint32_t (*clockMs)() = GetTickMs);
    ~CExternalVideoSource() override { Stop(); }

    int SetOutputPin(int index, const ModulePin& pin) override;
    int Start(const char* url, const char* address, uint64_t userValue) override;
    int Stop() override;

    // Null while stopped. Stays good after that, and then refuses.
    std::shared_ptr<CExternalDataSource> GetDataSource() const { return m_dataSource; }

private:
    friend MemSourceWrapper;

    // 0, or -1 for what makes no sense and for pictures that come too early.
    int PushVideo(const ExternalPicture& picture);
    int PushAudio(const ExternalAudioFrame& frame);

    // The pushed picture in place; null when something is wrong with it.
    std::optional<MediaFrame> Check(const ExternalPicture& picture);
    int SendSound(const ExternalAudioFrame& frame);
    int Refuse(const char* why);
    template <class... Values>
    int RefuseSound(const char* line, Values... values);
    bool IsNews(const char* refusal);
    // The stream's time, which goes on from the last picture.
    int64_t Now() const { return m_lastTime + int64_t{ElapsedMs(m_lastMs, m_clockMs())} * kMs; }
    void SetNow(int64_t time);

    uint32_t (*const m_clockMs)();
    ModulePin m_video;
    ModulePin m_audio;
    std::shared_ptr<MemSourceWrapper> m_dataSource;

    // Guarded by the data source, as the application reaches it through that only.
    const char* m_refused = nullptr;  // the reason that was logged last
    bool m_hasVideo = false;
    uint32_t m_pictures = 0;  // behind the first one
    bool m_hasAudio = false;
    int64_t m_lastTime = 0;  // the stream's, when the clock showed the following
    uint32_t m_lastMs = 0;
    int64_t m_videoOffset = 0;  // from the application's time to the stream's
    CFramePacer m_pacer;
    MediaFrame m_picture;
    CColorSpaceConverter m_converter;

    MediaFormat m_soundFormat;
    ResamplerPair m_soundConverter;
    std::vector<int16_t> m_sound;
};

}  // namespace AVE
