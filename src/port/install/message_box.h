// Message boxes that the player sees on every desktop.
#pragma once

#include <SDL3/SDL_messagebox.h>

#include <string>

namespace qv::install {

// Does what SDL_ShowMessageBox does. Under Wayland SDL would ask a program that may be missing, and
// whose box may open behind a full screen: there it is a window of ours.
bool ShowMessageBox(const SDL_MessageBoxData* box, int* chosen);

// With nothing to choose.
void ShowMessage(SDL_MessageBoxFlags icon, const std::string& title, const std::string& text);

}  // namespace qv::install
