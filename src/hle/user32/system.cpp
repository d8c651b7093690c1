// The guest's questions about its system, which is a plain desktop of the display's size.
#include <map>
#include <mutex>
#include <string>

#include "base/ascii.h"
#include "hle/answer.h"
#include "hle/user32/constants.h"
#include "hle/user32/display.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"

namespace recomp::hle::user32 {
namespace {

constexpr uint32_t kCaretBlinkMs = 530;
const Registrar r_GetDoubleClickTime("user32.dll", "GetDoubleClickTime", 0, Answer<kDoubleClickMs>);
const Registrar r_GetCaretBlinkTime("user32.dll", "GetCaretBlinkTime", 0, Answer<kCaretBlinkMs>);

uint64_t hle_GetSystemMetrics(Ctx& c) {
  const uint32_t index = Arg32(c, 0);
  const auto [w, h] = DisplaySize();
  // clang-format off
  const std::pair<uint32_t, int> metrics[] = {
      {0, w},   {1, h},                     // the screen
      {2, 16},  {3, 16},                    // scroll bars
      {4, kCaptionHeight},                  // a caption
      {5, 1},   {6, 1},                     // a border
      {7, 3},   {8, 3},                     // a dialog's frame
      {11, 32}, {12, 32},                   // an icon
      {13, 32}, {14, 32},                   // a cursor
      {15, 19},                             // a menu bar
      {16, w},  {17, h - kCaptionHeight},   // the client area of a window that fills the screen
      {19, 1},                              // there is a mouse
      {23, 0},                              // its buttons are not swapped
      {32, 4},  {33, 4},                    // a frame to size a window by
      {36, kDoubleClickPixels}, {37, kDoubleClickPixels},
      {43, 3},                              // mouse buttons
      {75, 1},                              // there is a wheel
      {76, 0},  {77, 0},  {78, w}, {79, h}, // all screens together
      {80, 1},                              // their number
  };
  // clang-format on
  for (const auto& [known, value] : metrics) {
    if (known == index) return static_cast<uint32_t>(value);
  }
  WarnF("GetSystemMetrics(%u): returning 0\n", index);
  return 0;
}
const Registrar r_GetSystemMetrics("user32.dll", "GetSystemMetrics", 1, hle_GetSystemMetrics);

enum : uint32_t {
  kSpiGetMouse = 3,
  kSpiGetScreenSaveActive = 16,
  kSpiSetScreenSaveActive = 17,
  kSpiGetWorkArea = 48,
  kSpiGetFilterKeys = 50,
  kSpiSetFilterKeys = 51,
  kSpiGetToggleKeys = 52,
  kSpiSetToggleKeys = 53,
  kSpiGetStickyKeys = 58,
  kSpiSetStickyKeys = 59,
  kSpiGetMouseHoverWidth = 98,
  kSpiGetWheelScrollLines = 104,
};

uint64_t hle_SystemParametersInfoA(Ctx& c) {
  constexpr uint32_t kWheelScrollLines = 3;
  constexpr gaddr kKeysFlags = 4;  // behind the structure's size
  const uint32_t action = Arg32(c, 0);
  const gaddr out = Arg(c, 2);
  switch (action) {
    case kSpiGetMouse:
    case kSpiGetScreenSaveActive:
    case kSpiGetMouseHoverWidth:
      if (out) Wr32(out, 0);
      return 1;
    case kSpiGetWheelScrollLines:
      if (out) Wr32(out, kWheelScrollLines);
      return 1;
    case kSpiGetFilterKeys:
    case kSpiGetToggleKeys:
    case kSpiGetStickyKeys:
      if (out) Wr32(out + kKeysFlags, 0);
      return 1;
    case kSpiGetWorkArea:
      if (out) Wr(out, RectAt({}, DisplaySize()));
      return 1;
    case kSpiSetScreenSaveActive:
    case kSpiSetFilterKeys:
    case kSpiSetToggleKeys:
    case kSpiSetStickyKeys:
      return 1;
  }
  WarnF("SystemParametersInfoA(%X): unsupported, returning FALSE\n", action);
  return 0;
}
const Registrar r_SystemParametersInfoA("user32.dll", "SystemParametersInfoA", 4,
                                        hle_SystemParametersInfoA);

uint64_t hle_GetSysColor(Ctx& c) {
  constexpr uint32_t kColours[] = {
      // blue, green, red
      0xC8D0D4, 0x6E3A0A, 0x6A240A, 0x808080, 0xC8D0D4, 0xFFFFFF, 0x000000, 0x000000,
      0x000000, 0xFFFFFF, 0xC8D0D4, 0xC8D0D4, 0x808080, 0x6A240A, 0xFFFFFF, 0xC8D0D4,
      0x808080, 0x808080, 0x000000, 0xC8D0D4, 0xFFFFFF, 0x404040, 0xC8D0D4, 0x000000,
      0xE1FFFF, 0xB5B5B5, 0x800000, 0xF0CAA6, 0xC0C0C0, 0xC56A31, 0xF0F0F0};
  const uint32_t index = Arg32(c, 0);
  return index < std::size(kColours) ? kColours[index] : 0;
}
const Registrar r_GetSysColor("user32.dll", "GetSysColor", 1, hle_GetSysColor);

std::mutex g_registered_mu;
std::map<std::string, size_t> g_registered;  // the numbers of messages, by name

uint64_t hle_RegisterWindowMessageA(Ctx& c) {
  constexpr size_t kFirst = 0xC000;
  const std::string name = ascii::Lower(GStr(Arg(c, 0)));
  const std::lock_guard lock(g_registered_mu);
  return g_registered.try_emplace(name, kFirst + g_registered.size()).first->second;
}
const Registrar r_RegisterWindowMessageA("user32.dll", "RegisterWindowMessageA", 1,
                                         hle_RegisterWindowMessageA);

}  // namespace
}  // namespace recomp::hle::user32
