/*
 * Turns code points into coverage bitmaps with stb_truetype, from font files compiled in as bytes.
 * One shared store holds the opened faces and the glyphs made so far. GlyphOf looks a glyph up
 * under the store's lock and rasterises it on the first request; MetricsOf reads only the constant
 * faces and takes no lock.
 */
#include "port/ui/true_type.h"

#define STBTT_STATIC
#define STB_TRUETYPE_IMPLEMENTATION
#include <stb/stb_truetype.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <tuple>

#include "port/worker.h"

namespace qv::app_ui {
namespace {

#include "ui_fonts.inc"

stbtt_fontinfo Face(const uint8_t* file) {
  stbtt_fontinfo face{};
  stbtt_InitFont(&face, file, stbtt_GetFontOffsetForIndex(file, 0));
  return face;
}

struct Store {
  const stbtt_fontinfo regular = Face(kNotoSansRegular), bold = Face(kNotoSansBold);
  const stbtt_fontinfo symbols = Face(kNotoSansSymbolsSubset);
  const stbtt_fontinfo more_symbols = Face(kNotoSansSymbols2Subset);

  // Guards `glyphs` alone. Nodes of a std::map stay where they are when others are added, and a
  // finished glyph is not changed or erased, so GlyphOf's reference stays good after the lock is
  // released.
  std::mutex mu;
  // By boldness, sixteenths of a pixel to the em, and code point.
  std::map<std::tuple<bool, long, uint32_t>, Glyph> glyphs;

  const stbtt_fontinfo& Text(bool is_bold) const { return is_bold ? bold : regular; }
  const stbtt_fontinfo& FontFor(bool is_bold, int c) const {
    for (const stbtt_fontinfo* face : {&Text(is_bold), &symbols, &more_symbols}) {
      // Index 0 is the glyph for a missing character.
      if (stbtt_FindGlyphIndex(face, c) != 0) return *face;
    }
    return Text(is_bold);
  }
};

Glyph Rasterise(const stbtt_fontinfo& face, float em, int c) {
  const float scale = stbtt_ScaleForMappingEmToPixels(&face, em);
  Glyph glyph;
  int advance = 0, right = 0, bottom = 0;
  stbtt_GetCodepointHMetrics(&face, c, &advance, nullptr);
  glyph.advance = static_cast<int>(std::lround(static_cast<float>(advance) * scale * kSubpixels));
  stbtt_GetCodepointBitmapBox(&face, c, scale, scale, &glyph.x, &glyph.y, &right, &bottom);
  glyph.w = std::max(right - glyph.x, 0);
  glyph.h = std::max(bottom - glyph.y, 0);
  glyph.px.resize(static_cast<size_t>(glyph.w) * glyph.h);
  // A space has an empty box: it keeps its advance and gets no bitmap.
  if (!glyph.px.empty()) {
    stbtt_MakeCodepointBitmap(&face, glyph.px.data(), glyph.w, glyph.h, glyph.w, scale, scale, c);
  }
  return glyph;
}

}  // namespace

FaceMetrics MetricsOf(bool bold) {
  const stbtt_fontinfo& face = Lasting<Store>().Text(bold);
  int ascender = 0, descender = 0;
  stbtt_GetFontVMetrics(&face, &ascender, &descender, nullptr);
  // The scale that maps an em to one pixel is 1 / units per em, so its inverse is that number;
  // rounding removes the float error.
  const float units_per_em = std::round(1 / stbtt_ScaleForMappingEmToPixels(&face, 1));
  return {static_cast<float>(ascender) / units_per_em,
          static_cast<float>(ascender - descender) / units_per_em};
}

const Glyph& GlyphOf(bool bold, float em, uint32_t code_point) {
  Store& store = Lasting<Store>();
  const std::lock_guard lock(store.mu);
  // Sizes that round to the same sixteenth share an entry, drawn at the size asked for first:
  // 17.45 and 17.43 both give 279.
  const auto [entry, is_new] = store.glyphs.try_emplace({bold, std::lround(em * 16), code_point});
  const int c = static_cast<int>(code_point);
  if (is_new) entry->second = Rasterise(store.FontFor(bold, c), em, c);
  return entry->second;
}

}  // namespace qv::app_ui
