/*
 * Keeps the engine's mixed picture and sound equal to what the application last asked for.
 * SetOutput stops the engine and sets up the canvas, SetInputs then walks over the engine's
 * channels and has each one placed or hidden, and the watermark is drawn on top. The maps of
 * inputs and hidden channels mirror the engine's state: they let unchanged inputs be skipped and
 * keep volume calls away from hidden channels, so they must be emptied whenever the engine stops.
 * Volume, pause, bitrate and font calls come from other threads and are handed to the main task,
 * which is why nothing here takes a lock.
 */
#include "av/live/mix_contents.h"

#include <algorithm>
#include <climits>

#include "av/live/live_log.h"
#include "av/settings/task_runner.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Impl";
constexpr int kFillWithColor = 1;

// Changes between begin and end of its life show together.
class LayoutBatch {
public:
    // Locks the mix for as long as the object lives. In a lambda that returns an engine result,
    // the result is computed first and the mix is unlocked after it.
    explicit LayoutBatch(AVE::CEngine& engine) : m_layout(engine.Layout()) { m_layout.LockMix(); }
    ~LayoutBatch() { m_layout.UnlockMix(); }
    // A copy would unlock the same mix a second time.
    LayoutBatch(const LayoutBatch&) = delete;
    LayoutBatch& operator=(const LayoutBatch&) = delete;
    AVE::CLayout* operator->() const { return &m_layout; }

private:
    AVE::CLayout& m_layout;
};

// Of 0xRRGGBBAA.
struct Color {
    // The casts keep the lowest eight bits of each shift: 0x11223344 gives red 0x11, green 0x22,
    // blue 0x33 and alpha 0x44. A value with the top bit set works too, since the sign bits are
    // cut off.
    explicit Color(int value)
        : red(uint8_t(value >> 24)),
          green(uint8_t(value >> 16)),
          blue(uint8_t(value >> 8)),
          alpha(uint8_t(value)) {}
    uint8_t red, green, blue, alpha;
};

// Where something of that length ends. The application may have meant "as far as it goes".
int EndOf(int begin, int length) {
    // Adds in 64 bits, since 100 + INT_MAX would overflow an int; here it becomes INT_MAX.
    return int(std::min<int64_t>(int64_t{begin} + length, INT_MAX));
}

// The pointer belongs to the string, so it holds only while the string lives unchanged.
const char* PathOrNull(const std::string& path) {
    return path.empty() ? nullptr : path.c_str();
}

// External inputs are numbered behind the engine's own channels: if GetMaxChannels() is 12,
// external channel 2 becomes 14 and can't be confused with the engine's channel 2.
int EngineChannel(const MixInputStreamConfig& input) {
    return input.isExternal ? input.channel + AVE::GetMaxChannels() : input.channel;
}

int ChannelCount() {
    return AVE::GetMaxChannels() + AVE::GetExternalChannelCount();
}

}  // namespace

MixContents::MixContents(EngineOwner& engine, std::function<void()> stopEngine)
    : m_engine(engine), m_stopEngine(std::move(stopEngine)) {}

// Forgets what the former engine was told, so that the next SetOutput isn't taken for a
// repetition. The font is the exception: it is kept and handed to the new engine.
void MixContents::ConfigureNewEngine() {
    m_output = {};
    m_watermark = {};
    HandleEngineStop();
    m_engine.Use("SetFontFile",
                 [&](auto& engine) { return engine.Layout().SetFontFile(PathOrNull(m_fontFile)); });
}

// Its next run begins with every channel at full volume.
void MixContents::HandleEngineStop() {
    // With no former inputs, Place takes each one for new and sets it to full volume; with no
    // hidden channels, SetInputs hides the unlisted ones again.
    m_inputs.clear();
    m_hidden.clear();
}

// --- Picture ---

