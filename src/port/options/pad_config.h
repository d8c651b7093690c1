// What the player has made of the gamepad: an action for each button, and the sticks' speeds. Every
// change goes to the window layer and into the file at once. For one thread at a time.
//
// Buttons are numbered as recomp::PadButton. A number out of range is ignored, and its name empty.
#pragma once

#include <string>

namespace qv {

// The file's lines over the defaults. Loading writes nothing.
void LoadPadConfig(const std::string& path);

// Whose labels the buttons have: 0 PlayStation, 1 Xbox, 2 Switch. Until the player chooses, it is
// that of the first pad that is connected.
int PadStyle();
const char* PadStyleId(int style);
const char* PadStyleName(int style);

const char* PadButtonId(int button);
const char* PadButtonName(int button, const std::string& lang);

int PadActionCount();
const char* PadActionId(int action);
const char* PadActionName(int action, const std::string& lang);

int PadBinding(int button);  // its action
void SetPadBinding(int button, int action);

inline constexpr float kPointerMin = 0.25f, kPointerMax = 3;
float PadPointerSpeed();
void SetPadPointerSpeed(float factor);

inline constexpr float kScrollMin = 0.1f, kScrollMax = 1;
float PadScrollSpeed();
void SetPadScrollSpeed(float factor);

void ResetPadConfig();           // the default actions and speeds; the style stays
void ApplyPadPreset(int style);  // that style and the default actions; the speeds stay

}  // namespace qv
