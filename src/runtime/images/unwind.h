// Walks the stack of a 64-bit guest by the exception directories of its images, which tell for each
// function what its prologue did with the stack and the registers.
#pragma once

#include <cstdint>

#include "runtime/cpu/ctx.h"
#include "runtime/memory/guest.h"

namespace recomp {

struct PeImage;

}  // namespace recomp

namespace recomp::unwind {

inline constexpr int kRsp = 4;

struct Regs {
  uint64_t gpr[16] = {};  // in the processor's numbering
  uint64_t rip = 0;
  Xmm xmm[16];
};

// Bits of Info::flags; the first two also tell VirtualUnwind which handlers are wanted.
inline constexpr uint8_t kExceptionHandler = 1;
inline constexpr uint8_t kTerminationHandler = 2;
inline constexpr uint8_t kChained = 4;

// What the tables say of one function.
struct Info {
  uint8_t version = 0;
  uint8_t flags = 0;
  uint8_t prolog = 0;     // its size in bytes
  uint8_t count = 0;      // of code slots, 16 bits each
  uint8_t frame_reg = 0;  // 0 when the function has no frame pointer
  uint8_t frame_off = 0;  // in units of 16 bytes
  gaddr codes = 0;
  gaddr handler = 0;
  gaddr handler_data = 0;
  gaddr chained = 0;  // the function entry that this one goes on with
};

Info Read(gaddr image_base, gaddr unwind);

// The image's function entry for the address, or 0: then it lies in a leaf, which has none.
gaddr Lookup(const PeImage& image, gaddr pc);

// Turns the registers into the caller's and gives the function's frame. `handler` is 0 unless the
// function has one of the wanted types that covers `regs.rip`.
gaddr VirtualUnwind(gaddr image_base, gaddr function, Regs& regs, uint8_t handler_types,
                    gaddr& handler, gaddr& handler_data);

}  // namespace recomp::unwind
