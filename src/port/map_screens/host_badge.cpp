// Where the buttons or the panel lie in the frame, and the input that lands on them.
#include <SDL3/SDL_keyboard.h>

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/ascii.h"
#include "gfx/present_state.h"
#include "hle/user32/input.h"
#include "port/game/wake.h"
#include "port/map_screens/host.h"
#include "port/ui/clicks.h"
#include "port/worker.h"

namespace qv {
namespace {

namespace gfx = recomp::gfx;
using gfx::Rect;
using random_map::Panel;

constexpr int kButtonsIndent = 8, kButtonsGap = 6;

// Output pixels to a frame pixel.
float ScaleOf(const gfx::Presentation& frame) {
  // Before a frame has been presented there is no width to divide by, so the scale is 1. A frame
  // 800 wide shown 1600 wide gives 2.
  if (frame.src_w < 1 || frame.rect.empty()) return 1;
  return static_cast<float>(frame.rect.width()) / static_cast<float>(frame.src_w);
}

// Below the dialog, else above it, else on it.
int ButtonsTop(const Rect& dialog, int height, int frame_h) {
  // With a height of 40 and a frame of 600, a dialog ending at 500 puts the buttons at 506. One
  // from 100 to 580 has no room below, so they go to 54; one from 20 to 580 has none above either,
  // and they go to 532, on the dialog.
  if (dialog.bottom + kButtonsGap + height <= frame_h) return dialog.bottom + kButtonsGap;
  const int above = dialog.top - kButtonsGap - height;
  return above >= 0 ? above : dialog.bottom - height - kButtonsIndent;
}

// With text input active a digit comes twice, as a key and as text. PanelInput skips the key then,
// or the digit would be entered two times.
bool ArrivesAsText(char key, SDL_WindowID id) {
  SDL_Window* const window = SDL_GetWindowFromID(id);
  return ascii::IsDigit(key) && window && SDL_TextInputActive(window);
}

}  // namespace

void MapScreens::Show(const Rect& dialog) {
  using enum ListButtons::Selection;
  const gfx::Presentation frame = gfx::LastPresentation();
  const ListButtons::Selection selection = selected_.empty() ? kNone
                                           : armed_at_       ? kRemoveArmed
                                                             : kMap;
  bool changed = false;
  const random_map::Canvas& picture =
      open_ ? panel_.Picture(&changed)
            : buttons_.ButtonPicture(panel_.look(), selection, pressed_, ScaleOf(frame), &changed);
  const random_map::Image& image = picture.image;

  const float drawn = open_ ? 1 : buttons_.density();
  const float density = FittingDensity(image.w, image.h, drawn);
  // Input multiplies by this to get from frame pixels back to the layout, so it must follow each
  // change of density.
  shrink_ = density / drawn;
  // The exchange has to run even when changed is already true, or density_ would keep an old
  // value.
  changed |= std::exchange(density_, density) != density;
  if (changed || badge_ != &picture) {
    gfx::SetPresentBadgeDense(image.argb.data(), image.w, image.h, density);
  }

  // Until a frame has been presented, the dialog's right and bottom edges stand in for the frame's
  // size.
  const int frame_w = frame.src_w > 0 ? frame.src_w : dialog.right;
  const int frame_h = frame.src_h > 0 ? frame.src_h : dialog.bottom;
  const int w = InFrame(image.w, density), h = InFrame(image.h, density);
  int x = open_ ? (dialog.left + dialog.right - w) / 2 : dialog.left + kButtonsIndent;
  int y = open_ ? (dialog.top + dialog.bottom - h) / 2 : ButtonsTop(dialog, h, frame_h);
  // The inner max keeps the upper bound from going below 0, which std::clamp does not allow. A
  // picture larger than the frame starts at 0.
  x = std::clamp(x, 0, std::max(frame_w - w, 0));
  y = std::clamp(y, 0, std::max(frame_h - h, 0));
  place_ = {x, y, x + w, y + h};
  gfx::SetPresentBadgePos(x, y, true);
  // Wakes the game only when the badge appears, not on each pass that shows it.
  if (!std::exchange(badge_, &picture)) WakeIdleGame();
  NoteButtons();
}

void MapScreens::NoteButtons() {
  const Scene scene = {badge_, panel_.mode(), panel_.choosing(), armed_at_.has_value()};
  // Clicks hears of new buttons only when the scene differs from the last one noted.
  if (std::exchange(scene_, scene) != scene) Lasting<Clicks>().NoteNewButtons();
}

void MapScreens::Hide() {
  // The menu shows its icons as the badge too.
  if (std::exchange(badge_, nullptr)) gfx::SetPresentBadgePos(0, 0, false);
  // The panel's settings and a running job are left alone; only what depends on the visible dialog
  // is dropped.
  open_ = remove_wanted_ = false;
  armed_at_.reset();
  pressed_ = ListButtons::kNoButton;
  NoteButtons();
}

bool MapScreens::Input(const SDL_Event& event, FramePoint pointer) {
  if (!badge_) return false;
  const bool inside = place_.Holds(pointer.x, pointer.y);
  const auto in_layout = [&](int offset) {
    // Takes the middle of the frame pixel: offset 3 with a shrink_ of 1.5 gives 5.25, so 5.
    // Outside the badge both coordinates are -1.
    return inside ? static_cast<int>((static_cast<float>(offset) + 0.5f) * shrink_) : -1;
  };
  const int x = in_layout(pointer.x - place_.left), y = in_layout(pointer.y - place_.top);
  if (open_) return PanelInput(event, x, y);
  // The type is checked first because event.button is valid only for button events. Everything
  // else goes on to the dialog.
  return (event.type == SDL_EVENT_MOUSE_BUTTON_DOWN || event.type == SDL_EVENT_MOUSE_BUTTON_UP) &&
         ButtonsInput(event.button, x, y);
}

// Takes all but motions, so that the dialog below cannot be used.
bool MapScreens::PanelInput(const SDL_Event& event, int x, int y) {
  const auto note = [&](Panel::Action action) {
    // The action waits for the next pass, so an event that leads to nothing must not wipe one
    // noted before it.
    if (action != Panel::kNone) action_ = action;
  };
  switch (event.type) {
    case SDL_EVENT_KEY_DOWN:
      if (const auto key = static_cast<char>(recomp::CharacterTyped(event.key));
          !ArrivesAsText(key, event.key.windowID)) {
        note(panel_.Key(key));
      }
      return true;
    case SDL_EVENT_TEXT_INPUT:
      for (const char c : std::string_view(event.text.text)) {
        if (ascii::IsDigit(c)) panel_.Key(c);
      }
      return true;
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
      if (const bool right = event.button.button == SDL_BUTTON_RIGHT;
          x >= 0 && (right || event.button.button == SDL_BUTTON_LEFT) &&
          Lasting<Clicks>().Count()) {
        note(panel_.Click(x, y, right));
        NoteButtons();  // the next click may come before the next frame
      }
      return true;
    case SDL_EVENT_MOUSE_WHEEL:
      if (panel_.Wheel(x, y, static_cast<int>(event.wheel.y))) WakeIdleGame();
      return true;
    default:
      return event.type == SDL_EVENT_KEY_UP || event.type == SDL_EVENT_MOUSE_BUTTON_UP;
  }
}

// A button acts when it is let go where it was pressed.
bool MapScreens::ButtonsInput(const SDL_MouseButtonEvent& event, int x, int y) {
  if (event.button != SDL_BUTTON_LEFT) return false;
  const ListButtons::Button button = buttons_.ButtonAt(x, y);
  if (event.type == SDL_EVENT_MOUSE_BUTTON_DOWN) {
    if (button == ListButtons::kNoButton) return false;
    pressed_ = button;
  } else {
    // A release without a press on our buttons belongs to the dialog. After such a press the
    // release is taken wherever it lands, but it leads to a wish only on the same button.
    if (pressed_ == ListButtons::kNoButton) return false;
    if (std::exchange(pressed_, ListButtons::kNoButton) == button && Lasting<Clicks>().Count()) {
      open_wanted_ |= button == ListButtons::kOpenButton;
      edit_wanted_ |= button == ListButtons::kEditButton;
      remove_wanted_ |= button == ListButtons::kRemoveButton;
    }
  }
  // Both the press and the release change how the buttons look, so a new frame is needed.
  WakeIdleGame();
  return true;
}

}  // namespace qv
