/*
 * Puts together a row of framed parchment tiles with a glyph on each, and a tip below one of them.
 * The tip is made first, because its width decides how far the icons move to the right. What
 * neither covers stays transparent, so the game's frame shows through.
 */
#include "port/ui/icon_row.h"

#include <algorithm>

#include "port/game_art/game_art.h"
#include "port/ui/dialog_art.h"
#include "port/ui/shapes.h"
#include "port/ui/widgets.h"

namespace qv::app_ui {
namespace {

using random_map::kEdge;
using random_map::kInk;

constexpr int kGlyphSize = 28;
constexpr uint32_t kDarkRing = 0xFF3A2208, kTipBack = 0xF0FFF3D6;
constexpr int kAboveTip = 4, kTipInset = 6;

Picture Icon(const std::string& glyph, int side) {
  const GameDialogArt* const art = DialogArt();
  Picture tile;
  DrawParchment(tile, side, side, art ? art->parchment : nullptr);
  int inset = 0;
  for (const uint32_t ring : {kDarkRing, kEdge, kDarkRing}) {
    DrawOutline(tile, {0, 0, side, side}, ring, inset++);
  }
  const Writer writer(kGlyphSize, "en", /*bold=*/false, GameFont(kGlyphSize));
  writer.Draw(tile, (side - writer.Width(glyph)) / 2, (side - writer.Height()) / 2, glyph, kInk);
  return tile;
}

Picture Tip(const std::string& text, const std::string& lang) {
  const Writer writer(kTextSize, lang, /*bold=*/false, GameFont(kTextSize));
  Picture box = Picture::Filled(writer.Width(text) + 2 * kTipInset, writer.Height() + 2 * kTipInset,
                                kTipBack);
  DrawOutline(box, {0, 0, box.w, box.h}, kEdge);
  writer.Draw(box, kTipInset, kTipInset, text, kInk);
  return box;
}

// Replaces the pixels instead of blending them, so the tip keeps its slight transparency. An empty
// piece changes nothing.
void Paste(Picture& canvas, int x, int y, const Picture& piece) {
  for (int row = 0; row < piece.h; ++row) {
    for (int column = 0; column < piece.w; ++column) {
      canvas.Set(x + column, y + row, piece.At(column, row));
    }
  }
}

}  // namespace

Picture IconRow(const std::vector<std::string>& glyphs, int side, int gap, const std::string& tip,
                int under, const std::string& lang, int* row_x) {
  const int count = static_cast<int>(glyphs.size()), pitch = side + gap;
  const Picture box = !tip.empty() && under >= 0 && under < count ? Tip(tip, lang) : Picture{};
  // With a side of 40, a gap of 8 and a tip 100 wide, the tip of icon 0 would begin at -60, so
  // everything moves right by 60. Under icon 2 it begins at 36 and nothing moves.
  const int tip_x = under * pitch + side - box.w;
  const int shift = box.empty() ? 0 : std::max(0, -tip_x);
  if (row_x) *row_x = shift;

  // The last icon has no gap after it.
  Picture row =
      Picture::Filled(shift + count * pitch - gap, side + (box.empty() ? 0 : kAboveTip + box.h), 0);
  Paste(row, shift + tip_x, side + kAboveTip, box);
  for (int i = 0; i < count; ++i) Paste(row, shift + i * pitch, 0, Icon(glyphs[i], side));
  return row;
}

}  // namespace qv::app_ui
