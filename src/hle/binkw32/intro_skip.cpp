#include "hle/binkw32/intro_skip.h"

#include <atomic>

namespace qv {
namespace {

std::atomic<bool> g_skip_intro{false};

}  // namespace

void SkipIntroMovies(bool on) {
  g_skip_intro = on;
}

bool SkipIntroMoviesNow() {
  return g_skip_intro;
}

}  // namespace qv
