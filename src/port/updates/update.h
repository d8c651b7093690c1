// Looks for a newer release of Kestrune, and fetches its file into the user's Downloads folder. The
// player unpacks it; nothing here runs it. Both work in the background, and whatever ends last
// decides the state.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace qv {

struct ReleaseFile {
  std::string url;     // empty when the release has no file for this platform
  uint64_t size = 0;   // 0 when the release does not tell
  std::string sha256;  // likewise empty
};

enum class Upd { kNone, kChecking, kLatest, kNewer, kDownloading, kDone, kFailed, kNotSaved };

struct Update {
  Upd state = Upd::kNone;

  // Of the latest release, in the states kLatest and kNewer.
  std::string tag;
  std::string page;
  ReleaseFile file;

  std::string saved_as;  // the file's name, in the state kDone

  // In the state kNotSaved: the file has arrived, but could not be written.
  std::string folder;
  std::string error;
};

// It never changes; news come as another object.
std::shared_ptr<const Update> CurrentUpdate();

void CheckForUpdates();
void DownloadUpdate(const Update& newer);

}  // namespace qv
