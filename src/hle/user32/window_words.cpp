// What the guest keeps in a window: its text and its words. None of this sends a message.
#include <SDL3/SDL_video.h>

#include <cstring>

#include "hle/buffers.h"
#include "hle/kernel32/text.h"
#include "hle/user32/constants.h"
#include "hle/user32/main_thread.h"
#include "hle/user32/window.h"
#include "runtime/imports/hle.h"

namespace recomp::hle::user32 {

namespace {

// The text is stored in a block of its own so that g_mu is free again before SDL is called. The
// stored title stays in the guest's 8-bit form, while SDL takes UTF-8.
uint64_t hle_SetWindowTextA(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0);
  const std::string text = GStr(Arg(c, 1));
  {
    const std::lock_guard lock(g_mu);
    Window* const window = Win(hwnd);
    if (!window) return 0;
    window->title = text;
  }
  CallWithHostWindow(hwnd, [title = win32::AnsiToUtf8(text)](SDL_Window* host) {
    SDL_SetWindowTitle(host, title.c_str());
  });
  return 1;
}
const Registrar r_SetWindowTextA("user32.dll", "SetWindowTextA", 2, hle_SetWindowTextA);

// The lock is kept during the copy because the title is read in place from the map.
uint64_t hle_GetWindowTextA(Ctx& c) {
  const std::lock_guard lock(g_mu);
  const Window* const window = Win(Arg32(c, 0));
  const gaddr buffer = Arg(c, 1);
  const uint32_t size = Arg32(c, 2);
  return window ? PutCutText(buffer, size, window->title) : 0;
}
const Registrar r_GetWindowTextA("user32.dll", "GetWindowTextA", 3, hle_GetWindowTextA);

uint64_t hle_GetWindowTextLengthA(Ctx& c) {
  return FieldOf(Arg32(c, 0), &Window::title).size();
}
const Registrar r_GetWindowTextLengthA("user32.dll", "GetWindowTextLengthA", 1,
                                       hle_GetWindowTextLengthA);

// Win32's own indexes. Being negative, they cannot collide with offsets into the extra bytes,
// which start at 0.
enum : int32_t {
  kGwlWndProc = -4,
  kGwlHInstance = -6,
  kGwlHwndParent = -8,
  kGwlId = -12,
  kGwlStyle = -16,
  kGwlExStyle = -20,
  kGwlUserData = -21,
};

// Where the word lies, at any alignment; null when the window has none of that index.
void* WordOf(Window* window, int32_t index) {
  // Lets callers pass on the result of Win unchecked.
  if (!window) return nullptr;
  switch (index) {
    case kGwlWndProc:
      return &window->wndproc;
    case kGwlHInstance:
      return &window->hinst;
    case kGwlHwndParent:
      return &window->parent;
    case kGwlId:
      return &window->id;
    case kGwlStyle:
      return &window->style;
    case kGwlExStyle:
      return &window->exstyle;
    case kGwlUserData:
      return &window->userdata;
  }
  // With 8 extra bytes, index 4 is accepted, as 4 + 4 <= 8, and index 5 is refused. The sign must
  // be tested too: an unlisted index such as -2 becomes a huge offset that wraps to 2 when 4 is
  // added, and would pass the size test.
  const auto offset = static_cast<size_t>(index);
  return index >= 0 && offset + sizeof(uint32_t) <= window->extra.size() ? &window->extra[offset]
                                                                         : nullptr;
}

// Copies bytes instead of reading through a uint32_t pointer, since an offset into the extra bytes
// need not be a multiple of 4.
uint32_t ValueOf(const void* word) {
  uint32_t value;
  std::memcpy(&value, word, sizeof value);
  return value;
}

uint64_t hle_GetWindowLongA(Ctx& c) {
  const std::lock_guard lock(g_mu);
  Window* const window = Win(Arg32(c, 0));
  const auto index = static_cast<int32_t>(Arg32(c, 1));
  const void* const word = WordOf(window, index);
  if (!word) return 0;
  // Visibility is kept in a flag of its own, so the bit is merged into the style when the guest
  // reads it.
  return ValueOf(word) | (index == kGwlStyle && window->visible ? kWsVisible : 0);
}
const Registrar r_GetWindowLongA("user32.dll", "GetWindowLongA", 2, hle_GetWindowLongA);

// The word's address points into the map's entry, so the lock must last until the write is done.
// The instance handle can be read but not replaced. A result of 0 may mean a refusal or a previous
// value of 0.
uint64_t hle_SetWindowLongA(Ctx& c) {
  const std::lock_guard lock(g_mu);
  Window* const window = Win(Arg32(c, 0));
  const auto index = static_cast<int32_t>(Arg32(c, 1));
  const uint32_t value = Arg32(c, 2);
  void* const word = WordOf(window, index);
  if (!word || index == kGwlHInstance) return 0;
  const uint32_t previous = ValueOf(word);
  std::memcpy(word, &value, sizeof value);
  return previous;
}
const Registrar r_SetWindowLongA("user32.dll", "SetWindowLongA", 3, hle_SetWindowLongA);

}  // namespace
}  // namespace recomp::hle::user32
