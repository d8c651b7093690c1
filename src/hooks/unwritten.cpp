// The functions of the game that will have one of ours in their place, and until then are the
// game's own. These definitions are weak: one that is written by hand takes over by itself.
#include "runtime/cpu/ctx.h"

namespace recomp::gen {

#define REPLACED(va)                 \
  void f_##va##_lifted(Ctx&);        \
  [[gnu::weak]] void f_##va(Ctx& c); \
  void f_##va(Ctx& c) {              \
    f_##va##_lifted(c);              \
  }
#include "hooks/replaced.inc"
#undef REPLACED

}  // namespace recomp::gen
