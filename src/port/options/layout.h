// Which of the game's three screen layouts the player chose last, by its width: 800, 1024 or 1280.
// For any thread.
#pragma once

#include <string>

namespace qv {

// The choice saved in that file of the folder, else `fallback`, becomes QV_LAYOUT, unless that is
// set.
void LoadLayout(const std::string& data_dir, const std::string& fallback, const std::string& file);

int CurrentLayout();
// For the next start; the caller switches the running game. Nothing is written before LoadLayout.
void SaveLayout(int width);

// The choice is kept in another file of the folder from now on. Gives what that holds.
int UseLayoutFile(const std::string& file, int fallback);

}  // namespace qv
