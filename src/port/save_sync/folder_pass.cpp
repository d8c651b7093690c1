#include "port/save_sync/folder_pass.h"

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <ctime>
#include <map>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

#include "base/ascii.h"
#include "base/find_in.h"
#include "base/format.h"
#include "hle/kernel32/text.h"
#include "platform/files.h"
#include "platform/replacement.h"
#include "port/save_sync/safe_copy.h"
#include "port/worker.h"
#include "runtime/process/environment.h"

namespace qv {
namespace {

namespace fs = std::filesystem;
namespace platform = recomp::platform;
using save_sync::Copied;
using save_sync::SeenFile;

constexpr std::chrono::seconds kRest(3);
// A writer that has stalled for so long will not go on.
constexpr std::chrono::minutes kGivenUp(10);
constexpr size_t kLongestStatus = 199;

using Listing = std::map<std::string, SeenFile>;  // by the name as the game tells it apart

// What lasts is logged when it begins, and not at every pass.
void LogOnce(const fs::path& file, const char* what) {
  struct Log {
    std::mutex mu;
    std::set<std::string> lines;
  };
  std::string line = file.string() + " " + what;
  std::ranges::replace_if(
      line, [](uint8_t c) { return c < ' '; }, '?');
  const std::lock_guard lock(Lasting<Log>().mu);
  if (Lasting<Log>().lines.insert(line).second) {
    std::fprintf(stderr, "qv: save sync: %s\n", line.c_str());
  }
}

bool IsSavedGame(const fs::path& file) {
  return ascii::EqualNoCase(file.extension().string(), ".qvs");
}

// What others put into the shared folder in this form stays there, neither read nor replaced.
bool IsLink(const fs::path& path) {
  std::error_code ignored;
  const fs::file_status status = fs::symlink_status(path, ignored);
  return fs::is_symlink(status) ||
         (fs::is_regular_file(status) && fs::hard_link_count(path, ignored) > 1);
}

// A writer that stalls or dies leaves the beginning of a saved game, with a later time than the
// whole one has.
bool IsTornCopy(const SeenFile& file, const SeenFile* whole) {
  return whole && file.size < whole->size && IsSavedGame(file.path) &&
         save_sync::StartsWith(*whole, file);
}

enum class Files { kAll, kSavedGames, kShared };

// Of several files with one name, the newest stands for it, unless it is torn.
void List(const fs::path& folder, Files wanted, Listing& listing) {
  const std::vector<std::string> names = platform::NamesIn(folder);
  save_sync::FinishCopies(folder, names);
  for (const std::string& name : names) {
    if (name.starts_with('.') || name.ends_with(platform::kPartSuffix)) continue;
    if (wanted == Files::kSavedGames && !IsSavedGame(name)) continue;
    const auto file = save_sync::LookAt(folder / name, wanted == Files::kShared);
    if (!file && wanted == Files::kShared && IsLink(folder / name)) {
      LogOnce(folder / name, "is a link, but to no file in its folder, and is left alone");
    }
    if (!file) continue;
    SeenFile& listed = listing.emplace(recomp::win32::FoldHostName(name), *file).first->second;
    if (file->time > listed.time && !IsTornCopy(*file, &listed)) listed = *file;
  }
}

bool IsNewer(const SeenFile* file, const SeenFile* other) {
  return file && (!other || file->time - save_sync::kSameTime > other->time);
}

// A game may delete a file and move the new one to its name. In between it must not find one there.
bool MayLackAFile(const fs::path& games) {
  std::error_code missing;
  const fs::file_time_type changed = fs::last_write_time(games, missing);
  return !missing && std::chrono::abs(fs::file_time_type::clock::now() - changed) <= kRest;
}

enum class Way { kNone, kUp, kDown };

Way WayOf(const SeenFile* local, const SeenFile* remote, fs::file_time_type now, PassKind kind) {
  // A date ahead of our clock does not tell. Such a file is watched before it is copied.
  const auto rested = [now](const SeenFile* file) {
    return file->time < now - kRest || file->time > now;
  };
  if (IsNewer(local, remote) && (kind == PassKind::kLast || rested(local))) {
    return IsTornCopy(*local, remote) ? Way::kDown : Way::kUp;
  }
  if (!IsNewer(remote, local) || !rested(remote)) return Way::kNone;
  if (!IsTornCopy(*remote, local)) return Way::kDown;
  // The writer of a torn one may yet go on.
  return remote->time < now - kGivenUp ? Way::kUp : Way::kNone;
}

struct Counts {
  size_t names = 0;
  int sent = 0, received = 0, failed = 0;
};

Counts Exchange(const fs::path& install, const fs::path& games, const fs::path& shared,
                fs::file_time_type now, PassKind kind) {
  Listing in_games, there;
  List(games, Files::kAll, in_games);
  const bool may_lack_a_file = MayLackAFile(games);
  recomp::MakeDirs(games);
  Listing here = in_games;
  List(install, Files::kSavedGames, here);
  List(shared, Files::kShared, there);
  const auto watched = std::chrono::steady_clock::now() + kRest;

  std::set<std::string> keys;
  for (const Listing* side : {&here, &there}) {
    for (const auto& [key, file] : *side) keys.insert(key);
  }

  Counts counts{.names = keys.size()};
  const auto count = [&](Copied copied, const fs::path& folder, int& done) {
    done += copied == Copied::kDone;
    counts.failed += copied == Copied::kFailed;
    if (copied == Copied::kMisdated) {
      LogOnce(folder,
              "does not keep the dates of files, which tell newer saved games from older "
              "ones, so none is copied there");
    }
  };
  for (const std::string& key : keys) {
    const SeenFile* const local = recomp::FindIn(here, key);
    const SeenFile* const remote = recomp::FindIn(there, key);
    const SeenFile* const old = recomp::FindIn(in_games, key);
    const Way way = WayOf(local, remote, now, kind);
    if (way == Way::kNone) continue;
    if (way == Way::kDown && (kind == PassKind::kLast || (!old && may_lack_a_file))) continue;
    // What has changed since it was listed is neither copied nor replaced.
    const bool ahead = (local && local->time > now) || (remote && remote->time > now);
    if (ahead && kind != PassKind::kLast) std::this_thread::sleep_until(watched);
    if (way == Way::kUp) {
      const fs::path anew = shared / local->path.filename();
      if (!remote && IsLink(anew)) continue;
      count(remote ? CopyOver(*local, *remote) : CopyAnew(*local, anew), shared, counts.sent);
    } else {
      const fs::path name = (local ? local : remote)->path.filename();
      count(old ? CopyOver(*remote, *old) : CopyAnew(*remote, games / name), games,
            counts.received);
    }
  }
  return counts;
}

std::string TimeOfDay() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  ::localtime_r(&now, &local);
  return recomp::FormatText("%02d:%02d", local.tm_hour, local.tm_min);
}

std::string StatusLine(const Counts& counts, const fs::path& shared) {
  std::string line =
      recomp::FormatText("%s: %zu save(s) in %s, %d sent, %d received", TimeOfDay().c_str(),
                         counts.names, shared.filename().c_str(), counts.sent, counts.received);
  if (counts.failed > 0) line += recomp::FormatText(", %d failed", counts.failed);
  return line.substr(0, kLongestStatus);
}

}  // namespace

fs::path GamesFolder(const std::string& data_dir) {
  return platform::PathIn(fs::path(data_dir) / "install", "games");
}

std::string SyncFolderPass(const std::string& data_dir, const std::string& folder, int* up_out,
                           int* down_out, fs::file_time_type now, PassKind kind) {
  const fs::path games = GamesFolder(data_dir);
  recomp::MakeDirs(folder);
  if (std::error_code ignored; !fs::is_directory(folder, ignored)) {
    return "the folder " + folder + " cannot be made";
  }

  const Counts counts = Exchange(games.parent_path(), games, folder, now, kind);
  if (up_out) *up_out = counts.sent;
  if (down_out) *down_out = counts.received;
  const std::string status = StatusLine(counts, folder);
  if (counts.sent + counts.received + counts.failed > 0) {
    std::fprintf(stderr, "qv: save sync %s\n", status.c_str());
  }
  return status;
}

}  // namespace qv
