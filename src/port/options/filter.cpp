/*
 * Keeps the id of the chosen scaling filter in memory and in a file. LoadFilter comes first: it
 * sets the path, passes a saved choice on through QV_FILTER and installs the hook. Later changes
 * arrive from SetFilter or from the hook, and both go through Keep, under one lock. Until the
 * first of them, CurrentFilter answers from the variable.
 */
#include "port/options/filter.h"

#include <array>
#include <cstdlib>
#include <mutex>
#include <optional>
#include <string_view>

#include "base/format.h"
#include "gfx/present_filter.h"
#include "gfx/present_state.h"
#include "platform/host_process.h"
#include "port/options/notice.h"
#include "port/small_files.h"
#include "port/texts/ui_text.h"
#include "port/worker.h"

namespace qv {
namespace {

namespace gfx = recomp::gfx;
namespace platform = recomp::platform;
using gfx::kFilterCount;
using gfx::kFilterNames;
using random_map::FontText;

// In the order of kFilterNames: a row found by id there picks the phrase here, which is also what
// gets translated.
constexpr std::array<const char*, kFilterCount> kNames = {
    "Nearest", "Bilinear", "Sharp bilinear", "Bicubic", "Lanczos", "Sharp bicubic", "FSR"};

constexpr char kVariable[] = "QV_FILTER";
constexpr size_t kLongestFile = 31;
constexpr int kNoticeSeconds = 2;

struct Choice {
  std::mutex mu;
  std::string path;
  std::string current;  // empty until the first change
};

void Keep(const std::string& id) {
  Choice& choice = Lasting<Choice>();
  // Held during the save too, so that two threads changing the filter cannot leave the file and
  // `current` with different ids.
  const std::lock_guard lock(choice.mu);
  choice.current = id;
  SaveSetting(choice.path, id);
}

// "Scaling 7/7: FSR"
FontText Announcement(const std::string& id, const random_map::Locale& locale) {
  const std::optional<int> row = gfx::FilterNamed(id);
  // Rows count from 0 and the text from 1: row 6 of 7 gives " 7/7". An unknown id gets no place
  // and appears as it is.
  const std::string place = row ? recomp::FormatText(" %d/%d", *row + 1, kFilterCount) : "";
  return locale.Text("Scaling") + FontText{place + ": "} +
         locale.Text(row ? kNames[*row] : id.c_str());
}

void OnFilter(const char* name) {
  Keep(name);
  // The name is copied into a string, as the function runs later on another thread.
  ShowNotice([id = std::string(name)](const auto& locale) { return Announcement(id, locale); },
             kNoticeSeconds);
}

}  // namespace

void LoadFilter(const std::string& path) {
  {
    const std::lock_guard lock(Lasting<Choice>().mu);
    Lasting<Choice>().path = path;
  }
  const std::string saved = ReadWord(path, kLongestFile);
  // A word that names no filter is passed over. The test is for presence, so even an empty
  // QV_FILTER keeps the saved choice out.
  if (gfx::FilterNamed(saved) && !std::getenv(kVariable)) platform::SetVariable(kVariable, saved);
  gfx::SetPresentFilterHook(OnFilter);
}

std::string CurrentFilter() {
  Choice& choice = Lasting<Choice>();
  const std::lock_guard lock(choice.mu);
  if (!choice.current.empty()) return choice.current;
  // A variable that names no filter counts as bilinear.
  return kFilterNames[gfx::FilterNamed(platform::Variable(kVariable)).value_or(gfx::kBilinear)];
}

void SetFilter(const std::string& id) {
  if (!gfx::FilterNamed(id)) return;
  Keep(id);  // the software device has no filters, and would never report the change
  gfx::RequestPresentFilter(id.c_str());
}

std::vector<std::string> FilterIds() {
  return {kFilterNames.begin(), kFilterNames.end()};
}

std::string FilterName(const std::string& id, const std::string& lang) {
  const std::optional<int> row = gfx::FilterNamed(id);
  return row ? TrIn(lang, kNames[*row]) : id;
}

}  // namespace qv
