/*
 * Picks the CPU or the GPU for drawing and keeps two one-word files in the data folder: the
 * player's choice and the verdict of "auto". LoadRenderer() turns them into QV_GFX, so it has to
 * run before that variable is read for the device. NotePresent() then counts slow frames, and
 * enough of them write the verdict, which the next LoadRenderer() goes by. All of this shares one
 * Renderer behind its mutex.
 */
#include "port/options/renderer.h"

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <optional>

#include "platform/files.h"
#include "platform/host_process.h"
#include "port/options/notice.h"
#include "port/small_files.h"
#include "port/texts/ui_text.h"
#include "port/worker.h"

namespace qv {
namespace {

namespace platform = recomp::platform;

constexpr char kVariable[] = "QV_GFX";
constexpr char kAuto[] = "auto", kGpu[] = "gpu", kSoft[] = "soft";
constexpr char kChoiceFile[] = "/renderer", kVerdictFile[] = "/renderer_auto";

// Counted from the first frame. Before that, the game is still loading.
constexpr std::chrono::seconds kWatchFrom(20), kWatchUntil(80);
constexpr double kSlowFrameMs = 50;
constexpr int kTooManySlowFrames = 30;
constexpr int kNoticeSeconds = 6;

struct Renderer {
  std::mutex mu;
  std::string folder;
  std::string choice = kAuto;
  bool soft = false;  // in this run

  bool watching = false;
  std::optional<std::chrono::steady_clock::time_point> first_frame;
  int slow_frames = 0;

  // Empty until LoadRenderer() has set the folder; otherwise the result would be "/renderer", at
  // the root of the file system.
  std::string Path(const char* file) const { return folder.empty() ? "" : folder + file; }
  // Read from the file each time, so a verdict written during this run counts at once.
  bool AutoSoft() const { return ReadWord(Path(kVerdictFile)) == kSoft; }
  bool SoftAtNextStart() const { return choice == kSoft || (choice == kAuto && AutoSoft()); }
};

// The caller holds the mutex. `soft` stays as it is, since the device of this run does not change.
void GiveUpGpu(const Renderer& renderer) {
  SaveSetting(renderer.Path(kVerdictFile), kSoft);
  std::fprintf(stderr,
               "qv: renderer: the GPU is too slow (%d frames of 50 ms and more): the CPU from the "
               "next start\n",
               renderer.slow_frames);
  ShowNotice(
      "The graphics card is slow: the CPU draws the game from the next start (Settings: Renderer)",
      kNoticeSeconds);
}

}  // namespace

void LoadRenderer(const std::string& data_dir) {
  Renderer& renderer = Lasting<Renderer>();
  const std::lock_guard lock(renderer.mu);
  renderer.folder = data_dir;
  const std::string saved = ReadWord(renderer.Path(kChoiceFile));
  // Any other word, or none, counts as "auto".
  renderer.choice = saved == kSoft || saved == kGpu ? saved : kAuto;
  if (renderer.SoftAtNextStart() && !std::getenv(kVariable))
    platform::SetVariable(kVariable, kSoft);
  renderer.soft = platform::Variable(kVariable) == kSoft;
  // A QV_GFX that is set, even to nothing, keeps "auto" from judging.
  renderer.watching = renderer.choice == kAuto && !std::getenv(kVariable);
  std::fprintf(stderr, "qv: renderer %s (%s)%s\n", renderer.soft ? "CPU" : "GPU",
               renderer.choice.c_str(), renderer.watching ? ", the GPU's speed watched" : "");
}

std::string RendererChoice() {
  const std::lock_guard lock(Lasting<Renderer>().mu);
  return Lasting<Renderer>().choice;
}

void SetRenderer(const std::string& choice) {
  if (choice != kAuto && choice != kGpu && choice != kSoft) return;
  Renderer& renderer = Lasting<Renderer>();
  const std::lock_guard lock(renderer.mu);
  if (choice == renderer.choice) return;
  renderer.choice = choice;
  // Choosing "auto" anew gives the GPU another trial. Choosing it while it is in force returns
  // above and keeps the verdict.
  if (choice == kAuto) platform::RemoveFile(renderer.Path(kVerdictFile));
  SaveSetting(renderer.Path(kChoiceFile), choice);
}

std::vector<std::string> RendererChoices() {
  return {kAuto, kGpu, kSoft};
}

std::string RendererChoiceName(const std::string& choice, const std::string& lang) {
  Renderer& renderer = Lasting<Renderer>();
  const std::lock_guard lock(renderer.mu);
  const std::string name = choice == kGpu        ? TrIn(lang, "GPU")
                           : choice == kSoft     ? TrIn(lang, "CPU")
                           : renderer.AutoSoft() ? TrIn(lang, "Auto (CPU)")
                                                 : TrIn(lang, "Auto (GPU)");
  // After a verdict in a run on the GPU, SoftAtNextStart() is true and `soft` false: "Auto (CPU)
  // (from the next start)".
  const bool pending = choice == renderer.choice && renderer.SoftAtNextStart() != renderer.soft;
  return pending ? TrIn(lang, "{1} (from the next start)", {name}) : name;
}

// Slow frames add up from 20 to 80 seconds after the first one and need not be in a row: the 30th
// of 50 ms or more ends the watch.
void NotePresent(double ms, std::chrono::steady_clock::time_point now) {
  Renderer& renderer = Lasting<Renderer>();
  const std::lock_guard lock(renderer.mu);
  if (!renderer.first_frame) renderer.first_frame = now;
  const auto since_first = now - *renderer.first_frame;
  if (!renderer.watching || since_first < kWatchFrom) return;
  if (since_first > kWatchUntil) {
    renderer.watching = false;
    std::fprintf(stderr, "qv: renderer: the GPU is fast enough (%d slow frames)\n",
                 renderer.slow_frames);
  } else if (ms >= kSlowFrameMs && ++renderer.slow_frames >= kTooManySlowFrames) {
    // Ends the counting, so that the verdict and the notice come once in a run.
    renderer.watching = false;
    GiveUpGpu(renderer);
  }
}

}  // namespace qv
