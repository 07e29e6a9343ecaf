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

// What an input shows once its camera is off.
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

// All that a mixed picture shows beside the inputs' own pictures. Never changed once published: a
// composition works on the one that it found when it began.
struct MixLayout {
    int32_t width = 360;
    int32_t height = 640;
    YuvColor color;
    std::shared_ptr<const Overlay> background;  // of the canvas' size
    std::shared_ptr<const Overlay> waterMark;
    int32_t waterMarkLeft = 0;
    int32_t waterMarkTop = 0;
    std::shared_ptr<CTimecode> timecode;  // only compositions use it
    std::vector<InputLayout> inputs;
    std::vector<int> order;                            // of drawing: later ones cover earlier ones
    std::shared_ptr<const std::vector<uint8_t>> info;  // a flag, then the application's bytes
};

// Edits the layout of the mixed picture.
//
// Changes come in batches: LockMix, any number of setters, UnlockMix, on one thread. They show
// together, from the next composition on, and no composition waits for them. Another thread's
// setters wait for the batch to end. Those that say so work without a batch.
//
// All answer 0, or -1: no such channel, no batch, or something that they have logged.
class CLayout {
public:
    explicit CLayout(int inputs);

    int LockMix();
    int UnlockMix();

    // Whether an H.264 stream can have pictures of this size: its highest level ends at 35
    // megapixels.
    static bool CanBeCanvas(int width, int height);
    // Down to even, at least 2. Every input must be placed anew afterwards.
    int SetCanvasSize(int width, int height);
    int SetCanvasColor(uint8_t red, uint8_t green, uint8_t blue);
    // Stretched to the canvas. Null removes it, and a file that can't be read does so too. That
    // holds for all pictures here.
    int SetCanvasBackgroundPicture(const char* path);
    // Mode 0 keeps the picture's proportions and doesn't enlarge it, any other stretches it.
    int SetCanvasWaterMark(const char* path, int left, int top, int right, int bottom, int mode);

    // Coordinates go down to even. `mode` is a FitMode. An empty rectangle hides the input; one
    // that leaves the canvas is refused and changes nothing. An input that changes its layer comes
    // over those already there when it moves down, and under them when it moves up.
    int SetLayout(int channel, int layer, const LayoutRect& rect, int mode);
    int SetLayoutBackgroundPicture(int channel, const char* path);
    // The rectangle is the label's within the input's, which must be placed; top and left may be
    // -1, see InputLayout. A width below 1 is chosen by the text, a height below 1 by the input's.
    // What is larger than the input is made to fit. Null removes the label.
    int SetLayoutLabel(int channel, const char* text, const LayoutRect& rect,
                       const LabelColors& colors);

    // The following need no batch.

    // For labels and timecode. Holds for the first label and what comes after it; later changes
    // don't reach labels.
    int SetFontFile(const char* path);
    // Shows date and time in characters of this height at the top right, from now on. Alignment is
    // only logged. A width or height below 1 removes it.
    int SetLayoutTimecode(int width, int height, int alignment);
    // 1 to 1000 bytes without a start code in them; null removes them.
    int SetLayoutInfo(const uint8_t* data, int length, uint8_t sendInSei);
    // `mode` is a CameraOff; the colour goes with kFillColor.
    int SetChannelFillMode(int channel, int mode, uint8_t red, uint8_t green, uint8_t blue);

    // Any thread; never null, and never waits for a batch.
    std::shared_ptr<const MixLayout> Current() const;

private:
    class Edit;

    std::recursive_mutex m_batchMutex;  // held by a batch
    int m_depth = 0;                    // LockMix calls that are still open
    MixLayout m_edited;
    std::shared_ptr<const Overlay> m_background;  // as it was loaded
    std::string m_fontFile;
    std::unique_ptr<CFontLibrary> m_font;  // of labels

    mutable std::mutex m_currentMutex;
    std::shared_ptr<const MixLayout> m_current;
};

}  // namespace AVE
