// What our guest programs call of the window library.
#pragma once

#include "win32.h"

typedef HANDLE HWND;
typedef unsigned UINT;
typedef DWORD WPARAM;
typedef long LPARAM;
typedef long LRESULT;
typedef LRESULT(WINAPI* WNDPROC)(HWND window, UINT message, WPARAM w, LPARAM l);

// Too large for an int, and so a macro rather than an enum constant like the smaller flags.
#define WS_POPUP 0x80000000ul
#define WS_VISIBLE 0x10000000ul
#define WS_CHILD 0x40000000ul
enum { WM_CREATE = 1, WM_DESTROY, WM_TIMER = 0x113 };
enum { PM_REMOVE = 1 };
enum { WM_CLOSE = 0x10, WM_QUIT = 0x12, WM_KEYDOWN = 0x100, WM_KEYUP, WM_CHAR };
// The counting gives WM_LBUTTONUP 0x202. The value 0x203, a double click, is left out, so
// WM_RBUTTONDOWN needs its own number.
enum { WM_MOUSEMOVE = 0x200, WM_LBUTTONDOWN, WM_LBUTTONUP, WM_RBUTTONDOWN = 0x204, WM_RBUTTONUP };
enum { VK_RETURN = 0x0D, VK_ESCAPE = 0x1B, VK_LEFT = 0x25, VK_UP, VK_RIGHT, VK_DOWN };
enum { VK_F2 = 0x71, VK_F3, VK_F9 = 0x78 };

// The right and bottom edges lie just outside, so the width is right - left.
typedef struct RECT {
  long left, top, right, bottom;
} RECT;

typedef struct MSG {
  HWND hwnd;
  UINT message;
  WPARAM wParam;
  LPARAM lParam;
  DWORD time;
  long x, y;
} MSG;

typedef struct WNDCLASSA {
  UINT style;
  WNDPROC lpfnWndProc;
  int cbClsExtra, cbWndExtra;
  HANDLE hInstance, hIcon, hCursor, hbrBackground;
  const char *lpszMenuName, *lpszClassName;
} WNDCLASSA;

IMPORT WORD WINAPI RegisterClassA(const WNDCLASSA* type);
IMPORT HWND WINAPI CreateWindowExA(DWORD more_style, const char* type, const char* title,
                                   DWORD style, int x, int y, int width, int height, HWND parent,
                                   HANDLE menu, HANDLE instance, void* parameter);
IMPORT LRESULT WINAPI DefWindowProcA(HWND window, UINT message, WPARAM w, LPARAM l);
// Returns at once, with zero if nothing waits. Without PM_REMOVE the message stays in the queue
// and is found again.
IMPORT BOOL WINAPI PeekMessageA(MSG* message, HWND window, UINT first, UINT last, UINT remove);
// Waits for a message. It returns 0 for WM_QUIT but -1 for an error, so a loop should test for
// more than zero.
IMPORT BOOL WINAPI GetMessageA(MSG* message, HWND window, UINT first, UINT last);
IMPORT BOOL WINAPI PostMessageA(HWND window, UINT message, WPARAM w, LPARAM l);
// Without a window the id is ignored, and KillTimer needs the one returned.
IMPORT UINT WINAPI SetTimer(HWND window, UINT id, UINT period, void* procedure);
IMPORT BOOL WINAPI KillTimer(HWND window, UINT id);
// Posts the WM_CHAR for a key that was pressed, so it goes before DispatchMessageA.
IMPORT BOOL WINAPI TranslateMessage(const MSG* message);
IMPORT LRESULT WINAPI DispatchMessageA(const MSG* message);
IMPORT void WINAPI PostQuitMessage(int code);
// Changes a counter rather than a switch: the cursor shows while the count is zero or more, so
// calls must balance.
IMPORT int WINAPI ShowCursor(BOOL show);
// Without WINAPI, because with a variable number of arguments the caller must clear the stack.
IMPORT int wsprintfA(char* to, const char* format, ...);
