/*
 * Checks the font reader through what it measures and draws. Fonts are built in memory by
 * MakeFont, mostly with glyphs from 'a' on, and drawn on tiny canvases whose pixels are compared
 * exactly. Damaged fonts are judged by the widths that remain.
 */
#include "game_data/font.h"

#include <gtest/gtest.h>

#include "font_maker.h"

namespace qv::random_map {
namespace {

using recomp::test::MadeGlyph;
using recomp::test::MakeFont;

constexpr uint32_t kWhite = 0xFFFFFFFF;
constexpr uint32_t kBlack = 0xFF000000;

Font FontOf(const std::vector<MadeGlyph>& from_a) {
  Font font;
  EXPECT_TRUE(font.Load(MakeFont('a', from_a)));
  return font;
}

TEST(Font, MeasuresGlyphsWithTheirBlanks) {
  // A width is before + w + after: 'a' has 1 + 2 + 4 = 7 and 'b' 30 + 0 - 10 = 20, so "aba" has
  // 34. Bytes without a glyph add nothing.
  const Font font = FontOf({{2, 1, 1, 4, {0, 0}}, {0, 0, 30, -10, {}}});
  EXPECT_EQ(font.line(), 16);
  EXPECT_EQ(font.Width({"aba"}), 34);
  EXPECT_EQ(font.Width({"c\xFF"}), 0);
  EXPECT_EQ(Font().Width({"a"}), 0);
}

TEST(Font, DropsGlyphsBeyondTheLastByte) {
  Font font;
  ASSERT_TRUE(font.Load(MakeFont(250, std::vector<MadeGlyph>(10, {0, 0, 1, 0, {}}))));
  // Only 0xFA and 0xFF count. If the numbers wrapped, the glyphs for 256 and 259 would turn up at
  // 0 and 3. The length is given because of the zero byte.
  EXPECT_EQ(font.Width({std::string("\xF9\xFA\xFF\0\3", 5)}), 2);
}

TEST(Font, KeepsWhatCameBeforeTheDamage) {
  const MadeGlyph sound = {1, 1, 0, 2, {0xF0}};
  for (const MadeGlyph& damaged :
       {MadeGlyph{257, 0}, MadeGlyph{1, -1}, MadeGlyph{2, 1, 0, 0, {0}}}) {
    Font font;
    EXPECT_FALSE(font.Load(MakeFont('a', {sound, damaged})));
    EXPECT_EQ(font.Width({"ab"}), 3);
  }
  Font font = FontOf({sound});
  for (const std::vector<uint8_t>& no_font :
       {std::vector<uint8_t>{1, 0, 0, 9, 9, 0}, {2, 0, 0, 9, 9, 0, 0}, {1, 1, 0, 9, 9, 0, 0}}) {
    EXPECT_FALSE(font.Load(no_font));
  }
  // A load that fails at the header or finds no resource leaves the earlier font in place, as the
  // width shows.
  EXPECT_FALSE(font.Load(Resources(), "font.prose.16.qvd"));
  EXPECT_EQ(font.Width({"a"}), 3);
}

TEST(Font, BlendsShadowThenInk) {
  const struct {
    // The high four bits are the ink's share and the low four the shadow's, in fifteenths. In 0x35
    // the black shadow takes 5/15 of FF and leaves AA; red ink at 3/15 then makes BB8888. The
    // alpha is the 0x55 of the shadow, above the canvas's 0x10 and the ink's 0x33.
    uint8_t coverage;
    bool shadow;
    uint32_t canvas, ink, result;
  } kCases[] = {
      {0xF0, false, kWhite, kBlack, kBlack},
      {0x80, false, kWhite, kBlack, 0xFF777777},
      {0x0F, false, kWhite, kBlack, kWhite},
      {0x0F, true, 0x00FFFFFF, kWhite, kBlack},
      {0x00, true, 0x12345678, kWhite, 0x12345678},
      {0x80, false, 0, 0x00FF8000, 0x88884400},
      {0x35, true, 0x10FFFFFF, 0xFFFF0000, 0x55BB8888},
  };
  for (const auto& c : kCases) {
    Image canvas = Image::Filled(1, 1, c.canvas);
    FontOf({{1, 1, 0, 0, {c.coverage}}}).Draw(canvas, 0, 0, {"a"}, c.ink, c.shadow);
    EXPECT_EQ(canvas.At(0, 0), c.result) << int{c.coverage};
  }
}

TEST(Font, ClipsAndLetsALaterShadowFallOnEarlierInk) {
  const Font font = FontOf({{2, 2, 1, 0, {0xF0, 0, 0, 0xF0}}, {1, 3, -1, 0, {0, 0x0F, 0x0F}}});
  Image canvas = Image::Filled(4, 1, 0);
  // Only the glyphs' second row meets the canvas. The first two 'a' put ink at 0 and 3; 'b' steps
  // back by one and its shadow blackens 3. The rest lies to the right of the canvas.
  font.Draw(canvas, -2, -1, {"aabaa"}, kWhite, true);
  EXPECT_EQ(canvas.argb, (std::vector<uint32_t>{kWhite, 0, 0, kBlack}));
}

}  // namespace
}  // namespace qv::random_map
