/*
 * Lays out a line of text with FreeType and draws it into RGBA pixels. Init opens the font,
 * SetHeight picks the size, LayOut turns characters into positioned outlines and measures their
 * ink, and Draw renders these outlines. Init and SetHeight must have succeeded before LayOut. A
 * Line holds glyphs that belong to the FreeType library, so it must be gone before its
 * CFontLibrary is.
 */
#include "engine/modules/vmix/font.h"

#include <algorithm>
#include <filesystem>
#include <limits>

#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr size_t kMaxGlyphs = 100;

// Clips at every side of the target. Pixels without coverage are left alone, so the background
// shows between the strokes; where glyphs overlap, the later one replaces colour and alpha.
void DrawBitmap(const FT_Bitmap& bitmap, int left, int top, const TextColor& color, bool opaque,
                RgbaPixels* pixels) {
    for (int row = 0; row < static_cast<int>(bitmap.rows); ++row) {
        const int y = top + row;
        if (y < 0 || y >= pixels->height) continue;
        // Rows are `pitch` bytes apart, which can be more than the width.
        const uint8_t* coverage = bitmap.buffer + row * bitmap.pitch;
        for (int column = 0; column < static_cast<int>(bitmap.width); ++column) {
            const int x = left + column;
            if (x < 0 || x >= pixels->width || coverage[column] == 0) continue;
            uint8_t* pixel = &pixels->data[(size_t(y) * size_t(pixels->width) + size_t(x)) * 4];
            pixel[0] = color.red;
            pixel[1] = color.green;
            pixel[2] = color.blue;
            pixel[3] = opaque ? 255 : coverage[column];
        }
    }
}

}  // namespace

bool CFontLibrary::Init(const char* path) {
    FT_Library library;
    if (FT_Init_FreeType(&library) != 0) {
        Log("[Error] FreeType -- init freetype failed.\n");
        return false;
    }
    // Owned from here on, so that the returns below release it.
    m_library.reset(library);
    FT_Face face;
    std::error_code ignored;
    // The library would wait for the other end of a pipe.
    if (!std::filesystem::is_regular_file(path, ignored) ||
        FT_New_Face(library, path, 0, &face) != 0) {
        Log("[Error] FreeType -- load font file [%s] failed.\n", path);
        return false;
    }
    m_face.reset(face);
    // With this map chosen, LayOut can look up glyphs by Unicode code point.
    if (FT_Select_Charmap(face, FT_ENCODING_UNICODE) == 0) return true;
    Log("[Error] FreeType -- font file [%s] has no Unicode characters.\n", path);
    return false;
}

// A width of 0 tells FreeType to use the height for both. The test comes before the cast, which
// would turn a negative height into a huge one.
bool CFontLibrary::SetHeight(int height) {
    return height > 0 && FT_Set_Pixel_Sizes(m_face.get(), 0, static_cast<FT_UInt>(height)) == 0;
}

CFontLibrary::Line CFontLibrary::LayOut(std::u32string_view text) const {
    Line line;
    // Starts inside out, so the first glyph sets all four sides.
    FT_BBox ink{std::numeric_limits<FT_Pos>::max(), std::numeric_limits<FT_Pos>::max(),
                std::numeric_limits<FT_Pos>::min(), std::numeric_limits<FT_Pos>::min()};
    FT_Pos x = 0;
    FT_UInt previous = 0;
    for (const char32_t character : text) {
        if (line.glyphs.size() == kMaxGlyphs) break;
        const FT_UInt index = FT_Get_Char_Index(m_face.get(), character);
        // Glyph 0 is the font's sign for a missing character and takes no part in kerning.
        if (FT_HAS_KERNING(m_face.get()) && previous != 0 && index != 0) {
            FT_Vector kerning{};
            FT_Get_Kerning(m_face.get(), previous, index, FT_KERNING_DEFAULT, &kerning);
            // FreeType counts in 1/64 pixel here: 640 is 10 pixels.
            x += kerning.x >> 6;
        }
        FT_Glyph glyph;
        if (FT_Load_Glyph(m_face.get(), index, FT_LOAD_DEFAULT) != 0 ||
            FT_Get_Glyph(m_face->glyph, &glyph) != 0)
            continue;
        // The line owns the glyph from here on.
        line.glyphs.push_back({{glyph, {}}, static_cast<int>(x)});
        FT_BBox box;
        FT_Glyph_Get_CBox(glyph, FT_GLYPH_BBOX_PIXELS, &box);
        ink.xMin = std::min(ink.xMin, box.xMin + x);
        ink.xMax = std::max(ink.xMax, box.xMax + x);
        ink.yMin = std::min(ink.yMin, box.yMin);
        ink.yMax = std::max(ink.yMax, box.yMax);
        x += m_face->glyph->advance.x >> 6;
        previous = index;
    }
    // The box is still inside out, and subtracting its sides would overflow. The line keeps its
    // default size of 1x1.
    if (line.glyphs.empty()) return line;
    // The added 1 keeps the size above 0 even for a line of blanks. Ink from -5 to 20 gives a
    // height of 26 and a top of 20.
    line.width = static_cast<int>(ink.xMax - ink.xMin + 1);
    line.height = static_cast<int>(ink.yMax - ink.yMin + 1);
    line.top = static_cast<int>(ink.yMax);
    return line;
}

void CFontLibrary::Draw(const Line& line, int left, int top, const TextColor& color, bool opaque,
                        RgbaPixels* pixels) {
    for (const Line::Glyph& glyph : line.glyphs) {
        FT_Glyph image = glyph.outline.get();
        // On success `image` points to a new bitmap glyph, which `owner` frees. The outline stays
        // in the line, so a line can be drawn again.
        if (FT_Glyph_To_Bitmap(&image, FT_RENDER_MODE_NORMAL, nullptr, false) != 0) continue;
        const std::unique_ptr<std::remove_pointer_t<FT_Glyph>, Line::GlyphDeleter> owner(image);
        const auto* bitmap = reinterpret_cast<FT_BitmapGlyph>(image);
        const int x = left + glyph.x + bitmap->left;
        if (x + static_cast<int>(bitmap->bitmap.width) > pixels->width) return;
        // The highest glyph has a bitmap top equal to the line's, so its first row lands in row
        // `top`.
        DrawBitmap(bitmap->bitmap, x, top + line.top - bitmap->top, color, opaque, pixels);
    }
}

}  // namespace AVE
