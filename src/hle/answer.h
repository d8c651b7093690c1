// The handler of a function that does nothing here and always says the same.
#pragma once

#include <cstdint>

#include "runtime/cpu/ctx.h"

namespace recomp::hle {

template <uint32_t result>
uint64_t Answer(Ctx&) {
  return result;
}

}  // namespace recomp::hle
