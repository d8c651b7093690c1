/*
 * Runs the menu frame by frame. ShowLanguageButton collects the input since the last frame, lets
 * the open panel or the icon row answer it, shows the resulting picture as a badge over the frame,
 * and tells Input which area and state the next events meet. The hooks that feed Input go in once,
 * when language and art are there. A window event sets a flag and wakes the game, and the next
 * frame then presents again.
 */
#include "port/menu/menu.h"

#include <SDL3/SDL_events.h>
#include <SDL3/SDL_video.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <iterator>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "gfx/present_state.h"
#include "gfx/sdl.h"
#include "hle/ddraw/present.h"
#include "hle/user32/gamepad.h"
#include "platform/host_process.h"
#include "port/build_settings.h"
#include "port/game/wake.h"
#include "port/game_art/game_art.h"
#include "port/input/app_input.h"
#include "port/language/language_in_use.h"
#include "port/menu/host.h"
#include "port/menu/input.h"
#include "port/texts/ui_text.h"
#include "port/ui/clicks.h"
#include "port/ui/icon_row.h"
#include "port/worker.h"

namespace qv::menu {
namespace {

namespace gfx = recomp::gfx;
using app_ui::Picture;

// The icon row.

constexpr int kGearSide = 40, kGearGap = 8;
constexpr int kRowMargin = 4;  // to the frame's edges
constexpr int kNoIcon = -1;

struct Icon {
  const char* glyph;
  const char* tip;
  const char* after_tip;
  void (*action)();
};
constexpr Icon kIcons[] = {
    {"☕", "Support the project", "", [] { OpenPage(Build().support_url); }},
    {"⚙", "Settings", " Kestrune", ShowSettings},
};

class Row {
 public:
  // With the tooltip of that icon.
  const Picture& Draw(int under) {
    // The picture is redrawn in place, so its address stays the same; `version_` is what tells
    // Badge of a new drawing.
    if (!picture_.empty() && under == under_) return picture_;
    std::vector<std::string> glyphs;
    for (const Icon& icon : kIcons) glyphs.push_back(icon.glyph);
    std::string tip;
    if (under != kNoIcon) tip.append(TrIn(UiLang(), kIcons[under].tip)) += kIcons[under].after_tip;
    picture_ = app_ui::IconRow(glyphs, kGearSide, kGearGap, tip, under, UiLang(), &icons_x_);
    under_ = under;
    ++version_;
    return picture_;
  }
  uint64_t version() const { return version_; }

  // At a pixel of the picture.
  int IconAt(FramePoint at) const {
    // With a pitch of 48, x = 50 leaves a remainder of 2 and is icon 1, while x = 43 lies in the
    // gap after icon 0. The rectangle has to be asked first, as it rules out a negative x.
    constexpr int kPitch = kGearSide + kGearGap;
    const int x = at.x - icons_x_;
    const bool hit = gfx::Rect{0, 0, std::ssize(kIcons) * kPitch, kGearSide}.Holds(x, at.y);
    return hit && x % kPitch < kGearSide ? x / kPitch : kNoIcon;
  }

 private:
  Picture picture_;
  int icons_x_ = 0;
  int under_ = kNoIcon;
  uint64_t version_ = 0;
};

// The presentation's badge, which the random map screens use at other times. Both operations tell
// whether the frame has to be presented again.
class Badge {
 public:
  // Hands the pixels over only if something differs: the address tells the row from the panel, the
  // version a redrawing of either, the density a new scale. The position is set each time, but a
  // move alone does not count as a change.
  bool Show(const Picture& picture, uint64_t version, float density, FramePoint at) {
    const bool changed = &picture != shown_ || version != version_ || density != density_;
    if (changed) {
      gfx::SetPresentBadgeDense(picture.argb.data(), picture.w, picture.h, density);
    }
    gfx::SetPresentBadgePos(at.x, at.y, true);
    shown_ = &picture;
    version_ = version;
    density_ = density;
    area_ = {at.x, at.y, at.x + InFrame(picture.w, density), at.y + InFrame(picture.h, density)};
    return changed;
  }

  // Forgetting the picture makes the next Show hand it over again, since other screens may have
  // used the badge meanwhile. If nothing of the menu's is shown, the badge is left as it is, for
  // it may be theirs.
  bool Hide() {
    if (!std::exchange(shown_, nullptr)) return false;
    gfx::SetPresentBadgePos(0, 0, false);
    area_ = {};
    return true;
  }

