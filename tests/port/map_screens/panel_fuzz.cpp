// Draws and clicks the screens with damaged art: the bytes are a font, and behind it a sheet.
#include "game_data/layers.h"
#include "game_data/resource_maker.h"
#include "mutate.h"
#include "port/map_screens/list_buttons.h"
#include "test_look.h"

using namespace qv::random_map;

namespace {
constexpr size_t kFontSize = 7 + 3 * 17;
}

std::vector<std::vector<uint8_t>> FuzzSeeds() {
  using namespace recomp::test;
  std::vector<uint8_t> seed = MakeFont('c', {3, {1, 1, 0, 5, {0xF0}}});
  for (const char byte : Sheet({Solid("a", 9, 4)}) + "\x01\x4A\x0A\x70") seed.push_back(byte);
  return {seed};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // One panel for all inputs: its background takes longer to draw than the rest.
  static Font font;
  static Image button;
  static Panel panel;
  if (size < kFontSize || !font.Load({data, kFontSize})) return 0;
  const Layers layers = ReadLayers({data + kFontSize, size - kFontSize});
  button = layers.empty() ? Image{} : layers.begin()->second;
  if (!panel.look().font) {
    Look look = PlainLook();
    look.font = &font;
    look.button_fonts.assign(9, &font);
    look.dialog = {.button_up = &button, .button_down = &button};
    panel.Init(look, 0);
  }

  ListButtons().ButtonPicture(panel.look(), ListButtons::Selection::kMap, ListButtons::kEditButton,
                              1.2f);
  panel.SetSeed(0);
  const std::vector<Hit>& hits = panel.Picture().hits;
  for (const uint8_t click : std::span(data, size).last(4)) {
    const Rect& area = hits[click % hits.size()].area;
    panel.Click(area.left, area.top, false);
  }
  return 0;
}
