/*
 * Copies the player's game folder into storage so that it gets its final name only when it is
 * whole. GameCopy::From checks the source, takes a lock, copies into a work folder, flushes that
 * and renames it as the last step. A step that cannot go on throws Stop, and CopyGame returns its
 * text; an empty string means that the game is installed. The Task carries the byte counts out and
 * the wish to cancel in.
 */
#include "port/install/copy_game.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <vector>

#include "base/scope_exit.h"
#include "platform/fd.h"
#include "platform/files.h"
#include "port/build_settings.h"
#include "port/folders.h"
#include "port/install/file_digest.h"
#include "port/install/page.h"
#include "port/install/picker.h"
#include "port/texts/ui_text.h"

namespace qv::install {
namespace {

namespace fs = std::filesystem;
namespace platform = recomp::platform;

// Lies within the storage folder, so that putting it in place is a rename and not a second copy.
constexpr char kWorkFolder[] = "game.part";
constexpr char kLockFile[] = "install.lock";
constexpr size_t kPieceSize = 1 << 20, kDirectPieceSize = 1 << 23;

// Ends the copy with the job's result.
struct Stop {
  std::string why;
};

// One is the other or lies in it.
bool Overlap(const fs::path& first, const fs::path& second) {
  std::error_code ignored;
  const fs::path a = fs::weakly_canonical(first, ignored),
                 b = fs::weakly_canonical(second, ignored);
  // Compares whole path components: "/a" and "/a/games" overlap because the first is used up,
  // while "/a/games" and "/a/games2" differ in their last part. A path that cannot be resolved is
  // empty here and counts as overlapping.
  const auto [rest_of_a, rest_of_b] = std::ranges::mismatch(a, b);
  return rest_of_a == a.end() || rest_of_b == b.end();
}

class GameCopy {
 public:
  GameCopy(const std::string& storage, const std::string& lang, Task& task)
      : storage_(storage), lang_(lang), task_(task) {}

  void From(const std::string& source) {
    // Both checks of the source come before anything is created in the storage folder.
    CheckExecutable(source);
    const FolderListing contents = ContentsOf(source);

    std::error_code error;
    fs::create_directories(storage_, error);
    // Held until From returns. It is declared before the tidying object and so destroyed after it,
    // which means the work folder is removed while other installers are still kept out.
    const platform::Fd lock(storage_ / kLockFile, {.write = true, .create = true});
    CheckWritten(error ? error : lock.error());
    if (!platform::TryLock(lock.get())) {
      throw Stop{
          TrIn(lang_, "Another Kestrune is installing the game. Wait until it has finished.")};
    }
    if (!GameIn(storage_, kInstalledGame).empty()) return;  // and so it has

    const auto remove_work = [&] { fs::remove_all(work_, error); };
    remove_work();  // of a run that was killed
    // Runs on every way out, a thrown Stop included. After a success the work folder has been
    // renamed, and there is nothing left to remove.
    const recomp::ScopeExit tidy(remove_work);
    // If the free space cannot be found out, available is the largest possible number and the copy
    // is tried anyway.
    if (fs::space(storage_, error).available < task_.total) throw NoRoom();
    // The empty name stands for the work folder itself, which has to exist before anything can go
    // into it.
    MakeFolder("");
    for (const std::string& name : contents.folders) MakeFolder(name);  // empty ones too
    for (const PickedFile& file : contents.files) Copy(file);

    // Otherwise a power cut could leave the folder in its place with files that are empty.
    for (const PickedFile& file : contents.files) Flush(file.name);
    for (const std::string& name : contents.folders) Flush(name);
    Flush("");
    MoveIntoPlace();
  }

 private:
  void CheckExecutable(const std::string& source) const {
    const std::string exe = ExecutableIn(source);
    if (exe.empty()) {
      throw Stop{TrIn(lang_,
                      "This folder does not hold varnholt.exe. Choose the folder in which the game "
                      "is installed.")};
    }
    const std::string digest = Sha256OfFile(exe);
    // An empty digest is taken to mean that the file could not be read.
    if (digest.empty()) throw Unreadable(kGameExecutable);
    const std::vector<std::string>& accepted = Build().game_digests;
    std::fprintf(stderr, "installer: %s has the SHA-256 digest %s\n", exe.c_str(), digest.c_str());
    if (accepted.empty()) {
      std::fputs("installer: this build lists no digests and accepts any executable\n", stderr);
    } else if (std::ranges::count(accepted, digest) == 0) {
      throw Stop{TrIn(lang_,
                      "This varnholt.exe is not the version that Kestrune was made for. Choose an "
                      "unmodified copy from the store.")};
    }
  }

