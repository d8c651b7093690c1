// What the game calls and what has no effect here: the clipboard, hooks, accelerators and menus.
#include <atomic>

#include "hle/answer.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"

namespace recomp::hle::user32 {
namespace {

// The clipboard is never to be had.
const Registrar r_OpenClipboard("user32.dll", "OpenClipboard", 1, Answer<0>);
const Registrar r_CloseClipboard("user32.dll", "CloseClipboard", 0, Answer<1>);
const Registrar r_EmptyClipboard("user32.dll", "EmptyClipboard", 0, Answer<0>);
const Registrar r_GetClipboardData("user32.dll", "GetClipboardData", 1, Answer<0>);
// A null answer means failure in Win32, so the memory block remains the caller's to free.
const Registrar r_SetClipboardData("user32.dll", "SetClipboardData", 2, Answer<0>);

// Gives out a new handle but keeps the procedure nowhere. An answer of zero would tell the game
// that the hook had failed.
uint64_t hle_SetWindowsHookExA(Ctx& c) {
  static std::atomic<uint32_t> last_handle = 0x00F00010;
  const auto type = static_cast<int32_t>(Arg32(c, 0));
  const gaddr procedure = Arg(c, 1);
  if (g_trace) {
    TraceF("  SetWindowsHookExA(type %d, proc %08llX): ignored\n", type, Printable(procedure));
  }
  // The atomic addition yields the new value, so two threads calling at once get different
  // handles. The first one is 0x00F00020.
  return last_handle += 16;
}
const Registrar r_SetWindowsHookExA("user32.dll", "SetWindowsHookExA", 4, hle_SetWindowsHookExA,
                                    kAlso64);
const Registrar r_UnhookWindowsHookEx("user32.dll", "UnhookWindowsHookEx", 1, Answer<1>, kAlso64);
const Registrar r_CallNextHookEx("user32.dll", "CallNextHookEx", 4, Answer<0>, kAlso64);

// Every message goes on to the window's procedure.
const Registrar r_TranslateAcceleratorA("user32.dll", "TranslateAcceleratorA", 3, Answer<0>);
const Registrar r_IsDialogMessageA("user32.dll", "IsDialogMessageA", 2, Answer<0>);

// Both are non-zero, because zero would mean that loading had failed.
constexpr uint32_t kAccelerators = 0x00A10001;
constexpr uint32_t kMenus = 0x00A20000;

// SetMenu stores the handle here whichever window it is given, and GetMenu reads it back without
// looking at its window either.
std::atomic<uint32_t> g_menu = 0;  // of all windows

uint64_t hle_LoadMenuA(Ctx& c) {
  // The low half of the argument goes into the handle, so resource 0x65 gives 0x00A20065. No menu
  // is built behind it, and two loads of one resource give equal handles.
  const auto resource = static_cast<uint16_t>(Arg32(c, 1));
  return kMenus | resource;
}
const Registrar r_LoadMenuA("user32.dll", "LoadMenuA", 2, hle_LoadMenuA, false, kPortPriority);

uint64_t hle_SetMenu(Ctx& c) {
  g_menu = Arg32(c, 1);
  return 1;
}
const Registrar r_SetMenu("user32.dll", "SetMenu", 2, hle_SetMenu, false, kPortPriority);

uint64_t hle_GetMenu(Ctx&) {
  return g_menu;
}
const Registrar r_GetMenu("user32.dll", "GetMenu", 1, hle_GetMenu, false, kPortPriority);

// LoadMenuA allocates nothing, so success can be reported with nothing to free.
const Registrar r_DestroyMenu("user32.dll", "DestroyMenu", 1, Answer<1>, false, kPortPriority);
const Registrar r_EnableMenuItem("user32.dll", "EnableMenuItem", 3, Answer<0>, false,
                                 kPortPriority);
const Registrar r_CheckMenuItem("user32.dll", "CheckMenuItem", 3, Answer<0>, false, kPortPriority);
const Registrar r_LoadAcceleratorsA("user32.dll", "LoadAcceleratorsA", 2, Answer<kAccelerators>,
                                    false, kPortPriority);

}  // namespace
}  // namespace recomp::hle::user32
