// A saved game survives whatever happens while a new one takes its place.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <functional>
#include <future>
#include <string>
#include <thread>

#include "full_disk.h"
#include "hle/guest_files.h"
#include "hle/kernel32/files.h"
#include "hle/kernel32/pending_files.h"
#include "platform/host_process.h"
#include "platform/replacement.h"
#include "temp_folder.h"

namespace recomp {
namespace {

namespace fs = std::filesystem;
using test::FullDisk;

// Checks how files that the guest rewrites through kernel32 calls reach the host's disk. A version
// begun with kCreateAlways stays pending: readers on the guest's side already get it by name,
// while the host's file in the overlay keeps the old contents until a handle is closed. The tests
// compare these two views, guest.Load for the guest and FileText for the host, and disturb the
// time between opening and closing with full disks, moves, kills, other threads and the end of the
// process. Tests that would end or limit the guest's process mostly run it in a forked child, and
// the parent then looks at what is left on the disk.
class Saving : public testing::Test {
 protected:
  fs::path saved() const { return guest.overlay() / "game.sav"; }
  // Counts what the overlay holds apart from the game, such as a pending part. The subtraction
  // takes for granted that game.sav is there: in an empty folder the result would wrap to a huge
  // number.
  size_t FilesBesideIt() const {
    return std::distance(fs::directory_iterator(guest.overlay()), fs::directory_iterator()) - 1;
  }

