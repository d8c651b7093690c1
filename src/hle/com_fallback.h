// Interface methods that we do not provide, and that the game gets by without. A library lists them
// in a table and registers it:
//
//   constexpr ComFallback kFallbacks[] = {
//       {"IThing::Compact", 1, ComFallback::kSucceeds},
//       {"IThing::GetPart", 2, ComFallback::kFails, 1},
//   };
//   const ComFallbacks<kFallbacks> r_fallbacks("thing.dll");
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <utility>

#include "runtime/imports/hle.h"

namespace recomp::hle {

struct ComFallback {
  enum Answer {
    kSucceeds,  // silently
    kFails,     // as not implemented, with a warning at each call
  };

  const char* name;  // "Interface::Method"
  int32_t nargs;
  Answer answer;
  int32_t cleared = 0;  // the out-pointer argument that a failure sets to null; 0 for none

  uint64_t Run(Ctx& c) const;
};

template <const auto& kRows>
class ComFallbacks {
 public:
  explicit ComFallbacks(const char* dll) {
    Register(dll, std::make_index_sequence<std::size(kRows)>());
  }

 private:
  // A handler is not told its name, so each row needs a function of its own.
  template <size_t kRow>
  static uint64_t Handler(Ctx& c) {
    return kRows[kRow].Run(c);
  }

  template <size_t... kRow>
  static void Register(const char* dll, std::index_sequence<kRow...>) {
    (Registrar(dll, kRows[kRow].name, kRows[kRow].nargs, Handler<kRow>, false, kPortPriority), ...);
  }
};

}  // namespace recomp::hle
