// The exception handlers of a 32-bit guest, as host code reaches them.
#pragma once

#include <cstdint>

#include "runtime/cpu/ctx.h"

namespace recomp::hle {

// Offers an access violation to the guest's exception handlers; true when the access may run again.
bool RaiseAccessViolation(Ctx& ctx, bool write, uint32_t address);

}  // namespace recomp::hle
