/*
 * Checks the lettering of the interface from single glyphs up to wrapped and blended lines. Glyph
 * measures are compared with those that FreeType reads from the same font files. The writer is
 * then tried both with a made-up game font, whose even cells make widths easy to reckon, and
 * without one, where its results are compared with the TrueType glyphs. Which font a string gets
 * depends on the interface language and on QV_LANG, a variable of the whole process.
 */
#include "port/ui/writer.h"

#include <freetype/freetype.h>
#include <gtest/gtest.h>

#include <cmath>

#include "base/utf8.h"
#include "game_data/font_maker.h"
#include "platform/host_process.h"
#include "port/texts/ui_text.h"
#include "port/ui/true_type.h"

namespace qv::app_ui {
namespace {

using random_map::Image;
using Lines = std::vector<std::string>;

// Every byte is a dot in a cell ten pixels wide.
random_map::Font GameFont() {
  random_map::Font font;
  EXPECT_TRUE(font.Load(
      recomp::test::MakeFont(1, std::vector<recomp::test::MadeGlyph>(255, {1, 1, 0, 9, {0xF0}}))));
  return font;
}

TEST(TrueType, GlyphsComeFromTheRightFaceWithFreeTypesMeasures) {
  struct Case {
    std::string file;
    bool bold;
    std::string_view text;
  };
  const Case cases[] = {{"NotoSans-Regular", false, "AgjéłЖїΩ€"},
                        {"NotoSans-Bold", true, "AgjéłЖїΩ€"},
                        {"NotoSansSymbols-Subset", false, "←↑→↓⚙"},
                        {"NotoSansSymbols2-Subset", true, "□△▾○☁☐☑☕✕"}};
  // A size with a fraction, so that measures rounded to whole pixels too early would show.
  constexpr float kEm = 30.5f;
  FT_Library library;
  ASSERT_EQ(FT_Init_FreeType(&library), 0);
  for (const Case& c : cases) {
    FT_Face face;
    ASSERT_EQ(FT_New_Face(library, (UI_FONTS + c.file + ".ttf").c_str(), 0, &face), 0);
    const double scale = kEm / face->units_per_EM;
    for (size_t i = 0; i < c.text.size();) {
      const uint32_t letter = utf8::Next(c.text, i);
      SCOPED_TRACE(letter);
      // Unscaled loading gives font units, free of FreeType's own rounding; `scale` turns them
      // into pixels.
      ASSERT_EQ(FT_Load_Char(face, letter, FT_LOAD_NO_SCALE), 0);
      const FT_Glyph_Metrics& m = face->glyph->metrics;
      const Glyph& glyph = GlyphOf(c.bold, kEm, letter);
      // Advances are whole 64ths of a pixel, so they may be off by half a unit; the rest is room
      // for floating point.
      EXPECT_NEAR(glyph.advance, m.horiAdvance * scale * 64, 0.501);
      // The box is rounded outwards on all four sides so that it covers the whole outline.
      // FreeType counts upwards from the baseline and the glyph downwards, hence the changed sign
      // of y.
      EXPECT_EQ(glyph.x, std::floor(m.horiBearingX * scale));
      EXPECT_EQ(glyph.y, std::floor(-m.horiBearingY * scale));
      EXPECT_EQ(glyph.x + glyph.w, std::ceil((m.horiBearingX + m.width) * scale));
      EXPECT_EQ(glyph.y + glyph.h, std::ceil((m.height - m.horiBearingY) * scale));
    }
  }
  // This frees the faces opened above as well.
  FT_Done_FreeType(library);
}

TEST(TrueType, HasEveryLetterOfEveryPhrase) {
  // A letter that the fonts lack, to learn what is drawn in such a case. The picture must not be
  // empty, or letters without ink would pass for missing ones.
  const Glyph& missing = GlyphOf(false, 20, 0x4E00);
  ASSERT_FALSE(missing.px.empty());
  for (const std::string& language : UiLanguages()) {
    for (const auto& [english, phrase] : *UiWords(language)) {
      for (size_t i = 0; i < phrase.size();) {
        const uint32_t letter = utf8::Next(phrase, i);
        if (letter == '\n' || letter == U'\uFE0F') continue;  // which are never drawn
        ASSERT_NE(GlyphOf(false, 20, letter).px, missing.px) << letter << " in " << phrase;
      }
    }
  }
}

TEST(Writer, TakesTheGamesFontForStringsThatItCanShow) {
  struct Case {
    const char *game, *interface, *text;
    bool game_font;
  };
  // An English or empty interface language leaves the choice to QV_LANG, of which the part before
  // the hyphen counts. Where the two languages need different encodings, plain ASCII alone passes:
  // "Ja" does for ru and de, but "ó" does not for de and pl, although western encodings have it
  // too.
  const Case cases[] = {
      {"", "en", "Café?", true},  {"", "en", "Café Ж?", false}, {"ru", "uk", "Її", true},
      {"ru-x", "", "Ж", true},    {"ru", "de", "Ж", false},     {"ru", "de", "Ja", true},
      {"ru", "en-GB", "Ж", true}, {"pl", "pl-PL", "ł", true},   {"de", "pl", "ó", false},
  };
  const random_map::Font font = GameFont();
  for (const Case& c : cases) {
    recomp::platform::SetVariable("QV_LANG", c.game);
    EXPECT_EQ(Writer(20, c.interface, false, &font).GameFontFor(c.text), c.game_font)
        << c.game << " " << c.interface << " " << c.text;
  }

  // QV_LANG is still "de" from the last case. Each umlaut is two bytes of UTF-8 but one cell of
  // ten pixels, so the second dot lands at 3 + 10.
  const Writer writer(20, "de", false, &font);
  EXPECT_EQ(writer.Height(), 16);
  EXPECT_EQ(writer.Width("äö"), 20);
  Image canvas = Image::Filled(20, 2, 0xFFFFFFFF);
  writer.Draw(canvas, 3, 1, "äö", 0xFF102030);
  EXPECT_EQ(canvas.At(13, 1), 0xFF102030);
}

TEST(Writer, WrapsAtSpacesAndLineFeeds) {
  const random_map::Font font = GameFont();
  // Fifty pixels hold five letters, and "ab cd" fits exactly. A break swallows one space, so the
  // second of two opens the next line; a word that is too long stays whole.
  const std::pair<const char*, Lines> cases[] = {
      {"", {""}},
      {"a\n\nb\n", {"a", "", "b", ""}},
      {"ab cd ef", {"ab cd", "ef"}},
      {"abcdefg h", {"abcdefg", "h"}},
      {"abcdefg", {"abcdefg"}},
      {"abcde  f", {"abcde", " f"}},
      {"abcde ", {"abcde"}},
      {" abcdefg", {"", "abcdefg"}},
  };
  for (const auto& [text, lines] : cases)
    EXPECT_EQ(Writer(16, "", false, &font).Wrap(text, 50), lines);
}

TEST(Writer, MeasuresInSubpixelsAndReadsAnyBytes) {
  const Writer writer(16, "", false, nullptr);
  EXPECT_EQ(writer.Height(), 18);
  EXPECT_EQ(writer.Width(""), 0);
  // The sum is rounded at the end, not letter by letter: 64 letters are as many pixels wide as one
  // has 64ths.
  EXPECT_EQ(writer.Width(std::string(64, 'i')), GlyphOf(false, 18 / 1.362f, 'i').advance);
  EXPECT_EQ(writer.Width("⚙\uFE0F"), writer.Width("⚙"));
  // Neither byte is valid UTF-8 here. The broken sequence must not swallow the i behind it.
  EXPECT_EQ(writer.Width("\xA9\xE9i"), writer.Width("©\ti"));
}

TEST(Writer, BlendsOnTheBaselineAndClips) {
  const Writer writer(16, "", true, nullptr);
  const Glyph& glyph = GlyphOf(true, 18 / 1.362f, 'O');
  Image canvas = Image::Filled(20, 20, 0x40FF0000);
  writer.Draw(canvas, 2, 1, "O", 0x000000FF);
  // The glyph's coverage f mixes blue over red, and the text colour's own alpha of 0 plays no
  // part. The canvas keeps at least its alpha of 0x40: f = 0 leaves 0x40FF0000, f = 255 gives
  // 0xFF0000FF. The baseline lies 14 below the given y.
  for (int i = 0; i < glyph.w * glyph.h; ++i) {
    const uint32_t f = glyph.px[i];
    ASSERT_EQ(canvas.At(2 + glyph.x + i % glyph.w, 1 + 14 + glyph.y + i / glyph.w),
              std::max(f, 0x40u) << 24 | (255 - f) << 16 | f);
  }

  Image corner = Image::Filled(3, 3, 0x40FF0000);
  writer.Draw(corner, 0, -6, "O", 0x000000FF);
  // Moved by 2 and 7 pixels against the first drawing, the corner must show the same part of the
  // letter.
  for (int i = 0; i < 9; ++i) EXPECT_EQ(corner.argb[i], canvas.At(2 + i % 3, 7 + i / 3));
}

}  // namespace
}  // namespace qv::app_ui
