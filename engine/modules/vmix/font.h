#pragma once

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_GLYPH_H

#include <cstdint>
#include <memory>
#include <string_view>
#include <type_traits>
#include <vector>

namespace AVE {

// Pixels as R, G, B, A, rows without gaps.
struct RgbaPixels {
    int width = 0;
    int height = 0;
    std::vector<uint8_t> data;
};

struct TextColor {
    uint8_t red = 0;
    uint8_t green = 0;
    uint8_t blue = 0;
};

// One font file, at one size at a time. Used by one thread at a time.
class CFontLibrary {
public:
    // A line of text, laid out from x = 0 on.
    struct Line {
        struct GlyphDeleter {
            void operator()(FT_Glyph glyph) const { FT_Done_Glyph(glyph); }
        };
        struct Glyph {
            std::unique_ptr<std::remove_pointer_t<FT_Glyph>, GlyphDeleter> outline;
            int x;
        };
        std::vector<Glyph> glyphs;
        // Of the ink; `top` is how far it rises above the base line.
        int width = 1;
        int height = 1;
        int top = 0;
    };

    // False, after logging: no font, or one without Unicode.
    bool Init(const char* path);
    // Of the characters, in pixels.
    bool SetHeight(int height);

    // At most 100 characters. Those that the font lacks get its sign for that.
    Line LayOut(std::u32string_view text) const;
    // The line's ink begins in row `top`. Inked pixels get the colour, and as alpha their coverage,
    // or 255 when `opaque`. Ends with the last character that fits into the width.
    static void Draw(const Line& line, int left, int top, const TextColor& color, bool opaque,
                     RgbaPixels* pixels);

private:
    struct LibraryDeleter {
        void operator()(FT_Library library) const { FT_Done_FreeType(library); }
    };
    struct FaceDeleter {
        void operator()(FT_Face face) const { FT_Done_Face(face); }
    };
    std::unique_ptr<std::remove_pointer_t<FT_Library>, LibraryDeleter> m_library;
    std::unique_ptr<std::remove_pointer_t<FT_Face>, FaceDeleter> m_face;  // ends before the library
};

}  // namespace AVE