  GuestFiles guest;
};

TEST_F(Saving, LeavesTheOldGameUntilTheNewOneIsClosed) {
  ASSERT_TRUE(guest.Save("game.sav", "old"));
  const uint32_t file = guest.Open("GAME.SAV", kRead | kWrite, kCreateAlways);
  // CreateFile succeeds here and still sets an error: 183 is ERROR_ALREADY_EXISTS, by which a
  // guest learns that kCreateAlways replaced something.
  EXPECT_EQ(guest.error(), 183u);
  EXPECT_TRUE(guest.Write(file, "new"));
  // A flush is not the end of a save. The guest may write more, so the host's file must still be
  // the old one afterwards.
  EXPECT_TRUE(guest.Kernel("FlushFileBuffers", file));
  EXPECT_EQ(FileText(saved()), "old");
  EXPECT_EQ(guest.Load("Game.sav"), "new") << "the guest reads what it has written";
  // Copying by name has to read the pending version as well, or the guest would copy a game that
  // it believes it has replaced.
  EXPECT_TRUE(guest.Kernel("CopyFileA", "game.sav", "copy.sav", 0));
  EXPECT_EQ(guest.Load("copy.sav"), "new");
  EXPECT_EQ(FileText(saved()), "old");
  EXPECT_TRUE(guest.Close(file));
  EXPECT_EQ(FileText(saved()), "new");
  EXPECT_EQ(FilesBesideIt(), 1u) << "the copy";
}

// Here the old version lies in the game's folder, which stays untouched: the new one goes
// elsewhere and hides it, both while it is pending and after the close.
TEST_F(Saving, ReadsBackANewVersionOfTheGamesOwnFile) {
  PutContents(guest.game_dir() / "game.sav", "old");
  const uint32_t file = guest.Open("game.sav", kWrite, kCreateAlways);
  EXPECT_TRUE(guest.Write(file, "new"));
  EXPECT_EQ(guest.Load("GAME.sav"), "new");
  EXPECT_TRUE(guest.Close(file));
  EXPECT_EQ(guest.Load("GAME.sav"), "new");
  EXPECT_EQ(FileText(guest.game_dir() / "game.sav"), "old");
}

// Attributes, times and size, as every function that tells them lays them out.
struct FileFacts {
  // One word of attributes and three times of two words each, 28 bytes from the start of all three
  // structures.
  std::array<uint32_t, 7> attributes_and_times;
  uint32_t size;
  bool operator==(const FileFacts&) const = default;
};

TEST_F(Saving, TellsOfTheNewGameByNameWhatItsHandleTells) {
  // All the calls below fill this one buffer, so the facts are copied out of it at once. The
  // largest structure, that of a file search, takes 320 bytes.
  const uint32_t data = guest.Alloc(320);
  // The kernel call is an argument and so has filled the buffer before the body reads it. Searches
  // report failure with kNoHandle instead of zero, hence the second check.
  const auto facts = [&](uint32_t succeeded, uint32_t size_at) {
    EXPECT_TRUE(succeeded && succeeded != kNoHandle);
    return FileFacts{Rd<std::array<uint32_t, 7>>(data), Rd32(data + size_at)};
  };
  const auto by_handle = [&](uint32_t file) {
    // This structure has the volume's serial number between the times and the size, which moves
    // the low word of the size from 32 to 36.
    return facts(guest.Kernel("GetFileInformationByHandle", file, data), 36);
  };
  const auto by_name = [&] {
    return facts(guest.Kernel("GetFileAttributesExW", u"Game.SAV", 0, data), 32);
  };
  const auto in_search = [&] { return facts(guest.Kernel("FindFirstFileA", "*.sav", data), 32); };

  // The first round replaces a file of the game's own folder, the second one that is already in
  // the overlay.
  for (const fs::path& folder : {guest.game_dir(), guest.overlay()}) {
    const fs::path old = folder / "game.sav";
    PutContents(old, "old");
    // An hour's difference shows up any answer that mixes the size of one version with the times
    // of the other.
    fs::last_write_time(old, fs::file_time_type::clock::now() - std::chrono::hours(1));
    const FileFacts before = by_name();
    EXPECT_EQ(before.size, 3u);

    const uint32_t file = guest.Open("game.sav", kWrite, kCreateAlways);
    EXPECT_TRUE(guest.Write(file, "new and longer"));
    const FileFacts written = by_handle(file);
    EXPECT_EQ(written.size, 14u);
    EXPECT_EQ(by_name(), written);
    EXPECT_EQ(in_search(), written);
    const uint32_t search = guest.Kernel("FindFirstFileA", "*", data);
    // Starts as success because the first hit may be the game already. If the search runs out, it
    // ends as 0 and the check in `facts` fails.
    uint32_t found = 1;
    while (GStr(data + 44) != "game.sav" && found) {
      found = guest.Kernel("FindNextFileA", search, data);
    }
    EXPECT_EQ(facts(found, 32), written);
    {
      const FullDisk disk(4096);
      EXPECT_FALSE(guest.Write(file, std::string(5000, 'n')));
      EXPECT_EQ(by_name(), before) << "the old game is what a reader gets again";
      EXPECT_EQ(in_search(), before);
      // Cutting the file at the handle's position gives up the bytes that did not fit. The pending
      // version is then complete again and can be finished, even though the disk is still full.
      EXPECT_TRUE(guest.Kernel("SetEndOfFile", file));
    }
    // Asked before the close, since the handle is gone afterwards. Putting the new game in place
    // must change neither its times nor its attributes.
    const FileFacts closed = by_handle(file);
    EXPECT_TRUE(guest.Close(file));
    EXPECT_EQ(by_name(), closed);
    EXPECT_EQ(in_search(), closed);
  }
}

TEST_F(Saving, FailsOnAFullDiskAndLeavesTheOldGame) {
  ASSERT_TRUE(guest.Save("game.sav", "old"));
  const std::string large(5000, 'n');
  const FullDisk disk(4096);
  const uint32_t file = guest.Open("game.sav", kWrite, kCreateAlways);
  EXPECT_FALSE(guest.Write(file, large));
  // ERROR_DISK_FULL. The close below has to report it a second time, for games that ignore what a
  // write returns.
  EXPECT_EQ(guest.error(), 112u);
  EXPECT_EQ(guest.Load("game.sav"), "old") << "a game may forget to close what has failed";
  EXPECT_FALSE(guest.Close(file)) << "a game that looks only here must notice, too";
  EXPECT_EQ(guest.error(), 112u);
  EXPECT_EQ(guest.Load("game.sav"), "old");
  // The incomplete version must be removed by the failed close, not left beside the old game.
  EXPECT_EQ(FilesBesideIt(), 0u);
}

TEST_F(Saving, GoesOnOnceTheDiskHasRoom) {
  ASSERT_TRUE(guest.Save("game.sav", "old"));
  const std::string large(5000, 'n');
  const uint32_t file = guest.Open("game.sav", kWrite, kCreateAlways);
  EXPECT_TRUE(guest.Write(file, "head"));
  {
    const FullDisk disk(4096);
    // Some of these bytes may fit before the limit is reached. The handle must nevertheless stay
    // at offset 4, behind "head", so that the same write can be repeated.
    EXPECT_FALSE(guest.Write(file, large));
  }
  EXPECT_TRUE(guest.Write(file, large));
  EXPECT_TRUE(guest.Close(file));
  // Compared inside EXPECT_TRUE, so that a failure does not print thousands of letters.
  EXPECT_TRUE(guest.Load("game.sav") == "head" + large);
}

// The guest may give up what did not fit and save something smaller.
TEST_F(Saving, CompletesAFileThatEndsBeforeWhatFailed) {
  ASSERT_TRUE(guest.Save("game.sav", "old"));
  const FullDisk disk(4096);
  const uint32_t file = guest.Open("game.sav", kWrite, kCreateAlways);
  EXPECT_TRUE(guest.Write(file, "small"));
  EXPECT_FALSE(guest.Write(file, std::string(5000, 'n')));
  // The failed write has not moved the handle, so the end is set at 5, right behind "small", and
  // the close succeeds on the full disk.
  EXPECT_TRUE(guest.Kernel("SetEndOfFile", file));
  EXPECT_TRUE(guest.Close(file));
  EXPECT_EQ(guest.Load("game.sav"), "small");
}

// To change one of the game's own files, the guest gets a copy. A cut one would hide the file.
TEST_F(Saving, RefusesToChangeAFileThatTheDiskCannotCopy) {
  const std::string large(5000, 'o');
  PutContents(guest.game_dir() / "large", large);
  const FullDisk disk(4096);
  // kOpenAlways keeps the contents, so they must be copied before the guest can write. Only 4096
  // of the 5000 bytes fit, and the open fails instead of handing out a cut copy.
  EXPECT_EQ(guest.Open("large", kWrite, kOpenAlways), kNoHandle);
  EXPECT_EQ(guest.error(), 112u);
  EXPECT_TRUE(guest.Load("large") == large);
}

TEST_F(Saving, SharesTheNewGameBetweenHandles) {
  ASSERT_TRUE(guest.Save("game.sav", "old"));
  const uint32_t first = guest.Open("game.sav", kWrite, kCreateAlways);
  EXPECT_TRUE(guest.Write(first, "abcdef"));
  // Opening by name joins the pending version instead of the old file. Each handle has its own
  // position: this one starts at 0 and turns "abcdef" into "ABcdef", while the first stays at 6.
  const uint32_t second = guest.Open("game.sav", kWrite, kOpenExisting);
  EXPECT_TRUE(guest.Write(second, "AB"));
  EXPECT_EQ(FileText(saved()), "old");
  // A handle that is never closed must not hold a finished game back.
  EXPECT_TRUE(guest.Close(second));
  EXPECT_EQ(FileText(saved()), "ABcdef");
  // The version is finished by now, so a late write through the remaining handle goes straight
  // into the saved file, at offset 6.
  EXPECT_TRUE(guest.Write(first, "gh"));
  EXPECT_EQ(FileText(saved()), "ABcdefgh");
  EXPECT_TRUE(guest.Save("game.sav", "newest"));
  // The version of this handle has been replaced by a whole new save. Closing it must not bring
  // the older one back.
  EXPECT_TRUE(guest.Close(first));
  EXPECT_EQ(FileText(saved()), "newest");
}

TEST_F(Saving, LosesNothingThatOlderHandlesWrite) {
  const uint32_t first = guest.Open("log", kWrite, kCreateNew);
  EXPECT_TRUE(guest.Write(first, "one "));
  // This empties the file for the first handle too, whose position stays at 4. "new " fills bytes
  // 0 to 3, "two " follows at 4 and "three" at 8, so nothing that was written after the emptying
  // is lost.
  const uint32_t second = guest.Open("log", kWrite, kCreateAlways);
  EXPECT_TRUE(guest.Write(second, "new "));
  EXPECT_TRUE(guest.Write(first, "two "));
  EXPECT_TRUE(guest.Close(second));
  EXPECT_TRUE(guest.Write(first, "three"));
  EXPECT_TRUE(guest.Close(first));
  EXPECT_EQ(guest.Load("log"), "new two three");
}

TEST_F(Saving, AllowsForRemovingAndMovingTheFileMeanwhile) {
  // Leaves a finished "old" on the disk and a pending "new" behind the returned handle.
  const auto begin = [this](const char* name) {
    EXPECT_TRUE(guest.Save(name, "old"));
    const uint32_t file = guest.Open(name, kWrite, kCreateAlways);
    EXPECT_TRUE(guest.Write(file, "new"));
    return file;
  };
  const uint32_t removed = begin("removed");
  // The close that follows must not let the deleted file appear again.
  EXPECT_TRUE(guest.Kernel("DeleteFileA", "removed"));
  EXPECT_TRUE(guest.Close(removed));
  EXPECT_EQ(guest.Load("removed"), "(none)");

  const uint32_t moved = begin("moved");
  // The pending version has to follow the file to its new name, which the guest may also spell in
  // another case. Otherwise the close would recreate "moved" and leave "old" in "target".
  EXPECT_TRUE(guest.Kernel("MoveFileA", "MOVED", "target"));
  EXPECT_TRUE(guest.Close(moved));
  EXPECT_EQ(guest.Load("moved"), "(none)");
  EXPECT_EQ(guest.Load("target"), "new");

  const uint32_t in_folder = begin("folder\\file");
  // Here the file's own name stays and a folder above it changes, so pending files below that
  // folder must be found as well.
  EXPECT_TRUE(guest.Kernel("MoveFileA", "folder", "elsewhere"));
  EXPECT_TRUE(guest.Close(in_folder));
  EXPECT_EQ(guest.Load("elsewhere\\file"), "new");

  const uint32_t replaced = begin("replaced");
  // The copy is newer than the pending version and wins. Had the handle's version been put in
  // place, the file would read "newnewer".
  EXPECT_TRUE(guest.Kernel("CopyFileA", "target", "replaced", 0));
  EXPECT_TRUE(guest.Write(replaced, "newer"));
  EXPECT_TRUE(guest.Close(replaced));
  EXPECT_EQ(guest.Load("replaced"), "new");
}

// Many games save under another name and then move the result over the old game.
TEST_F(Saving, NeverMovesAnIncompleteFileOverAGoodOne) {
  ASSERT_TRUE(guest.Save("game.sav", "old"));
  // An older complete "temp" exists on purpose: the move must neither take the incomplete version
  // nor fall back on this one and report success.
  ASSERT_TRUE(guest.Save("temp", "left behind"));
  const FullDisk disk(4096);
  const uint32_t file = guest.Open("temp", kWrite, kCreateAlways);
  EXPECT_FALSE(guest.Write(file, std::string(5000, 'n')));
  EXPECT_FALSE(guest.Kernel("MoveFileExW", u"temp", u"game.sav", 1));
  EXPECT_EQ(guest.error(), 112u);
  EXPECT_EQ(guest.Load("game.sav"), "old");
}

TEST_F(Saving, EmptiesAFileThroughAHandleThatOnlyReads) {
  ASSERT_TRUE(guest.Save("game.sav", "old"));
  // kCreateAlways empties the file whatever access was asked for. Nothing can be written through
  // this handle, so the close must put an empty version in place without a single write; 5 is
  // ERROR_ACCESS_DENIED.
  const uint32_t file = guest.Open("game.sav", kRead, kCreateAlways);
  EXPECT_FALSE(guest.Write(file, "new"));
  EXPECT_EQ(guest.error(), 5u);
  EXPECT_TRUE(guest.Close(file));
  EXPECT_EQ(guest.Load("game.sav"), "");
}

TEST_F(Saving, RespectsAReadOnlyFile) {
  ASSERT_TRUE(guest.Save("game.sav", "old"));
  // Renaming a file over another asks only for rights to the folder, so the host would not refuse
  // by itself. The permissions of the old file have to be checked.
  fs::permissions(saved(), fs::perms::owner_read);
  EXPECT_FALSE(guest.Save("game.sav", "new"));
  EXPECT_EQ(guest.error(), 5u);
  EXPECT_EQ(guest.Load("game.sav"), "old");
}

TEST_F(Saving, WorksThroughALinkToTheDataFolder) {
  const fs::path link = guest.data_dir().parent_path().parent_path() / "link";
  fs::create_directory_symlink(guest.data_dir().parent_path(), link);
  ::setenv("XDG_DATA_HOME", link.c_str(), 1);
  // The first round creates the file and the second replaces it, which are different paths through
  // the saving code.
  for (const char* text : {"first", "second"}) {
    EXPECT_TRUE(guest.Save("game.sav", text));
    EXPECT_EQ(FileText(saved()), text);
  }
}

TEST_F(Saving, MovesGamesToAFolderOnAnotherDisk) {
  // /dev/shm is usually a file system of its own. The host cannot rename across file systems, so
  // the move has to copy the contents and then remove the source.
  const test::TempFolder disk("/dev/shm");
  fs::create_directories(guest.overlay());
  fs::create_directory_symlink(disk.path(), guest.overlay() / "Saves");
  ASSERT_TRUE(guest.Save("temp", "new"));
  EXPECT_TRUE(guest.Kernel("MoveFileA", "temp", "Saves\\game.sav"));
  EXPECT_EQ(FileText(disk / "game.sav"), "new");
  EXPECT_EQ(guest.Load("temp"), "(none)");
}

TEST_F(Saving, WritesToTheFileThatALinkNames) {
  const fs::path shared = guest.data_dir() / "shared.sav";
  PutContents(shared, "old");
  fs::create_directories(guest.overlay());
  // A rename over this name would replace the link itself and leave the shared file old. The link
  // must be followed before the new version is put in place.
  fs::create_symlink(shared, saved());
  EXPECT_TRUE(guest.Save("game.sav", "new"));
  EXPECT_EQ(FileText(shared), "new");
  EXPECT_EQ(guest.Load("game.sav"), "new");
}

TEST_F(Saving, TakesNamesOfAnyLength) {
  // The host's names have at most 255 bytes, and an accent takes two.
  for (const std::string& name : {std::string(255, 'n'), "n" + std::string(127, '\xE9')}) {
    // With 255 bytes already used, no suffix can be added for a pending file, so the replacing
    // round needs another name for it. The second name has 1 + 127 * 2 = 255 bytes on the host.
    for (const char* text : {"first", "second"}) {
      EXPECT_TRUE(guest.Save(name, text));
      EXPECT_EQ(guest.Load(name), text);
    }
  }
}

// Runs `body` in a process of its own.
pid_t Fork(const std::function<void()>& body) {
  const pid_t child = ::fork();
  if (child == 0) {
    body();
    // Leaves without destructors and exit handlers, which belong to the parent. Without it the
    // child would return into the test and run on as a second copy of it.
    std::_Exit(0);
  }
  return child;
}
// Returns the raw status, which is 0 only for a child that ended by itself with exit code 0.
int Wait(pid_t child) {
  int status = 0;
  ::waitpid(child, &status, 0);
  return status;
}

// Complete: one letter from end to end.
bool IsWhole(const std::string& game, size_t size) {
  // The size is compared first, as a cut game may still be of one letter. A mixture of two
  // versions has the right size but a second letter.
  return game.size() == size && game.find_first_not_of(game[0]) == game.npos;
}
constexpr size_t kGameSize = 300'000;

TEST_F(Saving, SurvivesKillsAtAnyMoment) {
  constexpr int kKills = 25;
  ASSERT_TRUE(guest.Save("game.sav", std::string(kGameSize, 'a')));
  int saves[2];  // a byte for each game that is saved
  ASSERT_EQ(::pipe(saves), 0);
  // The pause before the kill grows by 300 microseconds a round, from 0 to 7200, so the kills hit
  // different stages of a save.
  for (int kill = 0; kill < kKills; ++kill) {
    const pid_t child = Fork([&] {
      for (char version = 'b';; version = version == 'z' ? 'b' : static_cast<char>(version + 1)) {
        const uint32_t file = guest.Open("game.sav", kWrite, kCreateAlways);
        // Three writes of 100,000 bytes give a kill the chance to land between two parts of one
        // version.
        for (int part = 0; part < 3; ++part) {
          guest.Write(file, std::string(kGameSize / 3, version));
        }
        guest.Close(file);
        if (::write(saves[1], &version, 1) != 1) std::_Exit(1);
      }
    });
    char version = 0;
    // Blocks until the pipe holds the byte of a game that was saved, so the test cannot pass with
    // children that never save.
    ASSERT_EQ(::read(saves[0], &version, 1), 1);
    ::usleep(static_cast<useconds_t>(300 * kill));
    ::kill(child, SIGKILL);
    // The child must be gone before the folder is inspected, or it could still change what is
    // being read.
    Wait(child);
    ASSERT_TRUE(IsWhole(FileText(saved()), kGameSize)) << "after kill " << kill;
    ASSERT_LE(FilesBesideIt(), 1u) << "what a kill leaves behind must not pile up";
  }

  // The guest never sees what the kills left behind.
  const uint32_t found = guest.Alloc(320);
  const uint32_t search = guest.Kernel("FindFirstFileA", "game*", found);
  EXPECT_EQ(GStr(found + 44), "game.sav");
  // A leftover whose name begins like the game's would match the pattern too and show up here as a
  // second file.
  EXPECT_FALSE(guest.Kernel("FindNextFileA", search, found));
  // The next successful save also clears away what the last kill may have left.
  EXPECT_TRUE(guest.Save("game.sav", "at last"));
  EXPECT_EQ(FilesBesideIt(), 0u);
}

TEST_F(Saving, KeepsGamesOfTwoProgramsWhole) {
  ASSERT_TRUE(guest.Save("game.sav", std::string(kGameSize, 'a')));
  const auto save = [&](char version) {
    return Fork([this, version] {
      for (int i = 0; i < 20; ++i) {
        // A save has to succeed even while the other process is in the middle of its own; neither
        // may spoil the other's pending version.
        if (!guest.Save("game.sav", std::string(kGameSize, version))) std::_Exit(1);
      }
    });
  };
  const pid_t first = save('b');
  const pid_t second = save('c');
  // WNOHANG makes this a poll: 0 means that the first child still runs, and the game is read again
  // in the meantime.
  while (::waitpid(first, nullptr, WNOHANG) == 0) {
    ASSERT_TRUE(IsWhole(FileText(saved()), kGameSize));
  }
  EXPECT_EQ(Wait(second), 0);
  EXPECT_TRUE(IsWhole(FileText(saved()), kGameSize));
  EXPECT_EQ(FilesBesideIt(), 0u);
}

// One thread saves while others read, copy and remove.
TEST_F(Saving, KeepsGamesWholeBetweenThreads) {
  constexpr int kRounds = 100;
  const auto call = [](const char* name, auto... args) {
    // Uses the context of the calling thread, so that several threads can call the kernel at once.
    return CallGuest(CurrentThread()->ctx, hle::ThunkFor("kernel32.dll", name),
                     {static_cast<uint64_t>(args)...});
  };
  const uint32_t game = guest.Text("game.sav");
  const uint32_t copy = guest.Text("copy.sav");
  ASSERT_TRUE(guest.Save("game.sav", std::string(10'000, 'a')));
  const auto run = [&](const std::function<void(int)>& body) {
    // `body` is captured by value because the function object that it refers to may be gone when
    // `run` returns, while the thread still needs it.
    return std::jthread([&, body] {
      EnterThread(CreateGuestThread(0));
      const hle::DepthScope host_code(1);
      for (int round = 0; round < kRounds; ++round) body(round);
    });
  };
  const std::jthread saver = run([&](int round) {
    const std::string text(10'000, static_cast<char>('a' + round % 26));
    const auto file = OpenGuestFile("game.sav", kWrite, Disposition::kCreateAlways).file;
    // Ten separate writes leave many moments at which a reader could catch an incomplete game.
    for (size_t done = 0; done < text.size(); done += 1000) file->Write(&text[done], 1000);
    EXPECT_EQ(file->Close(), 0u);
  });
  const std::jthread copier = run([&](int) {
    if (!call("CopyFileA", game, copy, 0)) return;
    call("DeleteFileA", copy);
  });
  // The returned thread is a temporary and is joined at the end of this statement, while the saver
  // and the copier are joined at the end of the test.
  run([&](int) {
    EXPECT_TRUE(IsWhole(FileText(saved()), 10'000));
    // 0xFFFFFFFF says that there is no such file. The name must not vanish even for an instant
    // while versions change.
    EXPECT_NE(call("GetFileAttributesA", game), 0xFFFFFFFF);
  });
}

// On a slow disk a write takes seconds.
TEST_F(Saving, TellsOfAGameWhileAnotherThreadWritesIt) {
  ASSERT_TRUE(guest.Save("game.sav", "old"));
  int disk[2];
  ASSERT_EQ(::pipe(disk), 0);
  std::error_code error;
  // A pipe plays the slow disk. It holds far less than the 300,000 bytes of the game, so the
  // writer gets stuck until the test reads.
  FileObject file(disk[1], true, BeginPending("game.sav", saved(), error));
  std::string game(kGameSize, 'n');
  const std::jthread writer([&] { file.Write(game.data(), game.size()); });
  std::string read(kGameSize, ' ');
  ASSERT_EQ(::read(disk[0], read.data(), 1), 1) << "the write is under way";
  // Asks on a thread of its own, so that a query which waits for the writer fails by timeout
  // instead of hanging the test here.
  const auto told = std::async(std::launch::async, [] {
    platform::FileStatus status;
    return FindReadablePending("game.sav")->GetStatus(status);
  });
  EXPECT_EQ(told.wait_for(std::chrono::seconds(5)), std::future_status::ready);
  // Empties the pipe so that the writer can finish. Both threads are waited for at the end of the
  // scope, which is also why the check above must not return early.
  for (size_t done = 1; done < game.size();) done += ::read(disk[0], read.data(), read.size());
}

// Games leave files to the system when they end.
TEST_F(Saving, FinishesWhatTheGuestLeavesOpenUnlessItFails) {
  constexpr uint32_t kThisProcess = 0xFFFFFFFF, kAnother = 0x1000;
  const auto end = [&](const char* how, auto... args) {
    EXPECT_TRUE(guest.Save("game.sav", "old"));
    const pid_t child = Fork([&] {
      const uint32_t file = guest.Open("game.sav", kWrite, kCreateAlways);
      guest.Write(file, "new");
      guest.Kernel("FlushFileBuffers", file);
      // Calls that end the process do not come back. If one does, as for another process, the
      // child leaves through _Exit in Fork with its file still pending, and the old game stays.
      guest.Kernel(how, args...);
    });
    Wait(child);
    return guest.Load("game.sav");
  };
  EXPECT_EQ(end("ExitProcess", 0), "new");
  // An exit code of 0 counts as an orderly end, whose open files are finished. The code 3 below
  // counts as a failure, whose half-done work must not replace a good game.
  EXPECT_EQ(end("TerminateProcess", kThisProcess, 0), "new");
  EXPECT_EQ(end("TerminateProcess", kThisProcess, 3), "old");
  EXPECT_EQ(end("TerminateProcess", kAnother, 0), "old") << "this process goes on";
  EXPECT_EQ(end("DebugBreak"), "old");
}

TEST_F(Saving, EndsTheGuestAlsoWhenItsFilesCannotBeFinished) {
  ASSERT_TRUE(guest.Save("game.sav", "old"));
  const fs::path log = guest.data_dir() / "log";
  const int status = Wait(Fork([&] {
    platform::RedirectOutput(log);
    const FullDisk disk(4096);
    guest.Write(guest.Open("game.sav", kWrite, kCreateAlways), std::string(5000, 'n'));
    guest.Kernel("TerminateProcess", -1, 0);
    // Reached only if the guest was not ended. The status of 0 checked below therefore proves that
    // TerminateProcess did its work despite the failed file.
    std::_Exit(1);
  }));
  EXPECT_EQ(status, 0);
  EXPECT_EQ(guest.Load("game.sav"), "old");
  EXPECT_NE(FileText(log).find("game.sav keeps its old contents: File too large"),
            std::string::npos)
      << FileText(log);
}

TEST_F(Saving, LeavesTheOldGameWhenTheDiskFillsUpAsAnotherThreadEndsTheGuest) {
  // The game is twice as large as the room, 32 MiB against 16, so its write is bound to fail, but
  // it takes long enough for the other thread to end the guest meanwhile.
  constexpr size_t kRoom = 16 << 20;
  ASSERT_TRUE(guest.Save("game.sav", "old"));
  Wait(Fork([&] {
    const std::string large(2 * kRoom, 'n');
    const FullDisk disk(kRoom);
    std::thread([&] {
      const auto file = OpenGuestFile("game.sav", kWrite, Disposition::kCreateAlways).file;
      file->Write(large.data(), large.size());
      ::pause();
    }).detach();
    const fs::path part = saved().string() + std::string(platform::kPartSuffix);
    // With an error code the queries do not throw while the part is still missing. The loop waits
    // until it has bytes, which shows that the write has begun.
    std::error_code missing;
    while (!fs::exists(part, missing) || fs::file_size(part, missing) == 0) ::usleep(100);
    guest.Kernel("ExitProcess", 0);
  }));
  // Compares only the size, 3 for "old", so that a failure does not print megabytes.
  EXPECT_EQ(FileText(saved()).size(), 3u) << "a part of the new game has taken its place";
}

}  // namespace
}  // namespace recomp
