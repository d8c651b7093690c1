// Measures and draws every glyph of whatever the font reader takes.
#include <numeric>

#include "font_maker.h"
#include "game_data/font.h"
#include "mutate.h"

using namespace qv::random_map;

std::vector<std::vector<uint8_t>> FuzzSeeds() {
  // The glyphs begin at byte 253, so the fourth would belong to 256, which no byte reaches. The
  // second has blanks that overflow an int32_t when added.
  return {recomp::test::MakeFont(
      253,
      {{2, 2, 1, 1, {1, 2, 3, 4}}, {1, 1, INT32_MAX, INT32_MAX, {0xFF}}, {}, {1, 1, -9, 0, {9}}})};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Font font;
  // The result is ignored on purpose: glyphs read before the damage stay, and are drawn too.
  font.Load({data, size});
  FontText text = {std::string(512, 0)};
  // The counter wraps after 255, so each byte value occurs twice.
  std::iota(text.bytes.begin(), text.bytes.end(), uint8_t{0});
  Image canvas = Image::Filled(16, 8, 0);
  font.Draw(canvas, -1, -1, text, 0xFFFFFF, true);
  font.Draw(canvas, font.Width(text), INT32_MAX, text, 0xFFFFFF, false);
  return 0;
}
