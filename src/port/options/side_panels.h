// What a wide screen shows beside the game's own screens: pictures ("wings") or black. For any
// thread.
#pragma once

#include <string>

namespace qv {

// The choice in force. Until one is applied: QV_SIDE_PANELS, else QV_BLACK_SIDE_PANELS, else the
// file, as they were at the first call.
bool BlackSidePanels();

// Holds at once, and is not saved.
void ApplySidePanels(bool black);
// True once after a choice was applied: the sides are to be painted anew.
bool TakeSidePanelsChange();

// The file that holds the choice: QV_SIDE_PANELS_FILE, or empty.
std::string SidePanelsPath();

bool ReadBlackSidePanels(const std::string& path);
// False when it could not be written.
bool SaveBlackSidePanels(bool on);

}  // namespace qv
