/*
 * Renders the local date and time into an overlay and keeps it for the second that it shows. Init
 * has to succeed before At is called: it fixes the size of the pixel buffer from a sample line,
 * and At draws each new text into that size, so the picture's width stays the same.
 */
#include "engine/modules/vmix/timecode.h"

#include <algorithm>

namespace AVE {
namespace {

constexpr TextColor kCyan{0, 255, 255};

}  // namespace

bool CTimecode::Init(const char* fontFile, int height) {
    height = (height + 1) & ~1;
    if (!m_font.Init(fontFile) || !m_font.SetHeight(height)) return false;
    // All digits have one width in most fonts, and nearly so in the others.
    const CFontLibrary::Line pattern = m_font.LayOut(U"0000-00-00 00:00:00");
    m_textHeight = pattern.height;
    // Up to a multiple of 4: 381 becomes 384.
    m_pixels.width = (pattern.width + 3) & ~3;
    m_pixels.height = height;
    return true;
}

const Overlay* CTimecode::At(time_t now) {
    // When MakeOverlay has failed, the pointer is null and a call within the same second tries
    // again.
    if (m_overlay && now == m_shown) return m_overlay.get();
    m_shown = now;
    tm local{};
    localtime_r(&now, &local);
    char text[64];
    const size_t length = strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &local);
    // Wipes the previous text and leaves alpha 0 wherever no character is drawn.
    m_pixels.data.assign(size_t(m_pixels.width) * size_t(m_pixels.height) * 4, 0);
    CFontLibrary::Draw(m_font.LayOut(std::u32string(text, text + length)), 0,
                       (m_pixels.height - m_textHeight) / 2, kCyan, false, &m_pixels);
    m_overlay = MakeOverlay(m_pixels.data.data(), m_pixels.width, m_pixels.height);
    return m_overlay.get();
}

}  // namespace AVE
