/*
 * Measures, draws and breaks UTF-8 text, in the game's font where that can show it and else in the
 * compiled-in ones. GameFontFor makes this choice for a string as a whole, and Width and Draw both
 * ask it, so the same string is measured and drawn in the same font. Wrap and Fitting rest on
 * Width.
 */
#include "port/ui/writer.h"

#include <algorithm>
#include <cmath>

#include "base/utf8.h"
#include "game_data/code_page.h"
#include "platform/host_process.h"
#include "port/ui/true_type.h"

namespace qv::app_ui {
namespace {

using random_map::Encode;
using random_map::Image;

constexpr float kLineSpacing = 1.1f;

// These choose between a symbol's plain and coloured forms, and have no shape of their own.
constexpr uint32_t kTextSelector = 0xFE0E, kEmojiSelector = 0xFE0F;

int CodePageOf(std::string_view language) {
  // "pt-BR" is looked up as "pt"; a name without a hyphen is taken whole.
  return random_map::CodePage(language.substr(0, language.find('-')));
}

// Calls `visit` with each glyph and its distance from the start. Gives the whole width. Both are in
// subpixels, so that roundings do not add up along the line.
template <class Visit>
int ForEachGlyph(std::string_view text, bool bold, float em, Visit visit) {
  int pen = 0;
  for (size_t i = 0; i < text.size();) {
    const uint32_t c = utf8::Next(text, i);
    if (c == kTextSelector || c == kEmojiSelector) continue;
    const Glyph& glyph = GlyphOf(bold, em, c);
    visit(glyph, pen);
    pen += glyph.advance;
  }
  return pen;
}

void DrawGlyph(Image& canvas, int left, int top, const Glyph& glyph, uint32_t ink) {
  for (int row = 0; row < glyph.h; ++row) {
    for (int column = 0; column < glyph.w; ++column) {
      canvas.Cover(left + column, top + row, ink,
                   glyph.px[static_cast<size_t>(row) * glyph.w + column]);
    }
  }
}

}  // namespace

size_t LineEnd(std::string_view text, int max_w,
               const std::function<int(std::string_view)>& width) {
  if (width(text) <= max_w) return text.size();
  // Begins with the first space even if the word before it is too wide, so such a word gets a line
  // of its own and sticks out. The loop then moves on to the last space that fits: at one unit per
  // character and a limit of 5, "aa bb cc" breaks at 5.
  size_t end = std::min(text.find(' '), text.size());
  for (size_t space = text.find(' ', 1);
       space != text.npos && width(text.substr(0, space)) <= max_w;
       space = text.find(' ', space + 1)) {
    end = space;
  }
  return end;
}

Writer::Writer(int size, const std::string& lang, bool bold, const random_map::Font* game)
    : game_(game), bold_(bold) {
  code_page_ = CodePageOf(recomp::platform::Variable("QV_LANG"));
  // Whether the game's font may be tried for more than ASCII: the panel's language has to share
  // the game's code page.
  game_for_all_ = lang.empty() || lang.starts_with("en") || CodePageOf(lang) == code_page_;

  const FaceMetrics face = MetricsOf(bold);
  height_ =
      game ? game->line() : static_cast<int>(std::lround(static_cast<float>(size) * kLineSpacing));
  // Scales the face so that ascender to descender fills the line: a height of 20 and a span of
  // 1.25 give an em of 16. Thus both kinds of font fit the same rows.
  em_ = static_cast<float>(height_) / face.span;
  ascent_ = static_cast<int>(std::lround(face.ascender * em_));
}

bool Writer::GameFontFor(std::string_view text) const {
  if (!game_) return false;
  if (std::ranges::all_of(text, [](uint8_t byte) { return byte < 0x80; })) return true;
  // What the code page lacks becomes a question mark.
  return game_for_all_ &&
         std::ranges::count(Encode(text, code_page_).bytes, '?') == std::ranges::count(text, '?');
}

int Writer::Width(std::string_view text) const {
  if (GameFontFor(text)) return game_->Width(Encode(text, code_page_));
  // Rounds up to whole pixels: 641 subpixels take 11.
  return (ForEachGlyph(text, bold_, em_, [](const Glyph&, int) {}) + kSubpixels - 1) / kSubpixels;
}

void Writer::Draw(Image& canvas, int x, int y, std::string_view text, uint32_t ink) const {
  if (GameFontFor(text)) {
    return game_->Draw(canvas, x, y, Encode(text, code_page_), ink, /*shadow=*/false);
  }
  ForEachGlyph(text, bold_, em_, [&](const Glyph& glyph, int pen) {
    // Rounds the pen to the nearest pixel only here: from x = 10, a pen at 100 subpixels lands in
    // column 12.
    const int column = (x * kSubpixels + pen + kSubpixels / 2) / kSubpixels;
    DrawGlyph(canvas, column + glyph.x, y + ascent_ + glyph.y, glyph, ink);
  });
}

std::vector<std::string> Writer::Wrap(std::string_view text, int max_w) const {
  std::vector<std::string> lines;
  // The `<=` gives a line for empty text, and an empty last one after a final newline. Callers
  // count on getting at least one.
  for (size_t start = 0; start <= text.size();) {
    std::string_view rest = text.substr(start, text.find('\n', start) - start);
    start += rest.size() + 1;
    do {
      const size_t end = LineEnd(rest, max_w, [this](auto part) { return Width(part); });
      lines.emplace_back(rest.substr(0, end));
      // Drops the space at the break too; on the last piece there is none, hence the minimum.
      rest.remove_prefix(std::min(end + 1, rest.size()));
    } while (!rest.empty());
  }
  return lines;
}

size_t Writer::Fitting(std::string_view text, int max_w, std::string_view end) const {
  size_t fitting = 0;
  for (size_t next = 0; next < text.size(); fitting = next) {
    utf8::Next(text, next);
    // Measures with `end` attached, so that it still fits behind the cut. The first character is
    // kept whatever its width, and the result is a byte count that does not split a character.
    if (fitting > 0 && Width(std::string(text.substr(0, next)).append(end)) > max_w) break;
  }
  return fitting;
}

}  // namespace qv::app_ui
