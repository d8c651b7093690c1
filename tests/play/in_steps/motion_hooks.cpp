// Takes the place of the hooks for smooth motion, and leaves the game's functions as they are.
#include "hooks/hook.h"

namespace recomp::gen {

#define UNCHANGED(va)   \
  void f_##va(Ctx& c) { \
    f_##va##_lifted(c); \
  }
UNCHANGED(00748970)
UNCHANGED(005438F0)
UNCHANGED(007DEFD0)
UNCHANGED(007DEB60)
UNCHANGED(007DD8D0)
UNCHANGED(007DD690)
UNCHANGED(007A3B00)
UNCHANGED(007A3A40)
UNCHANGED(004BE240)

}  // namespace recomp::gen
