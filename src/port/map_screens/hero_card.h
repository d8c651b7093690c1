// The card of a player's starting hero: what the game will give a new hero of that class.
#pragma once

#include <cstdint>

#include "port/map_screens/canvas.h"
#include "port/map_screens/form.h"
#include "port/map_screens/look.h"

namespace qv::random_map {

class HeroCard {
 public:
  // Between two columns of the panel. What is missing shows as a placeholder.
  void DrawCard(Canvas& canvas, const Look& look, const Form& form, int row, int32_t x0,
                int32_t x1);

  // A long biography scrolls by lines; another one starts at its top. Scroll tells if it moved.
  bool ScrollsAt(int x, int y) const { return bio_max_ > 0 && bio_box_.Holds(x, y); }
  bool Scroll(int lines);

 private:
  void DrawBiography(Canvas& canvas, const Font& font, const FontText& text, const Rect& room);
  void DrawScrollBar(Canvas& canvas, int lines, int visible) const;

  FontText bio_text_;
  Rect bio_box_;
  int bio_scroll_ = 0, bio_max_ = 0;
};

}  // namespace qv::random_map
