// How the adventure screen is put together in each layout, in pixels from its frame's corner.
#pragma once

#include <array>

#include "hooks/screen.h"

namespace recomp::gen {

struct FrameParts {
  struct Strip {
    int l, t, b;

    friend bool operator==(const Strip&, const Strip&) = default;
  };

  int panel;                    // where the right-hand panel begins
  int left;                     // the width of the left border
  std::array<Strip, 4> strips;  // the borders above and below the map
  int top_rows, bottom_rows;    // of those borders, without their ornaments
  int map_top, map_bottom;      // rows that bound the map view; 0 for none
  bool inner_left;              // what lies over the map keeps to the left, else to the right
};

inline constexpr FrameParts kFrame800{
    .panel = 480,
    .left = 21,
    .strips = {{{20, 11, 20}, {0, 577, 594}, {21, 0, 11}, {0, 594, 600}}},
    .top_rows = 20,
    .bottom_rows = 19,
    .map_top = 20,
    .map_bottom = 581,
    .inner_left = false,
};
inline constexpr FrameParts kFrame1024{
    .panel = 631,
    .left = 21,
    .strips = {{{20, 9, 75}, {0, 683, 756}, {21, 0, 9}, {0, 756, 768}}},
    .top_rows = 18,
    .bottom_rows = 17,
    .map_top = 18,
    .map_bottom = 751,
    .inner_left = true,
};
inline constexpr FrameParts kFrame1280{
    .panel = 880,
    .left = 58,
    .strips = {{{0, 16, 80}, {58, 964, 1016}, {0, 0, 16}, {58, 1016, 1024}}},
    .top_rows = 17,
    .bottom_rows = 15,
    .map_top = 0,
    .map_bottom = 0,
    .inner_left = true,
};

inline const FrameParts& PartsOfLayout() {
  return kLayoutW == 800 ? kFrame800 : kLayoutW == 1024 ? kFrame1024 : kFrame1280;
}

// A strip may reach so far under the panel.
inline constexpr int kStripOverhang = 60;

// The game draws a stretched strip up to here, and we repeat its last columns from there on.
inline constexpr int kStripDrawn = 336;

}  // namespace recomp::gen
