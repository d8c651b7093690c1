// The side pictures themselves: NAME.jpg in the folder QV_WINGS_DIR. Each is decoded once, and
// scaled once for each size.
#pragma once

#include <string>

#include "game_data/image.h"
#include "port/game/windows.h"

namespace recomp::gen {

using qv::random_map::Image;

struct WingNames {
  std::string left, right;
  bool mirror_right = false;

  friend bool operator==(const WingNames&, const WingNames&) = default;
};

bool WingFile(const std::string& name);  // whether there is one

struct Wings {
  const Image *left = nullptr, *right = nullptr;  // both or neither

  bool ok() const { return left != nullptr; }
};

// The pair for these two areas of the screen, which have one size. The presentation gets its sharp
// copies whenever it is another than the last time.
Wings TheWings(const WingNames& names, const Rect& left, const Rect& right);

// Each pixel is the mean of those that it covers.
Image Scale(const Image& picture, int w, int h);

}  // namespace recomp::gen
