// The row of buttons beside the game's list of maps. In the game's art it is drawn as sharp as the
// screen shows it: `density` pixels of the picture make one of the layout.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "port/map_screens/canvas.h"
#include "port/map_screens/look.h"

namespace qv::random_map {

class ListButtons {
 public:
  enum Button { kNoButton, kOpenButton, kRemoveButton, kEditButton };
  // A generated map that is selected can be edited, and removed by two clicks.
  enum class Selection { kNone, kMap, kRemoveArmed };

  // `scale` is the screen's pixels to a layout pixel. Drawn anew only after a change, which
  // `changed` tells; the look is expected to stay the same.
  const Canvas& ButtonPicture(const Look& look, Selection selection, Button pressed, float scale,
                              bool* changed = nullptr);
  float density() const { return static_cast<float>(drawn_->font_size) / kSmallestButtonFont; }

  // In layout pixels.
  Button ButtonAt(int x, int y) const;

 private:
  struct State {
    Selection selection;
    Button pressed;
    int font_size;

    friend bool operator==(const State&, const State&) = default;
  };
  struct Placed {
    Button button;
    FontText label;
    bool warns = false;
    Rect area = {};
  };
  void List(const Locale& locale);
  void DrawWithArt(const Look& look);
  void DrawPlain(const Font* font);

  std::optional<State> drawn_;
  std::vector<Placed> buttons_;
  Canvas canvas_;
};

}  // namespace qv::random_map
