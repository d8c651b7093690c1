// Fonts whose letters are all alike, and what tests read off a picture of the screens.
#pragma once

#include <algorithm>
#include <stdexcept>
#include <string>
#include <vector>

#include "game_data/font_maker.h"
#include "port/map_screens/panel.h"
#include "random_map/synthetic_catalog.h"
#include "random_map/templates_shipped.h"

namespace qv::random_map {

inline constexpr int kLetterWidth = 6;

// The 224 glyphs start at code 32 and so reach 255, which gives every byte from the space on the
// same block.
inline std::string BlockFontResource(int width = kLetterWidth) {
  const auto bytes = recomp::test::MakeFont(32, {224, {1, 1, 0, width - 1, {0xF0}}});
  return {bytes.begin(), bytes.end()};
}

inline Font BlockFont(int width = kLetterWidth) {
  const std::string bytes = BlockFontResource(width);
  Font font;
  font.Load(std::vector<uint8_t>(bytes.begin(), bytes.end()));
  return font;
}

// Look holds a pointer to its font, so the font is static and outlives the returned copy. Looks
// made here share it.
inline Look PlainLook() {
  static const Font font = BlockFont();
  Look look;
  look.font = &font;
  look.catalog = &SyntheticCatalog();
  return look;
}

// Built-in templates come first, then those of each shipped file in order; a file may hold
// several. The caller gets its own copy to change.
inline std::vector<TemplateInfo> ShippedTemplates() {
  std::vector<TemplateInfo> templates = BuiltInTemplates();
  for (const ShippedTemplate& file : kShippedTemplates) {
    for (const TemplateInfo& info : TemplatesOf(file.text)) templates.push_back(info);
  }
  return templates;
}

// All that is written on it, with "|" around each line.
inline std::string TextOf(const Canvas& canvas) {
  std::string text = "|";
  for (const Label& label : canvas.labels) text += label.line.text.bytes + "|";
  return text;
}

// `skip` passes over equal texts: 1 gives the second one. It is counted down only on a match, as
// && stops before it otherwise. The reference points into the canvas, so the canvas must outlive
// it.
inline const Label& LabelOf(const Canvas& canvas, const std::string& text, int skip = 0) {
  for (const Label& label : canvas.labels) {
    if (label.line.text.bytes == text && skip-- == 0) return label;
  }
  throw std::runtime_error("no \"" + text + "\" in " + TextOf(canvas));
}

// Control, index and direction must all match. The result points into the canvas and is null when
// there is no such hit.
inline const Hit* HitOf(const Canvas& canvas, Control control, int index = 0, int dir = 1) {
  const auto hit = std::ranges::find_if(canvas.hits, [&](const Hit& h) {
    return h.control == control && h.index == index && h.dir == dir;
  });
  return hit == canvas.hits.end() ? nullptr : &*hit;
}

// Looks the control up in the current picture, so the click fits what is offered now, and presses
// its top left corner. A missing control throws, which ends the test there.
inline Panel::Action Click(Panel& panel, Control control, int index = 0, int dir = 1) {
  const Hit* const hit = HitOf(panel.Picture(), control, index, dir);
  if (!hit) throw std::runtime_error("the control is not offered");
  return panel.Click(hit->area.left, hit->area.top, false);
}

}  // namespace qv::random_map
