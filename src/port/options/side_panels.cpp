/*
 * Holds the choice in one atomic, which the first BlackSidePanels() fills from the environment or
 * the file unless ApplySidePanels() came before it. Applying touches memory only and raises a flag
 * for TakeSidePanelsChange(); saving touches the file only.
 */
#include "port/options/side_panels.h"

#include <atomic>

#include "platform/host_process.h"
#include "port/small_files.h"
#include "runtime/process/environment.h"

namespace qv {
namespace {

using recomp::platform::Variable;

enum class Sides { kUndecided, kPictures, kBlack };

std::atomic<Sides> g_sides = Sides::kUndecided;
std::atomic<bool> g_changed = false;

bool BlackAtStart() {
  // Any other value that is not empty means pictures, and ends the search here.
  if (const std::string chosen = Variable("QV_SIDE_PANELS"); !chosen.empty()) {
    return chosen == "black";
  }
  if (Variable("QV_BLACK_SIDE_PANELS") == "1") return true;
  const std::string path = SidePanelsPath();
  return ReadBlackSidePanels(path.empty() ? recomp::DataDir() + "/side-panels.txt" : path);
}

}  // namespace

bool BlackSidePanels() {
  if (Sides sides = g_sides; sides == Sides::kUndecided) {
    // A choice applied while the file was being read stays, as the state is then no longer
    // kUndecided.
    g_sides.compare_exchange_strong(sides, BlackAtStart() ? Sides::kBlack : Sides::kPictures);
  }
  return g_sides == Sides::kBlack;
}

void ApplySidePanels(bool black) {
  // Stored before the flag, so whoever takes the flag finds the new choice.
  g_sides = black ? Sides::kBlack : Sides::kPictures;
  g_changed = true;
}

bool TakeSidePanelsChange() {
  return g_changed.exchange(false);
}

std::string SidePanelsPath() {
  return Variable("QV_SIDE_PANELS_FILE");
}

bool ReadBlackSidePanels(const std::string& path) {
  constexpr size_t kLongestLine = 31;
  const std::string word = ReadFirstWord(path, kLongestLine);
  return word.substr(0, word.find('\t')) == "black";
}

bool SaveBlackSidePanels(bool on) {
  return SaveSetting(SidePanelsPath(), on ? "black\n" : "wings\n");
}

}  // namespace qv
