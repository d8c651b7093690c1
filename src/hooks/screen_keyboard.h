// Keeps the system's on-screen keyboard up while a text field waits for typing, be it the game's or
// one of the random map panel.
#pragma once

#include <cstdint>

namespace recomp::gen {

// Looks ten times a second at most, and only where there is such a keyboard or QV_SCREEN_KEYBOARD
// is set.
void KeepScreenKeyboard();

// The visible text field with the focus, at or under the window; or 0.
uint32_t FocusedTextEdit(uint32_t window);

}  // namespace recomp::gen
