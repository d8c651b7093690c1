/*
 * Joins SDL's dialog, which answers through a callback, to a caller that polls. BeginPickFiles
 * resets the shared Pick and opens the dialog; OnChosen hands the choice to a worker, which lists
 * a folder's files and stores them; PickedFiles gives them out once they are there. PickerFailed
 * must be asked separately, because a dialog that failed and one that was cancelled both give no
 * files.
 */
#include "port/install/picker.h"

#include <SDL3/SDL_dialog.h>

#include <filesystem>
#include <mutex>
#include <utility>

#include "port/install/page.h"
#include "port/texts/ui_text.h"
#include "port/worker.h"
#include "runtime/process/log.h"

namespace qv::install {
namespace {

namespace fs = std::filesystem;

struct Pick {
  std::mutex mu;
  // Done from the start, so that a poll before the first dialog does not wait for an answer that
  // nobody will give.
  bool done = true, failed = false;
  std::vector<PickedFile> files;

  // Sets all three under one lock: a poll cannot see the new done with the old files.
  void Set(bool is_done, bool has_failed = false, std::vector<PickedFile> result = {}) {
    const std::lock_guard lock(mu);
    done = is_done;
    failed = has_failed;
    files = std::move(result);
  }
};

// Here `below` is the way from the top folder to this one, empty at the top, and becomes the front
// of each name.
void AddFolder(const fs::path& folder, const fs::path& below, FolderListing& listing) {
  std::error_code error;
  for (fs::directory_iterator entry(folder, error); !error && entry != fs::end(entry);
       entry.increment(error)) {
    const fs::path name = below / entry->path().filename();
    std::error_code unknown;
    // This follows links, so a link to a folder has the type of a folder. It is noted but not
    // entered, or a link to a parent would lead round in circles.
    const fs::file_type type = entry->status(unknown).type();
    if (type == fs::file_type::regular) {
      listing.files.push_back({entry->path(), name});
    } else if (type == fs::file_type::none) {
      listing.unreadable.push_back(name);
    } else if (type == fs::file_type::directory && entry->is_symlink(unknown)) {
      listing.linked_folders.push_back(name);
    } else if (type == fs::file_type::directory) {
      listing.folders.push_back(name);
      AddFolder(entry->path(), name, listing);
    }
  }
  // The error belongs to this call alone: the folder above goes on with its next entry.
  if (error) listing.unreadable.push_back(below.empty() ? folder : below);
}

std::vector<PickedFile> Expand(const std::vector<std::string>& chosen, bool folder) {
  std::vector<PickedFile> files;
  for (const std::string& path : chosen) {
    if (folder) {
      files = ListFolder(path).files;
      // The empty name tells the caller that the path is the folder itself.
      if (files.empty()) files.push_back({path, ""});
    } else {
      files.push_back({path, fs::path(path).filename()});
    }
  }
  return files;
}

// SDL may call this on the main thread, which a large folder must not hold up.
template <bool kFolder>
void OnChosen(void*, const char* const* paths, int) {
  // SDL gives no list at all on an error, but an empty list when the player cancels.
  if (!paths) {
    recomp::WarnF("installer: no file dialog: %s\n", SDL_GetError());
    return Lasting<Pick>().Set(true, true);
  }
  // Copied, as SDL's strings need not outlive this call, while the worker runs later.
  std::vector<std::string> chosen;
  for (; *paths; ++paths) {
    if (**paths) chosen.emplace_back(*paths);
  }
  StartWorker(
      "file picker", [chosen] { Lasting<Pick>().Set(true, false, Expand(chosen, kFolder)); },
      [](const std::string&) { Lasting<Pick>().Set(true); });
}

}  // namespace

bool BeginPickFiles(bool folder) {
  // Before the dialog opens: a reset after it could wipe out an answer that has already come.
  Lasting<Pick>().Set(false);
  const SDL_PropertiesID dialog = SDL_CreateProperties();
  SDL_SetStringProperty(dialog, SDL_PROP_FILE_DIALOG_TITLE_STRING,
                        folder ? TrIn(PageLanguage(), "Choose the installed Varnholt folder")
                               : TrIn(PageLanguage(), "Choose both GOG installer files"));
  SDL_SetBooleanProperty(dialog, SDL_PROP_FILE_DIALOG_MANY_BOOLEAN, !folder);
  SDL_ShowFileDialogWithProperties(folder ? SDL_FILEDIALOG_OPENFOLDER : SDL_FILEDIALOG_OPENFILE,
                                   folder ? OnChosen<true> : OnChosen<false>, nullptr, dialog);
  SDL_DestroyProperties(dialog);
  return true;
}

bool PickedFiles(std::vector<PickedFile>* files) {
  Pick& pick = Lasting<Pick>();
  const std::lock_guard lock(pick.mu);
  if (pick.done) *files = pick.files;
  return pick.done;
}

bool PickerFailed() {
  const std::lock_guard lock(Lasting<Pick>().mu);
  return Lasting<Pick>().failed;
}

FolderListing ListFolder(const std::string& folder) {
  FolderListing listing;
  AddFolder(folder, {}, listing);
  for (const std::string& name : listing.unreadable) {
    recomp::WarnF("installer: %s in %s cannot be read\n", name.c_str(), folder.c_str());
  }
  for (const std::string& name : listing.linked_folders) {
    recomp::WarnF("installer: %s in %s is a link to a folder\n", name.c_str(), folder.c_str());
  }
  return listing;
}

}  // namespace qv::install