  FolderListing ContentsOf(const std::string& source) {
    // A source inside the storage folder, or around it, would mix the original with the copy being
    // made.
    if (Overlap(source, storage_)) {
      throw Stop{TrIn(
          lang_, "Kestrune keeps its own files in {1}. Choose a copy that lies somewhere else.",
          {storage_})};
    }
    FolderListing listing = ListFolder(source);
    if (!listing.unreadable.empty()) throw Unreadable(listing.unreadable[0]);
    if (!listing.linked_folders.empty()) {
      throw Stop{TrIn(
          lang_, "{1} is a link to a folder. Put the folder itself in its place and try again.",
          {listing.linked_folders[0]})};
    }
    for (const PickedFile& file : listing.files) {
      std::error_code error;
      const uint64_t size = fs::file_size(file.path, error);
      if (error) throw Unreadable(file.name);
      // Adds to what is there, so the Task has to arrive with a total of zero. The sum serves the
      // check for free space and the message in NoRoom.
      task_.total += size;
    }
    return listing;
  }

  void MakeFolder(const std::string& name) const {
    std::error_code error;
    // Makes one level only, so a parent has to come before its children in the listing.
    fs::create_directory(work_ / name, error);
    CheckWritten(error);
  }

  // The copy may be written even if the original, from a disc perhaps, may not: translations change
  // it.
  void Copy(const PickedFile& file) {
    const platform::Fd from(file.path, {.read = true});
    if (from.error()) throw Unreadable(file.name);
    const platform::Fd to(work_ / file.name, {.write = true, .create = true, .truncate = true});
    CheckWritten(to.error());
    // The 1 only lets the loop begin. Each round tries a direct copy of up to 8 MiB; if that moves
    // nothing, a read of up to 1 MiB decides, and a read of 0 bytes is the end of the file. If
    // direct copies move all they are asked to, 10 MiB take rounds of 8, 2 and 0. The continue
    // below still adds its count to task_.done.
    for (size_t count = 1; count > 0; task_.done += count) {
      CheckCancel();
      count = platform::CopyDirectly(from.get(), to.get(), kDirectPieceSize);
      platform::BeginSync(to.get());
      if (count > 0) continue;
      if (platform::Read(from.get(), piece_.data(), piece_.size(), count))
        throw Unreadable(file.name);
      CheckWritten(platform::Write(to.get(), piece_.data(), count, count));
    }
  }

  void Flush(const std::string& name) const {
    CheckCancel();
    // Opened for reading because folders, which cannot be opened for writing, are flushed here
    // too.
    const platform::Fd entry(work_ / name, {.read = true});
    CheckWritten(entry.error() ? entry.error() : platform::Sync(entry.get()));
  }

  // Whatever has the game's name without being one is the player's, and is put aside.
  void MoveIntoPlace() const {
    CheckCancel();
    const fs::path game = storage_ / kInstalledGame;
    std::error_code error;
    // Looks at the link itself, so a dangling link under the game's name is also put aside. If
    // ".old1" is taken, the next round tries ".old2"; after a successful move the name is free and
    // the loop ends.
    for (int n = 1; fs::exists(fs::symlink_status(game, error)); ++n) {
      const fs::path aside = game.string() + ".old" + std::to_string(n);
      error = platform::MoveWithoutReplacing(game, aside);
      if (error == std::errc::file_exists) continue;
      CheckWritten(error);
      std::fprintf(stderr, "installer: %s held no game and is now %s\n", game.c_str(),
                   aside.c_str());
    }
    CheckWritten(platform::MoveWithoutReplacing(work_, game));
  }

  void CheckCancel() const {
    // The exception also makes From remove the work folder on its way out.
    if (task_.cancel) throw Stop{kCancelled};
  }

  void CheckWritten(std::error_code error) const {
    // A full disk is told apart first, because it has a message of its own with the space needed.
    if (error == std::errc::no_space_on_device) throw NoRoom();
    if (!error) return;
    throw Stop{TrIn(lang_, "Kestrune cannot write to {1} ({2}). Check that folder and try again.",
                    {storage_, error.message()})};
  }

  Stop NoRoom() const {
    // Needs the total from ContentsOf, so no writing may come before that.
    return {TrIn(lang_, "The game needs {1} MB in {2}. Make room there and try again.",
                 {Megabytes(task_.total), storage_})};
  }

  Stop Unreadable(const std::string& name) const {
    return {
        TrIn(lang_, "{1} cannot be read. Check its permissions, or choose another copy.", {name})};
  }

  // work_ is built from storage_ and must stay declared after it, as members are initialized in
  // the order of declaration.
  const fs::path storage_, work_ = storage_ / kWorkFolder;
  const std::string lang_;
  Task& task_;
  // One buffer serves all files, so Copy cannot run twice at the same time on one object.
  std::vector<char> piece_ = std::vector<char>(kPieceSize);
};

}  // namespace

std::string CopyGame(const std::string& source, const std::string& storage, const std::string& lang,
                     Task& task) {
  try {
    GameCopy(storage, lang, task).From(source);
    // Only Stop becomes a text; any other exception goes on to the caller.
    return {};
  } catch (const Stop& stop) {
    return stop.why;
  }
}

}  // namespace qv::install
