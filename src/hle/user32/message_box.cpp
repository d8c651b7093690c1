// The game's message boxes, shown as the host's. Where none can be shown, the default button
// answers.
#include <SDL3/SDL_messagebox.h>

#include <algorithm>
#include <cstdio>
#include <vector>

#include "base/scope_exit.h"
#include "hle/answer.h"
#include "hle/ddraw/present.h"
#include "hle/kernel32/text.h"
#include "hle/user32/host.h"
#include "hle/user32/main_thread.h"
#include "hle/user32/pointer.h"
#include "hle/user32/window.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"

namespace recomp::hle::user32 {
namespace {

// Called for each box that is not answered in the background; SetMessageBoxHook puts another
// function here.
MessageBoxHook g_show = SDL_ShowMessageBox;

using Button = SDL_MessageBoxButtonData;

constexpr Button kOk{0, 1, "OK"}, kCancel{0, 2, "Cancel"}, kAbort{0, 3, "Abort"},
    kRetry{0, 4, "Retry"}, kIgnore{0, 5, "Ignore"}, kYes{0, 6, "Yes"}, kNo{0, 7, "No"},
    kTryAgain{0, 10, "Try Again"}, kContinue{0, 11, "Continue"};

// A box's type, by its hexadecimal digits.
struct BoxType {
  // 0x124 gives buttons 4 (Yes and No), icon 2 (information) and default button 1, which counts
  // from 0 and so is No.
  explicit BoxType(uint32_t type)
      : buttons(type & 0xF), icon(type >> 4 & 0xF), default_button(type >> 8 & 0xF) {}

  size_t buttons, icon, default_button;
};

std::vector<Button> ButtonsOf(BoxType type) {
  const std::vector<Button> sets[] = {
      {kOk},       {kOk, kCancel},    {kAbort, kRetry, kIgnore},      {kYes, kNo, kCancel},
      {kYes, kNo}, {kRetry, kCancel}, {kCancel, kTryAgain, kContinue}};
  // A number past the end of the table gets a lone OK button.
  return sets[type.buttons < std::size(sets) ? type.buttons : 0];
}

SDL_MessageBoxFlags IconOf(BoxType type) {
  constexpr SDL_MessageBoxFlags kIcons[] = {0, SDL_MESSAGEBOX_ERROR, SDL_MESSAGEBOX_INFORMATION,
                                            SDL_MESSAGEBOX_WARNING, SDL_MESSAGEBOX_INFORMATION};
  // An unknown icon number shows no icon and is no error.
  return type.icon < std::size(kIcons) ? kIcons[type.icon] : 0;
}

// What a box answers that is closed without a button.
int AnswerOfClosing(const std::vector<Button>& buttons) {
  // Closing counts as Cancel where there is one, else as the last button: a box with Yes and No
  // answers 7, a box with OK answers 1.
  const auto cancel = std::ranges::find(buttons, kCancel.buttonID, &Button::buttonID);
  return (cancel != buttons.end() ? *cancel : buttons.back()).buttonID;
}

// A click beside a box without an owner would put it behind a full screen, where nobody finds it.
SDL_Window* OwnerOf(uint32_t named) {
  SDL_Window* const owner = SdlWindowFor(named);
  return owner ? owner : SdlWindowFor(NewestHostedWindow());
}

// Gives the id of the chosen button.
int ShowMessageBox(uint32_t owner, const std::string& text, const std::string& caption,
                   BoxType type) {
  std::vector<Button> buttons = ButtonsOf(type);
  // A default past the last button is brought back to the last. This refers into the vector, which
  // must not grow or shrink from here on.
  Button& usual = buttons[std::min(type.default_button, buttons.size() - 1)];
  std::fprintf(stderr, "MessageBox: %s: %s\n", caption.c_str(), text.c_str());
  // Decided before anything is asked of the main thread or of SDL, so such a run never waits for a
  // player.
  if (Background()) {
    std::fprintf(stderr, "MessageBox: answered \"%s\" (background run)\n", usual.text);
    return usual.buttonID;
  }

  usual.flags |= SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT;
  for (Button& button : buttons) {
    // Escape needs a button of its own: Cancel, or the only one there is. A box with Yes and No
    // gets none.
    if (button.buttonID == kCancel.buttonID || buttons.size() == 1) {
      button.flags |= SDL_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT;
    }
  }
  // The box below holds bare pointers into these strings, so they have to live until the dialog
  // has closed.
  const std::string title = win32::AnsiToUtf8(caption), message = win32::AnsiToUtf8(text);
  // Stands as the answer when the dialog cannot be shown, as the call then returns without setting
  // it.
  int answer = usual.buttonID;
  CallOnMainThreadAndWait([&] {
    // The flag keeps the buttons in the order of the table, whatever the host's own custom is.
    const SDL_MessageBoxData box{.flags = IconOf(type) | SDL_MESSAGEBOX_BUTTONS_LEFT_TO_RIGHT,
                                 .window = OwnerOf(owner),
                                 .title = title.c_str(),
                                 .message = message.c_str(),
                                 .numbuttons = static_cast<int>(buttons.size()),
                                 .buttons = buttons.data()};
    PresentAtOnce();
    NoteMessageBox(true);
    // Runs on both ways out, so a dialog that failed to show does not stay noted as open.
    const ScopeExit closed([] { NoteMessageBox(false); });
    // No button has a negative id, so a value still below 0 means that none was chosen.
    int chosen = -1;
    if (!g_show(&box, &chosen)) {
      return WarnF("MessageBox: cannot show a dialog (%s); answering \"%s\"\n", SDL_GetError(),
                   usual.text);
    }
    answer = chosen < 0 ? AnswerOfClosing(buttons) : chosen;
  });
  return answer;
}

uint64_t hle_MessageBoxA(Ctx& c) {
  const std::string text = GStr(Arg(c, 1)), caption = GStr(Arg(c, 2));
  return ShowMessageBox(Arg32(c, 0), text, caption, BoxType(Arg32(c, 3)));
}
const Registrar r_MessageBoxA("user32.dll", "MessageBoxA", 4, hle_MessageBoxA);

uint64_t hle_MessageBoxW(Ctx& c) {
  // Narrowed first, so that both variants share one path; ShowMessageBox turns the text into UTF-8
  // for SDL.
  const std::string text = win32::Narrow(GWStr(Arg(c, 1)));
  const std::string caption = win32::Narrow(GWStr(Arg(c, 2)));
  return ShowMessageBox(Arg32(c, 0), text, caption, BoxType(Arg32(c, 3)));
}
const Registrar r_MessageBoxW("user32.dll", "MessageBoxW", 4, hle_MessageBoxW);

const Registrar r_MessageBeep("user32.dll", "MessageBeep", 1, Answer<1>);

}  // namespace
}  // namespace recomp::hle::user32

// The hook is called without a test for null; SDL_ShowMessageBox restores the usual dialogs.
void recomp::SetMessageBoxHook(MessageBoxHook hook) {
  hle::user32::g_show = hook;
}