void MixContents::SetOutput(const MixOutputConfig& output, const ImageWatermarkConfig& watermark) {
    // Nothing is remembered without an engine, so the same output is applied in full when it is
    // asked for again later.
    if (!m_engine.Exists()) return;
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoAVApiImpl::SetMixStreamRecordConfig] %d x %d, fps:%d, video "
           "bitrate:%d, audio bitrate:%d",
           output.width, output.height, output.fps, output.videoBitrate, output.audioBitrate);
    m_inputs.clear();  // each begins anew in the next record
    // The same output leaves the engine running and the canvas as it is; only a changed watermark
    // is drawn.
    if (output == m_output) return SetWatermark(watermark);
    m_output = output;
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::SetMixStreamRecordConfig] mix record out config change");
    m_stopEngine();
    HandleEngineStop();  // also when it stood already: a new canvas knows no places
    m_engine.Use("SetMixStreamRecordConfig", [&](auto& engine) {
        engine.SetVideoBitrate(output.videoBitrate);
        engine.SetVideoFps(output.fps);
        const Color color(output.backgroundColor);
        // Lives to the end of the lambda, so size, colour, background and timecode appear in one
        // step.
        LayoutBatch layout(engine);
        layout->SetCanvasSize(output.width, output.height);
        layout->SetCanvasColor(color.red, color.green, color.blue);
        layout->SetCanvasBackgroundPicture(PathOrNull(output.backgroundPath));
        layout->SetLayoutTimecode(output.timecodeWidth, output.timecodeHeight,
                                  output.timecodeAlignment);
        constexpr int kAac = 1, kMono = 1;
        engine.SetAudioEncoderID(kAac, kMono);
        return engine.SetAudioBitrate(output.audioBitrate);
    });
    // Set directly, because SetWatermark would return early if the watermark were the same as
    // before.
    m_watermark = watermark;
    DrawWatermark();  // in any case: it is scaled to the canvas
}

void MixContents::SetWatermark(const ImageWatermarkConfig& watermark) {
    if (watermark == m_watermark) return;
    m_watermark = watermark;
    DrawWatermark();
}

void MixContents::DrawWatermark() {
    const ImageWatermarkConfig& mark = m_watermark;
    // A mark without a path, or with a width or height of zero or less, counts as none and takes
    // the former one away.
    const bool isShown = !mark.path.empty() && mark.width > 0 && mark.height > 0;
    if (isShown)
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_RECORD [VumoAVApiImpl::UpdateImageWatermarkConfig], apply new image watermark "
               "config");
    else
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_RECORD [VumoAVApiImpl::UpdateImageWatermarkConfig], no image path, reset "
               "previous image watermark config");
    m_engine.Use("UpdateImageWatermarkConfig", [&](auto& engine) {
        LayoutBatch layout(engine);
        if (!isShown) return layout->SetCanvasWaterMark(nullptr, 0, 0, 0, 0, 0);
        // The engine wants edges, not sizes: left 10 with width 100 ends at 110.
        return layout->SetCanvasWaterMark(mark.path.c_str(), mark.left, mark.top,
                                          EndOf(mark.left, mark.width),
                                          EndOf(mark.top, mark.height), mark.mode);
    });
}

// --- Inputs ---

void MixContents::SetInputs(const std::vector<MixInputStreamConfig>& inputs) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoAVApiImpl::SetMixInputStreamRecordConfig] nInputStreamCount:%zu",
           inputs.size());
    // If two inputs name the same engine channel, the later one in the list wins.
    std::map<int, MixInputStreamConfig> wanted;
    for (const MixInputStreamConfig& input : inputs) wanted[EngineChannel(input)] = input;

    m_engine.Use("SetMixInputStreamRecordConfig", [&](auto& engine) {
        // Holds the mix over the whole walk, so that viewers never see some inputs moved and
        // others not yet.
        LayoutBatch together(engine);
        // Visits the unlisted channels too, since those are the ones to hide.
        for (int channel = 0; channel < ChannelCount(); ++channel) {
            const auto input = wanted.find(channel);
            if (input != wanted.end())
                Place(channel, input->second);
            else if (m_hidden.count(channel) == 0)
                Hide(channel);
        }
        // Place and Hide pass their own results to Use.
        return 0;
    });
    // Only after the walk, because Place compares with the former inputs.
    m_inputs = std::move(wanted);
}

