#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "engine/modules/vmix/drawing.h"
#include "engine/modules/vmix/text_label.h"
#include "engine/modules/vmix/timecode.h"

namespace AVE {

// What an input shows once its camera stops.
enum class CameraOff { kLastPicture = 0, kFillColor = 1, kNoPicture = 2 };

struct InputLayout {
    LayoutRect rect;
    FitMode fit = FitMode::kCrop;
    int32_t layer = 0;
    std::shared_ptr<const Overlay> background;  // shown while there is no picture
    std::shared_ptr<const Overlay> label;
    int32_t labelTop = -1;  // in the rectangle; -1 in either: at the bottom left
    int32_t labelLeft = -1;
    CameraOff cameraOff = CameraOff::kLastPicture;
    YuvColor fillColor;
};

// Everything that a composed picture shows beside the inputs' own pictures. Never changed once it
// is published: a composition works on the one it found at its start.
struct MixLayout {
    int32_t width = 360;
    int32_t height = 640;
    YuvColor color;
    std::shared_ptr<const Overlay> background;  // of the canvas' size
    std::shared_ptr<const Overlay> waterMark;
    int32_t waterMarkLeft = 0;
    int32_t waterMarkTop = 0;
    std::shared_ptr<CTimecode> timecode;  // used by the composition alone
    std::vector<InputLayout> inputs;
    std::vector<int> order;                            // of drawing: later ones cover earlier ones
    std::shared_ptr<const std::vector<uint8_t>> info;  // a flag, then the application's bytes
};

// Edits the layout of the mixed picture.
//
// Changes come in batches: LockMix, any number of setters, UnlockMix, on one thread. They show
// together from the next composition on, which never waits for a batch. Only the setters that say
// so work without one. Another thread's batch is waited for.
//
// The setters answer 0, or -1: no such channel, no batch, or something that they have logged.
class CLayout {
public:
    explicit CLayout(int inputs);

    int LockMix();
    // -1 without a batch.
    int UnlockMix();

    // Down to even, at least 2. Every input must be placed anew afterwards.
    int SetCanvasSize(int width, int height);
    int SetCanvasColor(uint8_t red, uint8_t green, uint8_t blue);
    // Stretched to the canvas. Null removes it, and so does a file that can't be read; this holds
    // for all three pictures.
    int SetCanvasBackgroundPicture(const char* path);
    // Mode 0 keeps the picture's proportions, any other stretches it to the rectangle.
    int SetCanvasWaterMark(const char* path, int left, int top, int right, int bottom, int mode);

    // Coordinates go down to even. An input with an empty rectangle is hidden, and so is one whose
    // rectangle is refused because it leaves the canvas. Of two inputs in one layer, the one that
    // came from above stays below. Mode 1 is FitMode::kWhole, any other kCrop.
    int SetLayout(int channel, int layer, const LayoutRect& rect, int mode);
    int SetLayoutBackgroundPicture(int channel, const char* path);
    // Top and left may be -1, see InputLayout. Null removes the label.
    int SetLayoutLabel(int channel, const char* text, const LayoutRect& rect,
                       const LabelColors& colors);

    // These also without a batch.
    // For labels and timecode. The first of them loads it; a later path changes nothing.
    void SetFontFile(const char* path);
    // Shows date and time at the top right, from now on. The height is that of its characters.
    int SetLayoutTimecode(int width, int height, int alignment);
    // 1 to 1000 bytes without a start code in them; null removes them.
    int SetLayoutInfo(const uint8_t* data, int length, uint8_t sendInSei);
    // Mode is a CameraOff; the colour is for kFillColor.
    int SetChannelFillMode(int channel, int mode, uint8_t red, uint8_t green, uint8_t blue);

    // Any thread, never null, never waits for a batch.
    std::shared_ptr<const MixLayout> Current() const;

private:
    class Batch;

    // The input to change; null when there is none, or no batch.
    InputLayout* Edit(int channel);
    void MoveToLayer(int channel, int layer);
    bool LoadFont();

    std::recursive_mutex m_batchMutex;  // held by a batch
    int m_depth = 0;                    // LockMix calls without their UnlockMix
    MixLayout m_edited;
    std::shared_ptr<const Overlay> m_background;  // as it was loaded
    std::string m_fontFile;
    std::unique_ptr<CFontLibrary> m_font;

    mutable std::mutex m_currentMutex;
    std::shared_ptr<const MixLayout> m_current;
};

}  // namespace AVE
