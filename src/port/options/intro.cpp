/*
 * Holds one flag, saved as "1" or "0". LoadSkipIntro runs first, as it sets the path, and hands
 * the flag to the movies just once.
 */
#include "port/options/intro.h"

#include <cstdio>
#include <fstream>

#include "hle/binkw32/intro_skip.h"
#include "platform/host_process.h"
#include "port/small_files.h"

namespace qv {
namespace {

std::string g_path;
bool g_on = false;

}  // namespace

void LoadSkipIntro(const std::string& path) {
  g_path = path;
  g_on = ReadFile(path).starts_with('1');
  const std::string seed = recomp::platform::Variable("QV_SKIP_INTRO");
  // A file that opens beats the variable, whatever it holds. Seeding writes the file, so the next
  // start reads that.
  if (!seed.empty() && !std::ifstream(path)) SetSkipIntro(seed.starts_with('1'));
  SkipIntroMovies(g_on);
  std::printf("qv: intro movies %s\n", g_on ? "skipped (settings)" : "shown");
}

const std::string& SkipIntroPath() {
  return g_path;
}

bool SkipIntro() {
  return g_on;
}

void SetSkipIntro(bool on) {
  g_on = on;
  SaveSetting(g_path, on ? "1" : "0");
}

}  // namespace qv
