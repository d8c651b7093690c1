// The speeds of the gamepad's sticks, and what each of its buttons does.
#include <algorithm>
#include <string>

#include "hle/user32/gamepad.h"
#include "port/menu/host.h"
#include "port/options/pad_config.h"

namespace qv::menu {
namespace {

using app_ui::Ui;

constexpr int kWidth = 780;
// The grid pairs button `row` with `row + kRows`, so it needs an even count: the halving would
// drop the last button of an odd one.
constexpr int kButtons = static_cast<int>(recomp::PadButton::Count), kRows = kButtons / 2;

// Going back adds count - 1 instead of subtracting 1, which keeps the remainder from turning
// negative: with 5 actions, binding 0 steps back to (0 + 4) % 5 = 4, and 4 steps forward to 0.
void StepBinding(int button, bool backwards) {
  const int count = PadActionCount();
  SetPadBinding(button, (PadBinding(button) + (backwards ? count - 1 : 1)) % count);
}

// Two columns of a name and a box. No lists open here, so that a gamepad can work them.
void ButtonGrid(Ui& ui) {
  constexpr int kNarrowestName = 40, kAfterName = 12, kColumnGap = 16, kInset = 4, kRowGap = 4;
  // The widest name in the current language sets where the boxes of both columns start, so they
  // line up.
  int name_w = kNarrowestName;
  for (int button = 0; button < kButtons; ++button) {
    name_w = std::max(name_w, ui.TextWidth(PadButtonName(button, ui.lang())) + kAfterName);
  }
  const int cell_w = (ui.right() - ui.left() - kColumnGap) / 2;
  const int cell_h = ui.LineHeight() + 2 * kInset;
  for (int row = 0; row < kRows; ++row) {
    for (const int button : {row, row + kRows}) {
      // The integer division gives 0 for the left column and 1 for the right one.
      const int x = ui.left() + button / kRows * (cell_w + kColumnGap);
      ui.Text(x, ui.y + kInset, PadButtonName(button, ui.lang()));
      // The action runs after this loop has ended, so it holds its own copy of `button`. A right
      // click steps backwards.
      ui.Box({x + name_w, ui.y, x + cell_w, ui.y + cell_h},
             PadActionName(PadBinding(button), ui.lang()), /*arrow=*/true,
             [button](bool right) { StepBinding(button, right); });
    }
    // Only now does `y` move on, because both cells of a row share it.
    ui.Gap(cell_h + kRowGap);
  }
  ui.Gap(kRowGap);
}

void LayOutGamepad(Ui& ui) {
  ui.Close(ShowSettings);
  ui.Title(std::string(ui.T("Gamepad")) + " — " + PadStyleName(PadStyle()));
  ui.Slider(ui.T("Pointer speed (left stick)"), PadPointerSpeed(), kPointerMin, kPointerMax,
            SetPadPointerSpeed);
  ui.Slider(ui.T("Map scrolling speed (right stick)"), PadScrollSpeed(), kScrollMin, kScrollMax,
            SetPadScrollSpeed);
  ui.Text(ui.left(), ui.y, ui.T("Buttons"), random_map::kGold, app_ui::kButtonSize);
  ui.Gap(ui.LineHeight(app_ui::kButtonSize) + 6);
  ButtonGrid(ui);
  ui.Paragraph(ui.T("With a gamepad: click presses or takes a list's next item, right-click its "
                    "previous one, Esc closes."),
               /*centred=*/false);
  ui.Dropdown("preset", ui.T("Preset"), {PadStyleName(0), PadStyleName(1), PadStyleName(2)},
              PadStyle(), ApplyPadPreset);
  ui.Buttons({{ui.T("Reset to the defaults"), ResetPadConfig}});
}

}  // namespace

void ShowGamepad() {
  TheHost().Open(kWidth, LayOutGamepad);
}

}  // namespace qv::menu
