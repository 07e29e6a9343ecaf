/*
 * Keeps the description of the mixed picture: canvas, inputs, their order, labels, watermark,
 * timecode and info. Setters change m_edited under m_batchMutex by way of Edit, and the outermost
 * UnlockMix publishes a copy, which Current hands to readers. A batch of changes between LockMix
 * and UnlockMix thus appears as a whole, and a reader's layout doesn't change while it is used.
 * Setters for the canvas and the windows need such a batch; those for font file, timecode, info
 * and fill mode work without one. SetCanvasSize resets the windows, so SetLayout has to follow it,
 * and SetLayoutLabel comes after that, as it takes its size limits from the window.
 */
#include "engine/modules/vmix/layout.h"

#include <algorithm>
#include <numeric>

#include "engine/framework/log.h"
#include "engine/modules/vmix/picture_file.h"
#include "engine/video/h264_parser.h"

namespace AVE {
namespace {

// In bytes, without the flag that SetLayoutInfo puts in front.
constexpr int kMaxInfo = 1000;
constexpr int kReadableLabel = 28;  // with characters of half that height

template <typename Int>
Int Even(Int value) {
    // Rounds down for negative numbers too: 7 becomes 6, and -3 becomes -4. The mask is a negative
    // int, so it keeps the high bits of a 64-bit value.
    return value & ~1;
}
LayoutRect Even(const LayoutRect& rect) {
    return {Even(rect.top), Even(rect.left), Even(rect.bottom), Even(rect.right)};
}

// Null for a null path, or after logging.
std::shared_ptr<const Overlay> Load(const char* path, const char* caller) {
    if (!path) return nullptr;
    PictureError error;
    auto picture = LoadPictureFile(path, &error);
    if (error == PictureError::kNoFile)
        Log("[Error] %s file not exist.\n", caller);
    else if (error != PictureError::kNone)
        Log("[Error] %s load file failed.\n", caller);
    return picture;
}

// Where a watermark goes within its box.
LayoutRect FitWaterMark(int width, int height, const LayoutRect& box) {
    const int boxWidth = box.Width();
    const int boxHeight = box.Height();
    int newWidth = boxWidth;
    int newHeight = boxHeight;
    // A picture smaller than the box both ways isn't enlarged. Any other is scaled until it
    // touches the box: 300x100 in a box of 200x100 becomes 200x66. A side of 1 pixel rounds to 0,
    // and the caller refuses the empty result.
    if (width < boxWidth && height < boxHeight) {
        newWidth = Even(width);
        newHeight = Even(height);
    } else if (int64_t{boxHeight} * width > int64_t{boxWidth} * height) {
        newHeight = Even(static_cast<int>(int64_t{boxWidth} * height / width));
    } else {
        newWidth = Even(static_cast<int>(int64_t{boxHeight} * width / height));
    }
    const int left = Even(box.left + (boxWidth - newWidth) / 2);
    const int top = Even(box.top + (boxHeight - newHeight) / 2);
    return {top, left, top + newHeight, left + newWidth};
}

// Keeps the order sorted by layer.
void MoveToLayer(MixLayout& layout, int channel, int layer) {
    const int former = std::exchange(layout.inputs[channel].layer, layer);
    if (former == layer) return;
    // Taken out before the search, which needs a sorted order: this channel already has its new
    // layer but is still in its old place.
    std::erase(layout.order, channel);
    const auto layerOf = [&](int input) { return layout.inputs[input].layer; };
    // Moves the channel no further than needed, so that channels which come to share a layer keep
    // their order. With layers 0, 1, 2, moving the last channel to layer 1 puts it behind the one
    // there, and moving the first to layer 1 puts it before.
    const auto place = layer < former ? std::ranges::upper_bound(layout.order, layer, {}, layerOf)
                                      : std::ranges::lower_bound(layout.order, layer, {}, layerOf);
    layout.order.insert(place, channel);
}

}  // namespace

// A change to the layout. What was changed without a batch is published at once.
class CLayout::Edit {
public:
    // kBatch refuses the change outside a batch; kNothing allows it at any time.
    enum Needs { kBatch, kNothing };

    Edit(CLayout& owner, Needs needs) : m_owner(owner) {
        m_owner.LockMix();
        // LockMix has just counted this edit itself, so only a depth above 1 means that the caller
        // has a batch open.
        m_allowed = needs == kNothing || m_owner.m_depth > 1;
    }
    // Runs on every return of a setter. Without a batch this publishes, even when the setter has
    // failed; what it changed before failing stays.
    ~Edit() { m_owner.UnlockMix(); }
    Edit(const Edit&) = delete;
    Edit& operator=(const Edit&) = delete;

