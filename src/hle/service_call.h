// Callbacks that a library's own thread makes, such as those of timers.
#pragma once

#include <cstdint>
#include <initializer_list>

#include "runtime/threads/thread.h"

namespace recomp::hle {

inline constexpr uint64_t kServiceStack = 0x100000;

// As CallGuest. When the callback ends its thread, the thread starts anew: other callbacks need it.
inline void CallOnServiceThread(Ctx& c, gaddr callback, std::initializer_list<uint64_t> args) {
  const Ctx before = c;
  try {
    CallGuest(c, callback, args);
  } catch (const GuestThreadExit&) {
    c = before;
    Wr32(c.fs_base + kTebExceptionList, kTebNoExceptionRecord);
  }
}

}  // namespace recomp::hle
