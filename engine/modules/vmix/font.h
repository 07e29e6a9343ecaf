#pragma once

#include <ft2build.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>
#include FT_FREETYPE_H
#include FT_GLYPH_H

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

// One font file, drawn at one size at a time, by one thread at a time.
class CFontLibrary {
public:
    // A line of text, laid out from x = 0 on.
    struct Line {
        struct Glyph {
            std::unique_ptr<FT_GlyphRec_, void (*)(FT_Glyph)> glyph;
            int x;
        };
        std::vector<Glyph> glyphs;
        int width = 1;  // of the ink
        int height = 1;
        int top = 0;  // of the ink, above the base line
    };

    // False, after logging: the file is no font, or one without Unicode.
    bool Init(const char* path);
    // Of the characters, in pixels.
    bool SetHeight(int height);

    // At most 100 characters; those that the font lacks are left out.
    Line LayOut(std::u32string_view text, bool kerning) const;
    // Inked pixels get the colour, and their coverage as alpha, or full alpha when `opaque`.
    // `top` is where the line's ink begins. Ends with the first character that would leave the
    // picture on the right.
    static void Draw(const Line& line, int left, int top, const TextColor& color, bool opaque,
                     RgbaPixels& pixels);

private:
    struct LibraryDeleter {
        void operator()(FT_Library library) const { FT_Done_FreeType(library); }
    };
    struct FaceDeleter {
        void operator()(FT_Face face) const { FT_Done_Face(face); }
    };
    std::unique_ptr<FT_LibraryRec_, LibraryDeleter> m_library;
    std::unique_ptr<FT_FaceRec_, FaceDeleter> m_face;  // after the library, so that it goes first
};

}  // namespace AVE
