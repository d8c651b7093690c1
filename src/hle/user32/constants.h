// The numbers of messages, styles and keys that more than one file of the window layer needs.
#pragma once

#include <cstdint>

namespace recomp::hle::user32 {

enum : uint32_t {
  kWmCreate = 0x01,
  kWmDestroy = 0x02,
  kWmMove = 0x03,
  kWmSize = 0x05,
  kWmActivate = 0x06,
  kWmSetFocus = 0x07,
  kWmKillFocus = 0x08,
  kWmSetText = 0x0C,
  kWmGetText = 0x0D,
  kWmGetTextLength = 0x0E,
  kWmPaint = 0x0F,
  kWmClose = 0x10,
  kWmQuit = 0x12,
  kWmEraseBkgnd = 0x14,
  kWmShowWindow = 0x18,
  kWmActivateApp = 0x1C,
  kWmSetFont = 0x30,
  kWmGetFont = 0x31,
  kWmNcCreate = 0x81,
  kWmNcDestroy = 0x82,
  kWmNcHitTest = 0x84,
  kWmKeyDown = 0x100,
  kWmKeyUp = 0x101,
  kWmChar = 0x102,
  kWmSysKeyDown = 0x104,
  kWmSysKeyUp = 0x105,
  kWmSysChar = 0x106,
  kWmSysCommand = 0x112,
  kWmTimer = 0x113,
  kWmMouseMove = 0x200,
  kWmLButtonDown = 0x201,
  kWmLButtonUp = 0x202,
  kWmLButtonDblClk = 0x203,
  kWmRButtonDown = 0x204,
  kWmRButtonUp = 0x205,
  kWmRButtonDblClk = 0x206,
  kWmMButtonDown = 0x207,
  kWmMButtonUp = 0x208,
  kWmMButtonDblClk = 0x209,
  kWmMouseWheel = 0x20A,
  kWmHotKey = 0x312,
};

inline constexpr uint32_t kWsThickFrame = 0x00040000;
inline constexpr uint32_t kWsCaption = 0x00C00000;  // two bits: a border, and a dialog's frame
inline constexpr uint32_t kWsVisible = 0x10000000;
inline constexpr uint32_t kWsChild = 0x40000000;
inline constexpr uint32_t kCsDblClks = 8;

// Two clicks are a double click when they are no further apart than this.
inline constexpr uint32_t kDoubleClickMs = 500;
inline constexpr int kDoubleClickPixels = 4;

inline constexpr uint32_t kDesktopWindow = 0x10000;

// Last errors that only this library leaves.
inline constexpr uint32_t kErrorCannotFindWndClass = 1407;
inline constexpr uint32_t kErrorHotkeyAlreadyRegistered = 1409;
inline constexpr uint32_t kErrorClassAlreadyExists = 1410;
inline constexpr uint32_t kErrorHotkeyNotRegistered = 1419;

// Virtual keys. Those of letters and digits are their capital characters.
enum : uint8_t {
  kVkLButton = 0x01,
  kVkRButton = 0x02,
  kVkMButton = 0x04,
  kVkShift = 0x10,
  kVkControl = 0x11,
  kVkMenu = 0x12,  // Alt
  kVkCapital = 0x14,
  kVkEscape = 0x1B,
  kVkPageUp = 0x21,
  kVkDelete = 0x2E,
  kVkNumpad0 = 0x60,
  kVkNumpad9 = 0x69,
  kVkDecimal = 0x6E,
  kVkF1 = 0x70,
  kVkF4 = 0x73,
  kVkF10 = 0x79,
  kVkNumLock = 0x90,
  kVkScroll = 0x91,
  kVkLShift = 0xA0,
  kVkRShift = 0xA1,
  kVkLControl = 0xA2,
  kVkRControl = 0xA3,
  kVkLMenu = 0xA4,
  kVkRMenu = 0xA5,
};

// A key message's second parameter.
inline constexpr uint32_t kKeyOnce = 1;
inline constexpr uint32_t kKeyScanCodeShift = 16;
inline constexpr uint32_t kKeyExtended = 1 << 24;
inline constexpr uint32_t kKeyWithAlt = 1 << 29;
inline constexpr uint32_t kKeyWasDown = 1 << 30;
inline constexpr uint32_t kKeyReleased = 1u << 31;

// The modifiers of a hot key.
inline constexpr uint32_t kModAlt = 1;
inline constexpr uint32_t kModControl = 2;
inline constexpr uint32_t kModShift = 4;

}  // namespace recomp::hle::user32