// Pictures and labels cost time: what has not changed stays.
void MixContents::Place(int channel, const MixInputStreamConfig& input) {
    const auto former = m_inputs.find(channel);
    // An unchanged input also keeps the volume that was set for it meanwhile.
    if (former != m_inputs.end() && former->second == input) return;
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoAVApiImpl::SetMixInputStreamRecordConfig] chn:%d, layer:%d, position: "
           "[%d, %d]-[%d, %d]",
           channel, input.layer, input.left, input.top, input.right, input.bottom);
    if (!input.label.empty())
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_RECORD [VumoAVApiImpl::SetMixInputStreamRecordConfig] waterMark: %s, position: "
               "[%d, %d]-[%d, %d]",
               input.label.c_str(), input.labelLeft, input.labelTop,
               input.labelLeft + input.labelWidth, input.labelTop + input.labelHeight);
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoAVApiImpl::SetMixInputStreamRecordConfig] chn:%d background image "
           "path:%s",
           channel, input.backgroundPath.c_str());
    // From here on SetPlayVolume reaches the channel again.
    m_hidden.erase(channel);
    // An input that only moves isn't new and keeps its volume. One that was left out of a former
    // call is: Hide silenced it and m_inputs no longer has it, so it gets volume 100 again.
    const bool isNew = former == m_inputs.end() || former->second.streamId != input.streamId;
    m_engine.Use("SetMixInputStreamRecordConfig", [&](auto& engine) {
        if (isNew) engine.SetPlayVolume(100, channel);
        // In the other fill modes the colour is passed as black.
        const Color fill(input.fillMode == kFillWithColor ? input.fillColor : 0);
        const Color text(input.labelColor);
        const Color behind(input.labelBackground);
        AVE::CLayout& layout = engine.Layout();
        layout.SetChannelFillMode(channel, input.fillMode, fill.red, fill.green, fill.blue);
        const AVE::LayoutRect place{input.top, input.left, input.bottom, input.right};
        // One that is refused leaves a new input without a place, not with that of a former one.
        if (layout.SetLayout(channel, input.layer, place, input.layoutMode) != 0 && isNew)
            layout.SetLayout(channel, input.layer, {}, 0);
        // The place of an input comes as four edges, but that of its label as a corner and a size,
        // hence EndOf. The alpha of the label's background becomes the opacity.
        const int labelled = layout.SetLayoutLabel(
            channel, input.label.empty() ? nullptr : input.label.c_str(),
            {input.labelTop, input.labelLeft, EndOf(input.labelTop, input.labelHeight),
             EndOf(input.labelLeft, input.labelWidth)},
            {.text = {text.red, text.green, text.blue},
             .background = {behind.red, behind.green, behind.blue},
             .opacity = behind.alpha});
        // That of a former input would stay.
        if (labelled != 0) layout.SetLayoutLabel(channel, nullptr, {}, {});
        return layout.SetLayoutBackgroundPicture(channel, PathOrNull(input.backgroundPath));
    });
}

void MixContents::Hide(int channel) {
    // Noted so that SetInputs doesn't hide the channel again and SetPlayVolume can't make it
    // heard.
    m_hidden.insert(channel);
    m_engine.Use("SetMixInputStreamRecordConfig", [&](auto& engine) {
        engine.SetPlayVolume(0, channel);
        return engine.Layout().SetLayout(channel, 0, {}, 0);
    });
}

// --- Sound and clock ---

void MixContents::SetPlayVolume(int volume, int channel) {
    RunOnMainTask([this, volume, channel] {
        TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoAVApiImpl::SetPlayVolume] volumne %d, channesl %d",
               volume, channel);
        // A volume set without an engine is dropped, not kept for the next one.
        if (!m_engine.Exists()) {
            TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoAVApiImpl::SetPlayVolume] VE is nullptr");
            return;
        }
        m_engine.Use("VumoAVApiImpl::SetPlayVolume", [&](auto& engine) {
            // A hidden channel stays silent, and the call counts as done.
            if (channel >= 0)
                return m_hidden.count(channel) ? 0 : engine.SetPlayVolume(volume, channel);
            // The results are joined by "or", so the sum is 0 only if no channel failed.
            int result = 0;
            for (int i = 0; i < ChannelCount(); ++i)
                if (m_hidden.count(i) == 0) result |= engine.SetPlayVolume(volume, i);
            return result;
        });
    });
}

bool MixContents::PauseRecord() {
    // Only a 0 from the task turns this into success. The lambda may refer to the local because
    // the call waits for it.
    int result = -1;
    RunOnMainTaskAndWait([&] {
        result = m_engine.Use("VumoAVApiImpl::PauseRecord",
                              [](auto& engine) { return engine.PauseRecord(); });
    });
    return result == 0;
}

bool MixContents::ResumeRecord() {
    int result = -1;
    RunOnMainTaskAndWait([&] {
        result = m_engine.Use("VumoAVApiImpl::ResumeRecord",
                              [](auto& engine) { return engine.ResumeRecord(); });
    });
    return result == 0;
}

bool MixContents::SetAudioBitrate(int bitrate) {
    RunOnMainTask([this, bitrate] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::SetAudioBitrate] %d", bitrate);
        m_engine.Use("VumoAVApiImpl::SetAudioBitrate",
                     [&](auto& engine) { return engine.SetAudioBitrate(bitrate); });
    });
    // Says that the change was handed over, not that the engine accepted it.
    return true;
}

void MixContents::SetFontFile(const std::string& path) {
    RunOnMainTask([this, path] {
        // Kept even without an engine: ConfigureNewEngine passes it on.
        m_fontFile = path;
        if (!m_engine.Exists()) return;
        m_engine.Use("SetFontFile",
                     [&](auto& engine) { return engine.Layout().SetFontFile(PathOrNull(path)); });
    });
}

}  // namespace VUMO::AV
