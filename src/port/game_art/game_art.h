// The game's own fonts and pictures, for all screens of ours. The first request starts reading them
// in the background; until they are there, and for a piece that the game lacks, the answer is null,
// so ask again with the next frame. What is given lasts as long as the process. For any thread.
#pragma once

#include "game_data/font.h"
#include "game_data/image.h"

namespace qv {

void StartLoading();

struct GameDialogArt {
  const random_map::Image* parchment = nullptr;
  const random_map::Image* dialog = nullptr;     // 800 x 600
  const random_map::Image* button_up = nullptr;  // both or neither
  const random_map::Image* button_down = nullptr;
};
const GameDialogArt* DialogArt();

inline constexpr int kTextFontSize = 16;
inline constexpr int kSmallestButtonFont = 20, kLargestButtonFont = 36, kButtonFontStep = 2;
const random_map::Font* GameFont(int size);

// Of the adventure screen in its layout for 1280 pixels.
const random_map::Image* AdventureRightBorder();
const random_map::Image* AdventureTopStrip();

}  // namespace qv
