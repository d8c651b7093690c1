/*
 * Returns at once when the storage folder already holds the game. Otherwise a loop asks for a
 * folder, waits for the dialog and copies, until a copy succeeds or the window is closed. A folder
 * named by the mode is tried before the first question. One page lives through it all: a failure
 * leaves its reason there as the warning, which the next question shows.
 */
#include "port/install/installer.h"

#include <cstdio>
#include <string_view>
#include <vector>

#include "platform/host_process.h"
#include "port/folders.h"
#include "port/install/copy_game.h"
#include "port/install/picker.h"
#include "port/install/window.h"
#include "port/texts/ui_text.h"

namespace qv::install {
namespace {

constexpr std::string_view kFolderMode = "folder:";
constexpr size_t kChoose = 0, kClose = 1;  // the buttons

// Takes the name, which is relative to the chosen folder, and the separator off the path:
// "/g/v/data/a.bin" with "data/a.bin" gives "/g/v". An empty name stands for a folder without
// files, whose path is the folder itself.
std::string ChosenFolder(const PickedFile& file) {
  if (file.name.empty()) return file.path;
  return file.path.substr(0, file.path.size() - file.name.size() - 1);
}

class Installer {
 public:
  explicit Installer(const std::string& storage) : storage_(storage) {}

  void Run(const std::string& mode) {
    if (mode.starts_with(kFolderMode)) {
      if (Install(mode.substr(kFolderMode.size()))) return;
    } else if (!mode.empty()) {
      Warn(TrIn(lang_,
                "This build cannot read installer files or download from the store. Install the "
                "game first, then choose its folder."));
    }
    if (!window_.error().empty()) {
      return recomp::platform::TellTerminal(
          "installer: no window can be opened to ask for the game; start Kestrune on a desktop, or "
          "with --install-auto=folder:PATH\n");
    }
    while (Ask()) {
      const std::string folder = Pick();
      if (!folder.empty() && Install(folder)) return;
    }
  }

 private:
  // False when the player leaves.
  bool Ask() {
    while (!window_.closed()) {
      // Show may come back without a button; then the page is shown again.
      if (const auto button = window_.Show(page_)) return button == kChoose;
    }
    return false;
  }

  std::string Pick() {
    page_.warning.clear();
    std::vector<PickedFile> files;
    for (BeginPickFiles(/*folder=*/true); !PickedFiles(&files);) {
      // Only Close counts here. The other button is ignored while a dialog is already awaited.
      if (window_.Show(page_) == kClose) window_.Close();
      if (window_.closed()) return {};
    }
    if (PickerFailed()) {
      Warn(TrIn(lang_,
                "No folder dialog could be opened. Install zenity, or start Kestrune with {1}",
                {"--install-auto=folder:PATH"}));
    }
    return files.empty() ? "" : ChosenFolder(files[0]);
  }

  bool Install(const std::string& source) {
    const auto job = [source, storage = storage_, lang = lang_](Task& task) {
      return CopyGame(source, storage, lang, task);
    };
    // Without a window the job runs right here, and nobody watches or cancels this task.
    Task unseen;
    const std::string why =
        window_.error().empty() ? window_.Run(TrIn(lang_, "Copying the game…"), job) : job(unseen);
    if (why.empty() || why == kCancelled) {
      std::fprintf(stderr, "installer: copying %s: %s\n", source.c_str(),
                   why.empty() ? "done" : kCancelled);
    } else {
      Warn(why);
    }
    // Cancelling is no success either: Run asks again, but without a warning.
    return why.empty();
  }

  void Warn(const std::string& sentence) {
    page_.warning = sentence;
    std::fprintf(stderr, "installer: %s\n", sentence.c_str());
    recomp::platform::TellTerminal("installer: %s\n", sentence.c_str());
  }

  const std::string storage_;
  // Must stand before page_, whose texts are translated with it during initialisation.
  const std::string lang_ = PageLanguage();
  Window window_;
  Page page_{
      .title = TrIn(lang_, "Kestrune needs your copy of Varnholt"),
      .text = TrIn(lang_,
                   "Choose the folder in which the game is installed: the one that holds "
                   "varnholt.exe. Kestrune copies it once and leaves the original as it is."),
      .buttons = {TrIn(lang_, "Choose a folder…"), TrIn(lang_, "Close")}};
};

}  // namespace

std::string RunInstaller(const std::string& storage, const std::string& mode) {
  if (GameIn(storage, kInstalledGame).empty()) Installer(storage).Run(mode);
  // Looked up anew, so that the folder decides and not how the run ended.
  return GameIn(storage, kInstalledGame);
}

}  // namespace qv::install
