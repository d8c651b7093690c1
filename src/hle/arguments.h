// A handler's arguments that are not plain words.
#pragma once

#include <bit>
#include <cstdint>

#include "audio/vec3.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/guest.h"

namespace recomp::hle {

inline int32_t ArgInt(const Ctx& c, int32_t i) {
  return static_cast<int32_t>(Arg32(c, i));
}

inline float ArgFloat(const Ctx& c, int32_t i) {
  return std::bit_cast<float>(Arg32(c, i));
}

// Three floats, from argument `first` on.
inline audio::Vec3 ArgVec3(const Ctx& c, int32_t first) {
  return {ArgFloat(c, first), ArgFloat(c, first + 1), ArgFloat(c, first + 2)};
}

// Answers through an out-pointer that the game may leave null.
template <class T>
void PutIfAsked(gaddr out, T value) {
  if (out != 0) Wr(out, value);
}

}  // namespace recomp::hle
