// The controls of the panel's form. Each draws itself from the top `y`, and while it is enabled
// leaves its hits on the canvas.
#pragma once

#include <cstdint>
#include <vector>

#include "port/map_screens/canvas.h"
#include "port/map_screens/look.h"
#include "port/ui/palette.h"

namespace qv::random_map {

struct Style {
  uint32_t face, frame, ink;
};
inline constexpr Style kEnabled = {kPlate, kEdge, kInk};
inline constexpr Style kDisabled = {kPlateDim, kDim, kDim};
inline constexpr Style kChosen = {kLit, kGold, kGold};

struct Columns {
  int32_t left, right;
};

// What a control does when it is clicked.
struct Role {
  Control control;
  bool enabled;
  int index = 0;

  Style style() const { return enabled ? kEnabled : kDisabled; }
};

class Controls {
 public:
  static constexpr int32_t kPadding = 4;  // above and below the text

  Controls(Canvas& canvas, const Look& look) : canvas_(canvas), look_(look), font_(*look.font) {}

  void Button(Columns at, int32_t y, const FontText& text, Role role);
  // In the game's art if there is any, standing on the row `bottom`.
  void BigButton(Columns at, int32_t bottom, const FontText& text, Role role);

  // A cell for each word. A `chosen` that is none of them marks none.
  void Choices(Columns at, int32_t y, const std::vector<FontText>& words, int chosen, Role role);

  // A value between two arrows. A field's can also be typed.
  void ValueBox(Columns at, int32_t y, const FontText& text, Role role);
  enum class Typing { kNo, kReplaces, kAppends };
  void Field(Columns at, int32_t y, const FontText& text, Role arrows, Control field,
             Typing typing);

  // Shows the entry chosen from a list.
  void DropBox(Columns at, int32_t y, const FontText& text, Role role, bool open);

 private:
  Rect Box(Columns at, int32_t y) const;
  Rect Arrows(const Rect& box, Role role);
  Line Value(const Rect& middle, const FontText& text) const;
  void Offer(const Rect& area, Role role, int dir = 1);

  Canvas& canvas_;
  const Look& look_;
  const Font& font_;
};

}  // namespace qv::random_map
