// The menu over an empty frame, on the software device, with the sample title's art. The test plays
// the game's loop and the player.
#pragma once

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <string>

#include "game_data/code_page.h"
#include "gfx/present_state.h"
#include "hle/ddraw/present.h"
#include "hle/user32/made_up_events.h"
#include "port/game_art/game_art.h"
#include "port/game_art/loader.h"
#include "port/input/app_input.h"
#include "port/language/game_archives.h"
#include "port/language/language_in_use.h"
#include "port/menu/host.h"
#include "port/menu/menu.h"
#include "port/options/filter.h"
#include "port/options/intro.h"
#include "port/options/pad_config.h"
#include "port/texts/ui_text.h"
#include "port/updates/test_repository.h"
#include "runtime/guest_process.h"

namespace qv::menu {

namespace gfx = recomp::gfx;
using recomp::platform::SetVariable;
using recomp::test::Contents;
using recomp::test::WaitUntil;

// TestRepository is a base and so is ready before the constructor body below uses `home`. It also
// holds the server that the update tests ask.
class MenuFixture : public testing::Test, protected TestRepository {
 protected:
  // The video driver must be named before SDL_Init. The files for settings are put under `home`,
  // which keeps a test away from the player's own.
  MenuFixture() {
    SDL_SetHint(SDL_HINT_VIDEO_DRIVER, "dummy");
    SDL_Init(SDL_INIT_VIDEO);
    SetVariable("QV_FILTER", "");
    SetVariable("QV_SIDE_PANELS_FILE", home / "side-panels.txt");
    LoadUiLanguageChoice(home.path());
    LoadSkipIntro(home / "skip_intro");
    LoadPadConfig(home / "gamepad.conf");
  }
  // Runs before the members are destroyed, so the pending show no longer points at the device when
  // that goes.
  ~MenuFixture() override { recomp::hle::SetPendingShow(nullptr); }

  // The sample has fonts for each code page, though not for each language.
  void InstallGame(const std::string& lang, bool with_art = true) {
    SetVariable("QV_LANG", lang);
    SetLanguageChoice(lang, home / "language");
    if (with_art) {
      const std::filesystem::path game = guest.game_dir();
      std::filesystem::copy(SAMPLE "/Data", game / "Data");
      if (const int code_page = random_map::CodePage(lang); code_page != random_map::kWestern) {
        const std::string code = code_page == random_map::kCyrillic ? "ru" : "pl";
        const std::string pack = SAMPLE "-packs/" + code + ".qvp";
        ASSERT_TRUE(SetGameLanguage({game, code, pack, {pack}}, nullptr));
      }
    }
    StartLoading();
    // Compares with >= so that a state ordered after kAllRead ends the wait too.
    ASSERT_TRUE(WaitUntil([] { return GameDataState() >= LoadState::kAllRead; }));
  }

  // A frame of w x h in a window of `scale` times that size.
  void SetScreen(int w, int h, int scale = 1) {
    recomp::hle::SetPendingShow(nullptr);
    device.reset();
    SDL_DestroyWindow(window);
    window = SDL_CreateWindow("", w * scale, h * scale, SDL_WINDOW_RESIZABLE);
    device = gfx::CreateDevice(gfx::Backend::Soft, window);
    device->ResetSwapChain(w, h, false);
    recomp::hle::SetPendingShow(device.get());
    device->PresentFront();
    scale_ = scale;
  }

  // The right end of the button is 14 pixels from the frame's edge: at 1010 in a frame 1024 wide.
  static void Frame(bool shown = true) {
    ShowLanguageButton(shown, gfx::LastPresentation().src_w - 14, 14);
  }
  static const auto& Badge() { return gfx::present_state::Pictures()[gfx::present_state::kBadge]; }

  // Searches from the back, so a text in an open list is found before the same text on the panel
  // beneath. A closed panel gives null even if its last layout has the text. The pointer holds
  // until the layout changes.
  static const app_ui::Ui::Label* Find(const std::string& text) {
    const auto& labels = TheHost().panel().layout().labels;
    const auto found =
        std::ranges::find(labels.rbegin(), labels.rend(), text, &app_ui::Ui::Label::text);
    return TheHost().open() && found != labels.rend() ? &*found : nullptr;
  }
  // Draws before each look, as the panel takes up a new state in a frame.
  static bool Await(const std::string& text) {
    return WaitUntil([&] { return Frame(), Find(text) != nullptr; });
  }

  // To a pixel of the badge, as a mouse does.
  void PointAt(int x, int y) const {
    // Aims at the middle of a pixel. With the badge at 922, density 1 and scale 2, pixel 60 is at
    // (922 + 60.5) * 2 = 1965 in the window. Pixels below 0 lie outside the badge.
    const auto in_window = [this](int origin, int pixel) {
      return (origin + (static_cast<float>(pixel) + 0.5f) / Badge().density) * scale_;
    };
    EXPECT_FALSE(OnAppInput(recomp::hle::user32::MotionEvent(
        0, {in_window(Badge().x, x), in_window(Badge().y, y)}, {})));
  }
  // True when the game does not get it. The player has looked first, for a second.
  static bool Button(bool down, uint8_t button = SDL_BUTTON_LEFT,
                     uint64_t time_ns = SDL_GetTicksNS() + SDL_NS_PER_SECOND) {
    SDL_Event event = recomp::hle::user32::ButtonEvent(button, down);
    event.common.timestamp = time_ns;
    return OnAppInput(event);
  }
  static bool Key(SDL_Scancode key, bool down) {
    return OnAppInput(recomp::hle::user32::KeyEvent(key, down));
  }
  void ClickAt(int x, int y, uint8_t button = SDL_BUTTON_LEFT) const {
    PointAt(x, y);
    // The release is sent only if the press was taken.
    EXPECT_TRUE(Button(true, button) && Button(false, button));
    Frame();
  }
  // On the last text of that wording.
  void Click(const std::string& text, uint8_t button = SDL_BUTTON_LEFT) const {
    ASSERT_TRUE(Find(text)) << text;
    ClickAt(Find(text)->rect.left, Find(text)->rect.top, button);
  }
  // Frames come after the clicks, or within them.
  void DoubleClick(const std::string& text, bool frames_within = false) const {
    ASSERT_TRUE(Find(text)) << text;
    PointAt(Find(text)->rect.left, Find(text)->rect.top);
    DoubleClick(frames_within);
  }
  // The four events share one time stamp, that of now, and so are as quick as clicks can be. `down
  // == frames_within` draws after the presses when true and after the releases when false.
  static void DoubleClick(bool frames_within) {
    const uint64_t now_ns = SDL_GetTicksNS();
    for (const bool down : {true, false, true, false}) {
      EXPECT_TRUE(Button(down, SDL_BUTTON_LEFT, now_ns));
      if (down == frames_within) Frame();
    }
    Frame();
  }
  void ClickGear() const { ClickAt(Badge().iw - 1, 0); }
  // The cross is 33 pixels in from the right and from the top, whatever the panel's size.
  void ClickCross() const { ClickAt(Badge().iw - 33, 33); }

  recomp::GuestProcess guest;
  SDL_Window* window = nullptr;
  std::unique_ptr<gfx::Device> device;

 private:
  // Window pixels for one pixel of the frame, as last given to SetScreen.
  int scale_ = 1;
};

}  // namespace qv::menu
