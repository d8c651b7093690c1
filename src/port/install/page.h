// What the installer's window shows, and its picture.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "game_data/image.h"

namespace qv::install {

struct Page {
  struct Progress {
    uint64_t done = 0, total = 0;
    friend bool operator==(const Progress&, const Progress&) = default;
  };

  std::string title, text, warning;
  std::optional<Progress> progress;
  std::vector<std::string> buttons;
  size_t usual = 0;              // the button that Enter presses at first
  std::optional<size_t> escape;  // the one for Esc, if not the last

  friend bool operator==(const Page&, const Page&) = default;
};

struct DrawnPage {
  struct Button {
    int x = 0, y = 0, w = 0, h = 0;
  };

  random_map::Image image;  // as high as the page needs
  std::vector<Button> buttons;

  std::optional<size_t> ButtonAt(int x, int y) const;
};

// `scale` is 1 on a screen of ordinary density. The button `focus` is lit.
DrawnPage DrawPage(const Page& page, float scale, size_t focus);

// For sentences about sizes; rounded up.
std::string Megabytes(uint64_t bytes);

// The language of these pages unless the player has chosen one: the game's, else the desktop's.
std::string PageLanguage();

}  // namespace qv::install
