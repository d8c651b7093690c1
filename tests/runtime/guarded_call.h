// Functions in the form of translated code, one of which guards a call with an exception handler as
// a guest's `__try` block does.
#pragma once

#include <array>
#include <cstdint>

#include "runtime/dispatch.h"
#include "runtime/lifted.h"

namespace recomp::test {

inline constexpr uint32_t kRead = 0x401000, kGuarded = 0x401100, kHandlerBlock = 0x401180;
inline constexpr uint32_t kCaught = 0xCA11ED;

// Reads the word at the address in ecx: a leaf, whose first access may fault.
inline void f_00401000(Ctx& c) {
  c.eax = lift::Ld<uint32_t>(g_guest_base, c.ecx);
  c.esp += 4;
}

// int __cdecl Guarded(function, ecx, handler): calls the function, or with none reads the word at
// ecx itself. When the handler continues in this frame, the result is kCaught. The registration
// record lies 8 bytes below the frame pointer.
inline void f_00401100(Ctx& c) {
  using namespace lift;
  u8* const b = g_guest_base;
  const u32 fs = c.fs_base;
  u32 esp = c.esp, ebp = c.ebp;
  const u32 caller_ebp = ebp;
  try {
    esp -= 4;
    St<u32>(b, esp, ebp);
    ebp = esp;
    esp -= 8;
    St<u32>(b, esp + 4, Ld<u32>(b, ebp + 16));
    St<u32>(b, esp, Ld<u32>(b, fs));
    St<u32>(b, fs, esp);

    c.ecx = Ld<u32>(b, ebp + 12);
    const u32 function = Ld<u32>(b, ebp + 8);
    u32 result;
    if (function == 0) {
      result = Ld<u32>(b, c.ecx);
    } else {
      esp -= 4;
      St<u32>(b, esp, 0x401140);
      c.esp = esp;
      c.ebp = ebp;
      Dispatch(c, function, 0x40113E);
      ebp = c.ebp;
      result = c.eax;
    }

    St<u32>(b, fs, Ld<u32>(b, ebp - 8));
    c.eax = result;
    c.esp = ebp + 8;
    c.ebp = Ld<u32>(b, ebp);
  } catch (const GuestResume& r) {
    if (r.ebp != ebp || r.ebp == caller_ebp) throw;
    Resume(c, r);
  }
}

// The handler block of the function above, and its end.
inline void f_00401180(Ctx& c) {
  using namespace lift;
  u8* const b = g_guest_base;
  St<u32>(b, c.fs_base, Ld<u32>(b, c.ebp - 8));
  c.eax = kCaught;
  c.esp = c.ebp + 8;
  c.ebp = Ld<u32>(b, c.ebp);
}

inline constexpr std::array<LiftedFn, 3> kGuardedCallFunctions{
    {{kRead, f_00401000}, {kGuarded, f_00401100}, {kHandlerBlock, f_00401180}}};

// How a handler goes on in the frame that registered it, after it has unwound the frames below.
[[noreturn]] inline void ContinueInHandlerBlock(Ctx& c, uint32_t registration) {
  c.ebp = registration + 8;
  throw GuestResume{kHandlerBlock, c.ebp, 0x401300};
}

}  // namespace recomp::test
