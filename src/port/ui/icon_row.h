// A row of square buttons with a symbol on each, to lay over the game's frame.
#pragma once

#include <string>
#include <vector>

#include "game_data/image.h"

namespace qv::app_ui {

// The `tip`, unless it is empty, is shown below the icon `under` and ends where that ends. It may
// make the picture wider to the left: `row_x` gets the column of the first icon.
random_map::Image IconRow(const std::vector<std::string>& glyphs, int side, int gap,
                          const std::string& tip, int under, const std::string& lang, int* row_x);

}  // namespace qv::app_ui
