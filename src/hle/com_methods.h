// The methods that are the same in every interface whose objects `com::Publish` hands out.
#pragma once

#include <cstdint>

#include "runtime/imports/com.h"
#include "runtime/imports/hle.h"

namespace recomp::hle {

inline uint64_t hle_AddRef(Ctx& c) {
  return com::AddRef(Arg32(c, 0));
}

inline uint64_t hle_Release(Ctx& c) {
  return com::Release(Arg32(c, 0));
}

}  // namespace recomp::hle
