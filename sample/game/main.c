// The sample title: a stand-in for the game, with the insides that the port reaches into. It has no
// rules and no opponent. With "quit" on its command line it ends before it opens a window.
// With "return" there it ends by returning from its entry point, as a game may too.
#include "game/engine/pointer.h"
#include "game/engine/screen.h"
#include "game/engine/settings.h"
#include "game/engine/sound.h"
#include "game/engine/text.h"
#include "game/engine/timers.h"
#include "game/screens/screens.h"

static Point pointer;

static void Send(Input kind, int key) {
  Deliver(&(Event){kind, pointer, key});
}

static void PointerInput(UINT message, LPARAM position) {
  pointer = (Point){(short)position, (short)(position >> 16)};
  MovePointer(pointer);
  if (message == WM_MOUSEMOVE) Send(kMove, 0);
  if (message == WM_LBUTTONDOWN) Send(kPress, 0);
  if (message == WM_LBUTTONUP) Send(kRelease, 0);
  if (message == WM_RBUTTONDOWN) Send(kAskForHelp, 0);
  if (message == WM_RBUTTONUP) HideHelp();
}

static LRESULT WINAPI Procedure(HWND window, UINT message, WPARAM key, LPARAM position) {
  if (message >= WM_MOUSEMOVE && message <= WM_RBUTTONUP) {
    PointerInput(message, position);
  } else if (message == WM_KEYDOWN && key == VK_F9) {
    LogWindows();
  } else if (message == WM_KEYDOWN || message == WM_KEYUP || message == WM_CHAR) {
    Send(message == WM_CHAR ? kLetter : message == WM_KEYDOWN ? kKeyDown : kKeyUp, key);
  } else if (message == WM_CLOSE) {
    PostQuitMessage(0);
  } else {
    return DefWindowProcA(window, message, key, position);
  }
  return 0;
}

static HWND OpenHostWindow(int width, int height) {
  const WNDCLASSA type = {.lpfnWndProc = Procedure, .lpszClassName = "sample"};
  RegisterClassA(&type);
  ShowCursor(0);
  return CreateWindowExA(0, "sample", "Kestrune's sample title", WS_POPUP | WS_VISIBLE, 0, 0, width,
                         height, NULL, NULL, NULL, NULL);
}

// False when it is time to end.
static BOOL TakeMessages(void) {
  for (MSG message; PeekMessageA(&message, NULL, 0, 0, PM_REMOVE);) {
    if (message.message == WM_QUIT) return 0;
    TranslateMessage(&message);
    DispatchMessageA(&message);
  }
  return 1;
}

int start(void) {
  enum { kLongestSleep = 8 };
  Log("started");
  if (EndsWith(GetCommandLineA(), " quit")) return 0;
  OpenArchives();
  int width = 800;
  LookUpOption("resolution", &width);
  OpenScreen(OpenHostWindow(width, ModeHeight(width)));
  SetFirstMode(width, ModeHeight(width), 0, 1);
  OpenPointer();
  StartSound();
  OpenIntro(screen_width);

  while (TakeMessages()) {
    const int until_next_step = TimerPass();
    FreeClosedWindows();
    if (PrepareFrame()) ShowFrame();
    Sleep(until_next_step > 0 ? Min(until_next_step, kLongestSleep) : kLongestSleep);
  }
  Log("the end");
  if (!EndsWith(GetCommandLineA(), " return")) ExitProcess(0);
  return 0;
}
