// What COM interfaces have in common.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "runtime/imports/com.h"
#include "runtime/imports/hle.h"

namespace recomp::hle {

// For the objects that `com::Publish` hands out.
inline uint64_t hle_AddRef(Ctx& c) {
  return com::AddRef(Arg32(c, 0));
}

inline uint64_t hle_Release(Ctx& c) {
  return com::Release(Arg32(c, 0));
}

// A method that we do not provide, and that the game gets by without: it fails, with a warning.
// `kOut` is the out-pointer argument that it sets to null.
uint64_t FailNotSupported(Ctx& c, int32_t out);
template <int32_t kOut = 0>
uint64_t NotSupported(Ctx& c) {
  return FailNotSupported(c, kOut);
}

struct Method {
  const char* name;
  int32_t nargs = 0;  // the object among them
  Fn fn = nullptr;    // without one, a call ends the program
};

// An interface as a table of its methods, in the order of their slots, which it registers:
//
//   constexpr Method kMethods[] = {
//       {"QueryInterface", 3, hle_Thing_QueryInterface},
//       {"AddRef", 1, hle_AddRef},
//   };
//   const Interface g_interface("thing.dll", "IThing", kMethods);
class Interface {
 public:
  Interface(const char* dll, const char* name, std::span<const Method> methods);

  uint32_t Vtable() const { return com::Vtable(dll_, name_, methods_); }

 private:
  const char* const dll_;
  const char* const name_;
  std::vector<const char*> methods_;
};

}  // namespace recomp::hle
