// UTF-8 text of one size on our own screens. A string is written in the game's font where that can
// show all of it, and else as a whole in a font of ours. A writer never changes, and any thread may
// use it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "game_data/font.h"
#include "game_data/image.h"

namespace qv::app_ui {

// The space at which the first line ends, or the text's size. A word that is too wide stays whole.
size_t LineEnd(std::string_view text, int max_w, const std::function<int(std::string_view)>& width);

class Writer {
 public:
  // `lang` is the interface language, or empty for the game's. `game` is the game's font of that
  // size, which outlives the writer, or null.
  Writer(int size, const std::string& lang, bool bold, const random_map::Font* game);

  int Height() const { return height_; }
  int Width(std::string_view text) const;

  // Breaks at line feeds, and at spaces to fit `max_w`. A word that is too wide stays whole.
  std::vector<std::string> Wrap(std::string_view text, int max_w) const;

  // How many bytes of the text fit before `end`: whole characters, and the first in any case.
  size_t Fitting(std::string_view text, int max_w, std::string_view end = {}) const;

  // (x, y) is the top left of the line. The ink's alpha does not count.
  void Draw(random_map::Image& canvas, int x, int y, std::string_view text, uint32_t ink) const;

  bool GameFontFor(std::string_view text) const;

 private:
  const random_map::Font* game_;
  int code_page_;      // of the game's fonts
  bool game_for_all_;  // the game's font may write more than ASCII
  bool bold_;
  int height_;
  float em_;    // pixels to the em of our own font
  int ascent_;  // from the top of the line to its baseline
};

}  // namespace qv::app_ui
