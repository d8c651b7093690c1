// The functions of the game that will have one of ours in their place, and until then are the
// game's own. Whoever writes one takes its address out here.
#include "runtime/ctx.h"

namespace recomp::gen {

#define REPLACED(va)          \
  void f_##va##_lifted(Ctx&); \
  void f_##va(Ctx&);          \
  void f_##va(Ctx& c) {       \
    f_##va##_lifted(c);       \
  }
#include "hooks/replaced.inc"
#undef REPLACED

}  // namespace recomp::gen
