// A message loop as a game has it.
#include "crt/user32.h"
#include "guest_test.h"

// kJumpOut is 0x400, which is WM_USER, where the numbers that a program may give its own messages
// begin.
enum { kTimer = 3, kJumpOut = 0x400 };

static DWORD typed;

// The messages form a chain. The timer set in WM_CREATE posts a key press, TranslateMessage makes
// the character 'q' of it as shift is up, and that posts WM_CLOSE. DefWindowProcA answers by
// destroying the window, so WM_DESTROY comes and posts the quit code 7.
static LRESULT WINAPI Procedure(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
  switch (message) {
    case WM_CREATE:
      SetTimer(window, kTimer, 10, NULL);
      break;
    case WM_TIMER:
      EXPECT(KillTimer(window, wparam), 1);
      PostMessageA(window, WM_KEYDOWN, 'Q', 0);
      break;
    case WM_CHAR:
      typed = wparam;
      PostMessageA(window, WM_CLOSE, 0, 0);
      break;
    case WM_DESTROY:
      PostQuitMessage(7);
      break;
    case kJumpOut:
      RaiseException(0xE0000001, 0, 0, NULL);
  }
  return DefWindowProcA(window, message, wparam, lparam);
}

// A child window needs no display.
static HWND Open(void) {
  static const WNDCLASSA window_class = {.lpfnWndProc = Procedure, .lpszClassName = "Loop"};
  RegisterClassA(&window_class);
  // Class names compare without regard to case, so "loop" finds "Loop".
  return CreateWindowExA(0, "loop", "", WS_CHILD, 0, 0, 9, 9, NULL, NULL, NULL, NULL);
}

WINDOWS_TEST(a_message_loop_runs_until_its_window_closes) {
  PostMessageA(Open(), kJumpOut, 0, 0);
  volatile int jumps = 0;
  MSG message;
  while (GetMessageA(&message, NULL, 0, 0)) {
    TranslateMessage(&message);
    __try {
      DispatchMessageA(&message);
    } __except (EXCEPTION_EXECUTE_HANDLER) {
      ++jumps;
    }
  }
  EXPECT(jumps, 1);
  EXPECT(typed, 'q');
  EXPECT(message.wParam, 7);
}