    explicit operator bool() const { return m_allowed; }
    MixLayout* operator->() const { return &m_owner.m_edited; }
    MixLayout& operator*() const { return m_owner.m_edited; }
    // Null when the change is not allowed, or there is no such channel.
    InputLayout* Input(int channel) const {
        auto& inputs = m_owner.m_edited.inputs;
        const bool exists = channel >= 0 && channel < static_cast<int>(inputs.size());
        return m_allowed && exists ? &inputs[channel] : nullptr;
    }

private:
    CLayout& m_owner;
    bool m_allowed;
};

// Channel i starts on layer i, so the order is sorted from the beginning, as MoveToLayer requires.
// Publishing here gives Current a layout before the first edit. On a canvas of 1280x720, the later
// inputs get top 355, left 635, bottom 715, right 1275.
CLayout::CLayout(int inputs) {
    const int width = m_edited.width;
    const int height = m_edited.height;
    m_edited.inputs.resize(static_cast<size_t>(inputs));
    m_edited.order.resize(static_cast<size_t>(inputs));
    std::iota(m_edited.order.begin(), m_edited.order.end(), 0);
    for (int i = 0; i < inputs; ++i) {
        // The first input fills the canvas, the others lie at its bottom right.
        m_edited.inputs[i].rect =
            i == 0 ? LayoutRect{0, 0, height, width}
                   : LayoutRect{height / 2 - 5, width / 2 - 5, height - 5, width - 5};
        m_edited.inputs[i].layer = i;
    }
    m_current = std::make_shared<MixLayout>(m_edited);
}

// Keeps the mutex until UnlockMix, so other threads' changes wait for the whole batch. The mutex
// has to be recursive, because setters within the batch lock it again on the same thread.
int CLayout::LockMix() {
    m_batchMutex.lock();
    ++m_depth;
    return 0;
}

// The guard makes reading m_depth safe for a caller without a batch, who gets -1. From another
// thread, the call first waits until the open batch ends.
int CLayout::UnlockMix() {
    std::lock_guard lock(m_batchMutex);
    if (m_depth == 0) return -1;
    if (--m_depth == 0) {
        // Copied before m_currentMutex is taken, so readers wait only for the swap. After it,
        // `published` holds the former layout; declared before the lock, it is released after it,
        // and freeing a layout doesn't hold up readers either.
        auto published = std::make_shared<const MixLayout>(m_edited);
        std::lock_guard currentLock(m_currentMutex);
        m_current.swap(published);
    }
    // Undoes the lock of LockMix; the guard undoes its own.
    m_batchMutex.unlock();
    return 0;
}

std::shared_ptr<const MixLayout> CLayout::Current() const {
    std::lock_guard lock(m_currentMutex);
    return m_current;
}

bool CLayout::CanBeCanvas(int width, int height) {
    constexpr int64_t kMaxMacroblocks = 139264;  // of 16x16 pixels
    // Rounds up to whole blocks, in 64 bits so that adding 15 can't overflow: 1920x1080 is 120 *
    // 68 = 8160 blocks. Sides below 2 count as 2, as SetCanvasSize raises them to that.
    const auto macroblocks = [](int side) { return (int64_t{std::max(side, 2)} + 15) / 16; };
    return width <= kMaxPictureSide && height <= kMaxPictureSide &&
           macroblocks(width) * macroblocks(height) <= kMaxMacroblocks;
}

int CLayout::SetCanvasSize(int width, int height) {
    const Edit edit(*this, Edit::kBatch);
    if (!edit) return -1;
    // Even, as chroma has half the resolution, and never below one chroma sample.
    width = std::max(Even(width), 2);
    height = std::max(Even(height), 2);
    Log("[Info] engine -- canvas size: width: %d, height: %d\n", width, height);
    Log("[Info] video blending -- SetCanvasSize, width:%d heigth:%d.\n", width, height);
    if (!CanBeCanvas(width, height)) {
        Log("[Error] vmix -- canvas of %dx%d refused, no encoder takes it\n", width, height);
        return -1;
    }
    edit->width = width;
    edit->height = height;
    // The old windows might leave the new canvas. Each becomes 2x2 pixels at the top left until
    // SetLayout places it again.
    for (InputLayout& input : edit->inputs) input.rect = {0, 0, 2, 2};
    // Scaled from the picture as loaded, not from the last scaled one, so repeated changes of size
    // don't add up their losses.
    if (m_background) edit->background = ScaleOverlay(*m_background, width, height);
    return 0;
}

int CLayout::SetCanvasColor(uint8_t red, uint8_t green, uint8_t blue) {
    const Edit edit(*this, Edit::kBatch);
    if (!edit) return -1;
    Log("[Info] engine -- canvas color: R: %d, G: %d B:%d\n", red, green, blue);
    Log("[Info] video blending -- SetCanvasBackgroundColor, r:%d g:%d. b:%d\n", red, green, blue);
    edit->color = LimitedRangeYuv(red, green, blue);
    return 0;
}

int CLayout::SetCanvasBackgroundPicture(const char* path) {
    const Edit edit(*this, Edit::kBatch);
    if (!edit) return -1;
    // The original is kept for later canvas sizes. A null path removes the background and is a
    // success; a file that can't be loaded removes it too, but returns -1.
    m_background = Load(path, "SetCanvasBackgroundPicture --");
    edit->background =
        m_background ? ScaleOverlay(*m_background, edit->width, edit->height) : nullptr;
    return path && !edit->background ? -1 : 0;
}

int CLayout::SetCanvasWaterMark(const char* path, int left, int top, int right, int bottom,
                                int mode) {
    const Edit edit(*this, Edit::kBatch);
    if (!edit) return -1;
    Log("[Info] engine -- canvas watermark: path: %s, left: %d top:%d right %d bottom %d, mode "
        "%d\n",
        path ? path : "", left, top, right, bottom, mode);
    // Removed first, so any failure below leaves the canvas without a watermark.
    edit->waterMark = nullptr;
    const auto picture = Load(path, "SetCanvasWaterMark --");
    if (!picture) return path ? -1 : 0;
    // Cut to the canvas: on one 1280 wide, a box from 1000 to 1400 ends at 1280. One that lies
    // wholly outside becomes empty and is refused below.
    const LayoutRect box =
        Even(LayoutRect{std::max(top, 0), std::max(left, 0), std::min(bottom, edit->height),
                        std::min(right, edit->width)});
    // Mode 0 keeps the proportions; any other mode stretches the picture to the box.
    const LayoutRect place =
        box.IsEmpty() || mode != 0 ? box : FitWaterMark(picture->Width(), picture->Height(), box);
    if (place.IsEmpty()) {
        Log("[Error] SetCanvasWaterMark -- param set error(left:%d,right:%d,top:%d,bottom:%d.\n",
            left, right, top, bottom);
        return -1;
    }
    edit->waterMark = ScaleOverlay(*picture, place.Width(), place.Height());
    edit->waterMarkLeft = place.left;
    edit->waterMarkTop = place.top;
    return edit->waterMark ? 0 : -1;
}

int CLayout::SetLayout(int channel, int layer, const LayoutRect& wanted, int mode) {
    const Edit edit(*this, Edit::kBatch);
    InputLayout* input = edit.Input(channel);
    if (!input) return -1;
    const LayoutRect rect = Even(wanted);
    Log("[Info] engine -- set layout: channel: %d, layer: %d, position: %d %d %d %d, mode: %d\n",
        channel, layer, rect.top, rect.left, rect.bottom, rect.right, mode);
    // Checked after rounding, so a right side of 1281 still fits a canvas of 1280, while a left
    // side of -1 has become -2 and is refused. Right and bottom may equal the canvas size, being
    // the first outside. An empty rectangle passes.
    const bool fits = rect.left >= 0 && rect.left < edit->width && rect.top >= 0 &&
                      rect.top < edit->height && rect.right >= rect.left &&
                      rect.right <= edit->width && rect.bottom >= rect.top &&
                      rect.bottom <= edit->height;
    if (!fits) {
        Log("[Error] vmix -- position of channel %d refused, it leaves the canvas of %dx%d\n",
            channel, edit->width, edit->height);
        return -1;
    }
    // Only now is anything changed, so a refused position leaves layer and order as they were. A
    // negative layer means 1.
    MoveToLayer(*edit, channel, layer < 0 ? 1 : layer);
    input->rect = rect;
    input->fit = mode == 1 ? FitMode::kWhole : FitMode::kCrop;
    return 0;
}

int CLayout::SetLayoutBackgroundPicture(int channel, const char* path) {
    const Edit edit(*this, Edit::kBatch);
    Log("[Info] engine -- SetLayoutBackgroundPicture: ch %d, path:%s\n", channel, path ? path : "");
    InputLayout* input = edit.Input(channel);
    if (!input) return -1;
    input->background = Load(path, "CVmix -- CStream SetBackgroundPicture");
    return path && !input->background ? -1 : 0;
}

int CLayout::SetLayoutLabel(int channel, const char* text, const LayoutRect& rect,
                            const LabelColors& colors) {
    const Edit edit(*this, Edit::kBatch);
    InputLayout* input = edit.Input(channel);
    if (!input) return -1;
    // -1 is a value of its own for top and left and is passed on as it is; rounding would make it
    // -2, which is refused below.
    const int top = rect.top == -1 ? -1 : Even(rect.top);
    const int left = rect.left == -1 ? -1 : Even(rect.left);
    const int bottom = Even(rect.bottom);
    const int right = Even(rect.right);
    Log("[Info] engine -- set layout lable, channel: %d, position: %d %d %d %d, info:%s.\n",
        channel, top, left, bottom, right, text ? text : "");
    if (top < -1 || left < -1) return -1;
    if (!text) {
        input->label = nullptr;
        return 0;
    }
    // Loaded for the first label and kept for the later ones. m_font is set only after Init
    // succeeds, so a failed load is tried again next time.
    if (!m_font) {
        auto font = std::make_unique<CFontLibrary>();
        if (!font->Init(m_fontFile.c_str())) return -1;
        m_font = std::move(font);
    }
    const LayoutRect& window = input->rect;
    // Without a usable height, a tenth of the window is taken, but at least 28: 72 in a window 720
    // high, 28 in one of 200. The window's height is the limit in any case. The subtraction is
    // done in 64 bits, as the caller's numbers are unchecked.
    int64_t height = Even(int64_t{bottom} - top);
    if (height < 1) height = std::max(window.Height() / 10, kReadableLabel);
    height = Even(std::min<int64_t>(height, window.Height()));
    int64_t width = Even(int64_t{right} - left);
    // The height has to be settled first, because the text's width depends on it.
    if (width < 1) width = LabelWidth(*m_font, text, int(height));
    width = std::min<int64_t>(width, window.Width());
    auto label = RenderLabel(*m_font, text, int(width), int(height), colors);
    if (!label) return -1;
    // Replaced only when the new label is complete; until then the former one stays.
    input->label = std::move(label);
    input->labelTop = top;
    input->labelLeft = left;
    return 0;
}

int CLayout::SetFontFile(const char* path) {
    const Edit edit(*this, Edit::kNothing);
    // Only stored here. The file is opened when a label first needs the font, and for each new
    // timecode.
    m_fontFile = path ? path : "";
    return 0;
}

int CLayout::SetLayoutTimecode(int width, int height, int alignment) {
    const Edit edit(*this, Edit::kNothing);
    Log("[Info] engine -- set layout timecode, layout info size: %d*%d, align %d.\n", Even(width),
        Even(height), alignment);
    // The width only switches the timecode off when below 1; the size comes from the height, which
    // is limited to the canvas.
    if (width < 1 || height < 1) {
        edit->timecode = nullptr;
        return 0;
    }
    // A new object each time, because published layouts may still hold the former one.
    auto timecode = std::make_shared<CTimecode>();
    if (!timecode->Init(m_fontFile.c_str(), std::min(height, edit->height))) return -1;
    edit->timecode = std::move(timecode);
    return 0;
}

int CLayout::SetLayoutInfo(const uint8_t* data, int length, uint8_t sendInSei) {
    const Edit edit(*this, Edit::kNothing);
    Log("[Info] engine -- set layout info, buf point:%d, layout info size: %d, send in SEI:%d.\n",
        data != nullptr, length, sendInSei);
    if (!data) {
        edit->info = nullptr;
        return 0;
    }
    if (length < 1 || length > kMaxInfo) {
        Log("[Error] vmix -- layout info, error len:%d [1, 1000].\n", length);
        return -1;
    }
    int64_t position;
    int codeSize;
    // In an H.264 byte stream a start code marks the beginning of the next unit, so info that
    // contains one could be cut apart there.
    if (FindStartCode(data, length, &position, &codeSize)) {
        Log("[Error] vmix -- found start code in layout info at position:%d.\n",
            static_cast<int>(position));
        return -1;
    }
    // One byte longer than the data: the flag comes first, so 10 bytes of info are stored as 11.
    // Readers of the vector have to skip it.
    auto info = std::make_shared<std::vector<uint8_t>>(static_cast<size_t>(length) + 1);
    info->front() = sendInSei;
    std::copy_n(data, length, info->begin() + 1);
    edit->info = std::move(info);
    return 0;
}

int CLayout::SetChannelFillMode(int channel, int mode, uint8_t red, uint8_t green, uint8_t blue) {
    const Edit edit(*this, Edit::kNothing);
    InputLayout* input = edit.Input(channel);
    if (!input) return -1;
    Log("[Info] vmix -- %d channel fill mode %d, r %d, g %d, b %d\n", channel, mode, red, green,
        blue);
    // Modes other than 1 and 2 keep showing the last picture. The colour is stored only with mode
    // 1; otherwise the former one remains.
    input->cameraOff = mode == 1   ? CameraOff::kFillColor
                       : mode == 2 ? CameraOff::kNoPicture
                                   : CameraOff::kLastPicture;
    if (mode == 1) input->fillColor = FullRangeYuv(red, green, blue);
    return 0;
}

}  // namespace AVE
