// The four ways in which the library offers to place a sound in space.
#pragma once

#include <cstdint>

#include "hle/mss32/sample.h"

namespace recomp::hle::miles {

struct ProviderDef {
  uint32_t handle;
  const char* name;
  Prov kind;
};

// Null for an unknown handle.
const ProviderDef* FindProvider(uint32_t handle);

// What the calls that set a preference answer.
inline constexpr uint32_t kTaken = 0;
inline constexpr uint32_t kRefused = 1;

}  // namespace recomp::hle::miles
