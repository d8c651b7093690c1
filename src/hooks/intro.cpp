// Ends the movies before the main menu at once, when the player wants that.
#include <utility>

#include "hle/binkw32/intro_skip.h"
#include "hooks/hook.h"
#include "runtime/process/log.h"

namespace recomp::gen {

// Plays a step of the intro.
void f_0058D970(Ctx& c) {
  static uint32_t last_skipped = 0;
  const uint32_t movie = qv::SkipIntroMoviesNow() ? Rd32(c.ecx + kIntroMovie) : 0;
  if (!movie) return f_0058D970_lifted(c);

  if (std::exchange(last_skipped, movie) != movie) WarnF("qv: intro movie skipped\n");
  Wr8(c.ecx + kIntroFinished, 1);
  Wr8(c.ecx + kIntroPending, 0);
  Return(c, 0);
}

}  // namespace recomp::gen
