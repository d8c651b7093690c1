// What a wide screen shows beside the game's own screens: pictures ("wings") or black.
#pragma once

#include <string>

namespace qv {

// The file that holds the choice: QV_SIDE_PANELS_FILE, or empty.
std::string SidePanelsPath();

// False when it could not be written.
bool SaveBlackSidePanels(bool on);

}  // namespace qv
