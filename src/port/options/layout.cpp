/*
 * Remembers the chosen layout width in a file and passes it to the start of the game through
 * QV_LAYOUT. LoadLayout settles folder, file, variable and width in that order; the other calls
 * work on the same Choice under its lock. SavedWidth leaves the locking to its callers.
 */
#include "port/options/layout.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <optional>

#include "platform/host_process.h"
#include "port/small_files.h"
#include "port/worker.h"

namespace qv {
namespace {

namespace platform = recomp::platform;

constexpr char kVariable[] = "QV_LAYOUT";
constexpr int kWidest = 1280;
constexpr int kWidths[] = {800, 1024, kWidest};

struct Choice {
  std::mutex mu;
  std::string folder;
  std::string file = "layout";
  int width = kWidest;

  // Empty until LoadLayout has given the folder.
  std::string Path() const { return folder.empty() ? "" : folder + "/" + file; }
};

std::optional<int> SavedWidth(const Choice& choice) {
  const std::string word = ReadWord(choice.Path());
  for (const int width : kWidths) {
    // The whole word has to match: "1024" counts, "1024x768" does not.
    if (word == std::to_string(width)) return width;
  }
  return std::nullopt;
}

int WidthOfValue(const std::string& value) {
  for (const int width : kWidths) {
    // Here the start is enough, so "1024x768" gives 1024. No width is the beginning of another, so
    // their order does not matter. Anything else gives 1280.
    if (value.starts_with(std::to_string(width))) return width;
  }
  return kWidest;
}

}  // namespace

void LoadLayout(const std::string& data_dir, const std::string& fallback, const std::string& file) {
  Choice& choice = Lasting<Choice>();
  const std::lock_guard lock(choice.mu);
  choice.folder = data_dir;
  choice.file = file;
  const std::optional<int> saved = SavedWidth(choice);
  if (!std::getenv(kVariable)) {
    platform::SetVariable(kVariable, saved ? std::to_string(*saved) : fallback);
  }
  // Read back, so that a variable set from outside decides the width too.
  const std::string value = platform::Variable(kVariable);
  choice.width = WidthOfValue(value);
  std::fprintf(stderr, "qv: layout %s (%s, %s)\n", value.c_str(),
               saved ? "chosen" : "this device's default", file.c_str());
}

int CurrentLayout() {
  const std::lock_guard lock(Lasting<Choice>().mu);
  return Lasting<Choice>().width;
}

void SaveLayout(int width) {
  Choice& choice = Lasting<Choice>();
  const std::lock_guard lock(choice.mu);
  choice.width = width;
  const bool known = std::ranges::count(kWidths, width) > 0;
  // A width outside the three is kept in memory, but the file gets 1280.
  SaveSetting(choice.Path(), std::to_string(known ? width : kWidest));
}

int UseLayoutFile(const std::string& file, int fallback) {
  Choice& choice = Lasting<Choice>();
  const std::lock_guard lock(choice.mu);
  choice.file = file;
  // The current width and QV_LAYOUT stay as they are; later saves go to the new file.
  return SavedWidth(choice).value_or(fallback);
}

}  // namespace qv