  const gfx::Rect& area() const { return area_; }
  FramePoint ToPicture(FramePoint at) const {
    const auto in_picture = [this](int offset) {
      // Takes the middle of the frame pixel: at density 1.5, offset 3 becomes floor(5.25) = 5.
      // Rounding down rather than towards zero keeps a point just left of the badge outside:
      // offset -1 gives -1, not 0.
      return static_cast<int>(std::floor((static_cast<float>(offset) + 0.5f) * density_));
    };
    return {in_picture(at.x - area_.left), in_picture(at.y - area_.top)};
  }

 private:
  const Picture* shown_ = nullptr;
  uint64_t version_ = 0;
  float density_ = 1;  // picture pixels to a frame pixel
  gfx::Rect area_;
};

struct Menu {
  bool hooked = false;
  bool was_shown = false;  // at any time
  Input input;
  Row row;
  Badge badge;
};

// SDL calls its watches on any thread, and from inside its other functions: this is all they share.
std::atomic<bool> g_resized = false;

// Events.

bool OnInput(const SDL_Event& event) {
  return Lasting<Menu>().input.Take(event);
}

// What is taken here never reaches the input chain, which would wake the game.
bool PadEvent(const SDL_Event& event) {
  // As a taken event does not wake the game, the redraw has to be requested here, or the menu's
  // answer would wait for something else to cause a frame.
  if (!OfferToScreens(event, OnInput)) return false;
  RequestRedraw();
  return true;
}

void LogWindowSize(const char* reason, SDL_Window* window) {
  int w = 0, h = 0;
  if (window) SDL_GetWindowSizeInPixels(window, &w, &h);
  const SDL_DisplayMode* const screen = SDL_GetCurrentDisplayMode(SDL_GetPrimaryDisplay());
  std::fprintf(stderr, "qv: window %dx%d, screen %dx%d (%s)\n", w, h, screen ? screen->w : 0,
               screen ? screen->h : 0, reason);
}

bool OnWindowEvent(void*, SDL_Event* event) {
  switch (event->type) {
    case SDL_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
      LogWindowSize("changed", SDL_GetWindowFromID(event->window.windowID));
      [[fallthrough]];
    case SDL_EVENT_WINDOW_RESIZED:
    case SDL_EVENT_WINDOW_ENTER_FULLSCREEN:
    case SDL_EVENT_WINDOW_LEAVE_FULLSCREEN:
      // Only the first event of a burst wakes the game; the flag stays set until a frame clears
      // it.
      if (!g_resized.exchange(true)) WakeGame(event->window.windowID, 0);
  }
  return true;
}

void InstallHooks() {
  SetMenuInputHook(OnInput);
  recomp::SetPadEventHook(PadEvent);
  SDL_AddEventWatch(OnWindowEvent, nullptr);
  LogWindowSize("at the start", recomp::gfx::FirstWindow());
}

// A frame.

void OpenPanelForTest() {
  const std::string name = recomp::platform::Variable("QV_TEST_SETTINGS");
  if (name == "gamepad") {
    ShowGamepad();
  } else if (name == "whatsnew") {
    ShowWhatsNew();
  } else if (name == "update") {
    CheckForUpdates();
    ShowUpdate();
  } else if (!name.empty()) {
    ShowSettings();
  }
}

void AnswerInPanel(Host& host, const Input::Pending& input, const Badge& badge) {
  app_ui::Panel& panel = host.panel();
  // Escape first undoes what the panel itself can step back from. If there is nothing, the panel
  // closes and the rest of the input is dropped.
  if (input.back && !panel.Back()) return host.Close();
  // Press, drag and click are answered in the order in which they happened, so a quick drag that
  // fits between two frames still works.
  if (input.press) panel.Press(badge.ToPicture(*input.press).x, badge.ToPicture(*input.press).y);
  if (input.drag) panel.Drag(badge.ToPicture(*input.drag).x);
  if (!input.click) return;
  const FramePoint at = badge.ToPicture(*input.click);
  if (panel.holding()) {
    // The end of a drag is no click on whatever the pointer has strayed to.
    panel.Release();
    panel.Back();
  } else if (!panel.Click(at.x, at.y, input.right_click)) {
    host.Close();
  }
}

int IconAt(const Menu& menu, std::optional<FramePoint> at) {
  if (!at || !menu.badge.area().Holds(at->x, at->y)) return kNoIcon;
  return menu.row.IconAt(menu.badge.ToPicture(*at));
}

// Its rows are centred, so that they stay where they are when a list opens, if there is room.
bool ShowPanel(Host& host, Badge& badge, int y) {
  const Picture& picture = host.Draw();
  const gfx::Presentation frame = gfx::LastPresentation();
  const float density = FittingDensity(picture.w, picture.h);
  const int w = InFrame(picture.w, density), h = InFrame(picture.h, density);
  const int base = InFrame(host.panel().base_height(), density);
  FramePoint at = {0, y};
  if (frame.src_w > 0 && frame.src_h > 0) {
    at.x = std::max(frame.src_w - w, 0) / 2;
    // With a frame 600 high and a base of 400, y is 100. If an open list makes the picture 550
    // high, y goes up to 50 so that it fits, and a picture higher than the frame starts at 0.
    at.y = std::max(0, std::min((frame.src_h - base) / 2, frame.src_h - h));
  }
  return badge.Show(picture, host.panel().version(), density, at);
}

bool ShowRow(Menu& menu, int under, int x, int y) {
  const Picture& picture = menu.row.Draw(under);
  const int frame_w = gfx::LastPresentation().src_w;
  // `x` is the right edge asked for. In a frame 800 wide, a picture of 100 with x = 799 would
  // start at 699, but the margin limits it to 696. Too wide a picture keeps its left margin
  // instead.
  const int left = std::min(x - picture.w, (frame_w > 0 ? frame_w - picture.w : x) - kRowMargin);
  return menu.badge.Show(picture, menu.row.version(), 1, {std::max(left, kRowMargin), y});
}

// What a click where the last one was would meet: the panel, and a widget of it. The icons stay.
std::pair<gfx::Rect, gfx::Rect> UnderLastClick(const Menu& menu, const Host& host) {
  if (!host.open()) return {};
  const FramePoint at = menu.badge.ToPicture(Lasting<Clicks>().last());
  return {menu.badge.area(), host.panel().WidgetAt(at.x, at.y)};
}

bool AnswerAndShow(Menu& menu, Host& host, const Input::Pending& input, int x, int y) {
  // Has to be read before the input is answered and the badge placed, as both can change it. If
  // the last click's place then holds another panel or widget, the clicks are told of new buttons,
  // so that the second half of a double click does not work one the player has not seen.
  const auto before = UnderLastClick(menu, host);
  int under = kNoIcon;
  if (host.open()) {
    AnswerInPanel(host, input, menu.badge);
  } else {
    under = IconAt(menu, menu.input.RestingPointer());
    // The action may open a panel, which is why `open()` is asked again below: the panel then
    // shows in this same frame.
    if (const int icon = IconAt(menu, input.click); icon != kNoIcon) kIcons[icon].action();
  }
  if (!std::exchange(menu.was_shown, true)) OpenPanelForTest();
  const bool changed = host.open() ? ShowPanel(host, menu.badge, y) : ShowRow(menu, under, x, y);
  if (UnderLastClick(menu, host) != before) {
    Lasting<Clicks>().NoteNewButtons();
    host.panel().Release();
  }
  return changed;
}

}  // namespace
}  // namespace qv::menu

void qv::ShowLanguageButton(bool shown, int x, int y) {
  using namespace menu;
  Menu& state = Lasting<Menu>();
  Host& host = TheHost();
  // Once they are there, the language and the art stay.
  if (!state.hooked) {
    // Tried again on each call until both are there; no input reaches the menu before that.
    if (LanguageInUse().lang.empty() || !DialogArt()) return;
    state.hooked = true;
    InstallHooks();
  }

  // Taken even while the menu is hidden, so that old clicks are not answered when it comes back.
  const Input::Pending input = state.input.TakePending();
  if (!shown) host.Close();
  const bool changed = shown ? AnswerAndShow(state, host, input, x, y) : state.badge.Hide();
  // Comes after the drawing, since the next events aim at what is on screen now. When hidden, the
  // area is empty and the panel closed, so new presses go to the game.
  state.input.SetShown(state.badge.area(), host.open());
  // The exchange stands first so that the flag is cleared even if `changed` is true; left set, it
  // would keep the next resize from waking the game.
  if (g_resized.exchange(false) || changed) recomp::hle::PresentAgain();
}
