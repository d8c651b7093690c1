/*
 * Holds the gamepad settings as positions in three fixed tables, while the file holds the ids of
 * their rows. LoadPadConfig comes first: it sets the path, fills in the defaults, lays the file
 * over them and passes the result to the runtime. The setters change g_config, apply it as a whole
 * and write the whole file again.
 */
#include "port/options/pad_config.h"

#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_mouse.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <optional>
#include <string_view>

#include "base/format.h"
#include "gfx/sdl.h"
#include "hle/user32/gamepad.h"
#include "port/small_files.h"
#include "port/texts/ui_text.h"

namespace qv {
namespace {

// The ids in these tables are the words of the file.

struct Style {
  const char *id, *name;
};
constexpr Style kStyles[] = {{"ps", "PlayStation"}, {"xbox", "Xbox"}, {"switch", "Switch"}};
// Positions in kStyles; the two have to stay in step.
constexpr int kPlayStation = 0, kXbox = 1, kSwitch = 2;

struct Button {
  const char* id;
  const char *ps, *xbox;  // labels; null for the next one
  const char* sw;         // a phrase
  // The id of the action that the button has by default.
  const char* preset;
};
// clang-format off
constexpr Button kButtons[] = {
    {"A",     "✕",       "A",     "A",       "click"},
    {"B",     "○",       "B",     "B",       "esc"},
    {"X",     "□",       "X",     "X",       "spell"},
    {"Y",     "△",       "Y",     "Y",       "wait"},
    {"L",     "L1",      "LB",    "L",       "hero"},
    {"R",     "R1",      "RB",    "R",       "defend"},
    {"ZL",    "L2",      "LT",    "ZL",      "rclick"},
    {"ZR",    "R2",      "RT",    "ZR",      "enter"},
    {"Up",    nullptr,   nullptr, "D-pad ↑", "town"},
    {"Down",  nullptr,   nullptr, "D-pad ↓", "sleep"},
    {"Left",  nullptr,   nullptr, "D-pad ←", "pgup"},
    {"Right", nullptr,   nullptr, "D-pad →", "pgdn"},
    {"Plus",  "Options", "Menu",  "+",       "endturn"},
    {"Minus", "Share",   "View",  "−",       "ctrl"},
    {"L3",    "L3",      "LS",    "L3",      "shift"},
    {"R3",    "R3",      "RS",    "R3",      "home"},
};
// clang-format on
constexpr int kButtonCount = std::ssize(kButtons);
// Apply turns a row number into a PadButton, so the rows have to follow the order of that enum.
// This checks just their number.
static_assert(kButtonCount == static_cast<int>(recomp::PadButton::Count));

struct Action {
  const char *id, *en;
  recomp::PadAction does;
};
// "none" has to stay in row 0, which stands for a missing binding. The other rows may move, since
// the file stores ids and not positions.
constexpr Action kActions[] = {
    {"none", "Nothing", {}},
    {"click", "Click (left button)", {.mouse = SDL_BUTTON_LEFT}},
    {"rclick", "Right-click (information)", {.mouse = SDL_BUTTON_RIGHT}},
    {"esc", "Cancel, close (Esc)", {.key = SDL_SCANCODE_ESCAPE}},
    {"enter", "Move the army / OK (Enter)", {.key = SDL_SCANCODE_RETURN}},
    {"spell", "Cast a spell (C)", {.key = SDL_SCANCODE_C}},
    {"wait", "Wait / wake the hero (W)", {.key = SDL_SCANCODE_W}},
    {"defend", "Defend / dig (D)", {.key = SDL_SCANCODE_D}},
    {"hero", "Next hero (H)", {.key = SDL_SCANCODE_H}},
    {"town", "Next town (T)", {.key = SDL_SCANCODE_T}},
    {"sleep", "The hero sleeps (Z)", {.key = SDL_SCANCODE_Z}},
    {"pgup", "Page Up (lists, spell tabs)", {.key = SDL_SCANCODE_PAGEUP}},
    {"pgdn", "Page Down (lists, spell tabs)", {.key = SDL_SCANCODE_PAGEDOWN}},
    {"endturn", "End the turn (E)", {.key = SDL_SCANCODE_E}},
    {"save", "Save the game (Alt+S)", {.key = SDL_SCANCODE_S, .mod = SDL_SCANCODE_LALT}},
    {"home", "Centre on the hero (Home)", {.key = SDL_SCANCODE_HOME}},
    {"shift", "Shift (held)", {.key = SDL_SCANCODE_LSHIFT}},
    {"ctrl", "Ctrl (held)", {.key = SDL_SCANCODE_LCTRL}},
};

// Guards the positions that come in through the public functions.
bool Has(const auto& table, int index) {
  return index >= 0 && index < std::ssize(table);
}

std::optional<int> IndexOf(const auto& table, std::string_view id) {
  for (int index = 0; Has(table, index); ++index) {
    if (id == table[index].id) return index;
  }
  return std::nullopt;
}

using Bindings = std::array<int, kButtonCount>;

struct Config {
  // Empty while the player has chosen none; the labels then follow the connected gamepad.
  std::optional<int> style;
  float pointer = 1, scroll = 1;
  Bindings bindings{};
};

std::string g_path;
Config g_config;

Bindings DefaultBindings() {
  Bindings bindings{};
  std::ranges::transform(kButtons, bindings.begin(), [](const Button& button) {
    // A preset that names no action would bind the button to "none".
    return IndexOf(kActions, button.preset).value_or(0);
  });
  return bindings;
}

// What is not a number becomes the least.
float Within(float value, float least, float most) {
  // A comparison with NaN is false, which leads to `least`.
  return value >= least ? std::min(value, most) : least;
}

// Takes one "key=value". Unknown keys and ids change nothing, so the defaults stand, and a later
// line for the same key wins. Spaces are not trimmed: "A = esc" matches no button.
void ReadLine(const std::string& line) {
  const size_t equals = line.find('=');
  if (equals == line.npos) return;
  const std::string key = line.substr(0, equals), value = line.substr(equals + 1);
  // Text without a number gives 0, which Within then brings into the range.
  const float number = std::strtof(value.c_str(), nullptr);
  if (key == "style") {
    if (const auto style = IndexOf(kStyles, value)) g_config.style = style;
  } else if (key == "pointer") {
    g_config.pointer = Within(number, kPointerMin, kPointerMax);
  } else if (key == "scroll") {
    g_config.scroll = Within(number, kScrollMin, kScrollMax);
  } else if (const auto button = IndexOf(kButtons, key)) {
    if (const auto action = IndexOf(kActions, value)) g_config.bindings[*button] = *action;
  }
}

void ReadLines(std::string_view text) {
  constexpr size_t kLongestLine = 127;  // a longer one counts as several
  // The length is given because the zero byte would otherwise end the literal.
  constexpr std::string_view kEnds("\r\n\0", 3);
  while (!text.empty()) {
    std::string_view line = text.substr(0, kLongestLine);
    // Takes up to and including the line break, or 127 characters if there is none among them. At
    // least one character goes each time, so the loop ends.
    if (const size_t end = line.find('\n'); end != line.npos) line = line.substr(0, end + 1);
    text.remove_prefix(line.size());
    // "A=esc\r\n" is passed on as "A=esc".
    ReadLine(std::string(line.substr(0, line.find_first_of(kEnds))));
  }
}

std::string Lines() {
  using recomp::FormatText;
  // Without a chosen style the line is left out, so the next start goes on following the connected
  // gamepad.
  std::string text = g_config.style ? FormatText("style=%s\n", PadStyleId(*g_config.style)) : "";
  // Speeds keep two decimals in the file: 1 is written as 1.00.
  text += FormatText("pointer=%.2f\nscroll=%.2f\n", g_config.pointer, g_config.scroll);
  for (int button = 0; button < kButtonCount; ++button) {
    text += FormatText("%s=%s\n", PadButtonId(button), PadActionId(PadBinding(button)));
  }
  return text;
}

void Apply() {
  recomp::SetPadEnabled(true);
  recomp::SetPadPointerSpeed(g_config.pointer);
  recomp::SetPadScrollSpeed(g_config.scroll);
  // Sets the buttons bound to "none" too, which clears what they did before.
  for (int button = 0; button < kButtonCount; ++button) {
    recomp::SetPadAction(static_cast<recomp::PadButton>(button), kActions[PadBinding(button)].does);
  }
}

void ApplyAndSave() {
  // Applied before saving, so the change holds for this run even if the file cannot be written.
  Apply();
  SaveSetting(g_path, Lines());
}

int ConnectedStyle() {
  int count = 0;
  // SDL leaves the freeing of this array to the caller, so the wrapper holds it. The count is
  // tested before the first entry is read.
  const recomp::gfx::SdlArray<SDL_JoystickID> pads(SDL_GetGamepads(&count));
  const SDL_GamepadType type =
      count > 0 ? SDL_GetGamepadTypeForID(pads[0]) : SDL_GAMEPAD_TYPE_UNKNOWN;
  switch (type) {
    case SDL_GAMEPAD_TYPE_PS3:
    case SDL_GAMEPAD_TYPE_PS4:
    case SDL_GAMEPAD_TYPE_PS5:
      return kPlayStation;
    case SDL_GAMEPAD_TYPE_NINTENDO_SWITCH_PRO:
    case SDL_GAMEPAD_TYPE_NINTENDO_SWITCH_JOYCON_LEFT:
    case SDL_GAMEPAD_TYPE_NINTENDO_SWITCH_JOYCON_RIGHT:
    case SDL_GAMEPAD_TYPE_NINTENDO_SWITCH_JOYCON_PAIR:
      return kSwitch;
    // With no gamepad, or one of another kind, the Xbox labels are used.
    default:
      return kXbox;
  }
}

}  // namespace

void LoadPadConfig(const std::string& path) {
  g_path = path;
  g_config = {};
  // The defaults go in before the file is read, as it may lack some buttons. Loading does not
  // write the file.
  g_config.bindings = DefaultBindings();
  ReadLines(ReadFile(path));
  Apply();
}

int PadStyle() {
  return g_config.style ? *g_config.style : ConnectedStyle();
}

const char* PadStyleId(int style) {
  return Has(kStyles, style) ? kStyles[style].id : "";
}

const char* PadStyleName(int style) {
  // An unknown style gets the name of the last one, while PadStyleId gives an empty text.
  return kStyles[Has(kStyles, style) ? style : kSwitch].name;
}

const char* PadButtonId(int button) {
  return Has(kButtons, button) ? kButtons[button].id : "";
}

const char* PadButtonName(int button, const std::string& lang) {
  if (!Has(kButtons, button)) return "";
  const Button& labels = kButtons[button];
  const int style = PadStyle();
  // A null label falls through to the phrase: "Up" is "D-pad ↑" in each style, while "A" is "✕",
  // "A" or "A". Just the phrases go through translation.
  if (style == kPlayStation && labels.ps) return labels.ps;
  if (style == kXbox && labels.xbox) return labels.xbox;
  return TrIn(lang, labels.sw);
}

int PadActionCount() {
  return std::ssize(kActions);
}

const char* PadActionId(int action) {
  return Has(kActions, action) ? kActions[action].id : "";
}

const char* PadActionName(int action, const std::string& lang) {
  return Has(kActions, action) ? TrIn(lang, kActions[action].en) : "";
}

int PadBinding(int button) {
  // An unknown button counts as bound to row 0, "none".
  return Has(kButtons, button) ? g_config.bindings[button] : 0;
}

void SetPadBinding(int button, int action) {
  // A bad position changes nothing and writes nothing.
  if (!Has(kButtons, button) || !Has(kActions, action)) return;
  g_config.bindings[button] = action;
  ApplyAndSave();
  std::fprintf(stderr, "qv: gamepad %s: %s\n", PadButtonId(button), PadActionId(action));
}

float PadPointerSpeed() {
  return g_config.pointer;
}

void SetPadPointerSpeed(float factor) {
  g_config.pointer = Within(factor, kPointerMin, kPointerMax);
  ApplyAndSave();
}

float PadScrollSpeed() {
  return g_config.scroll;
}

void SetPadScrollSpeed(float factor) {
  g_config.scroll = Within(factor, kScrollMin, kScrollMax);
  ApplyAndSave();
}

void ResetPadConfig() {
  // The speeds are not named here, so they return to 1; the style is kept.
  g_config = {.style = g_config.style, .bindings = DefaultBindings()};
  ApplyAndSave();
  std::fprintf(stderr, "qv: gamepad reset\n");
}

void ApplyPadPreset(int style) {
  // Out-of-range styles go to the nearest end: 5 becomes 2, Switch. From here on the connected
  // gamepad no longer decides the labels. The default bindings are the same for each style, and
  // the speeds stay.
  g_config.style = std::clamp(style, kPlayStation, kSwitch);
  g_config.bindings = DefaultBindings();
  ApplyAndSave();
  std::fprintf(stderr, "qv: gamepad preset %s\n", PadStyleId(*g_config.style));
}

}  // namespace qv
