// Others write into the shared folder too. Nothing that they put there leads a pass out of it, or
// keeps it from the other saved games.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <functional>
#include <thread>

#include "held_file.h"
#include "port/save_sync/machines.h"

namespace qv::test {
namespace {

// The player's own, and not shared.
struct Home : Folder {
  Home() { Put(*this / "diary", "secret", 1h); }
  // This runs at the end of every trial that has a Home, before the base class removes the folder.
  // Comparing the whole map also catches a new file, such as the one that writing through the
  // dangling link would make.
  ~Home() {
    EXPECT_EQ(FilesIn(path()), (Files{{"diary", "secret"}}));
    EXPECT_EQ(fs::last_write_time(*this / "diary"), kNow - 1h);
  }
};

struct Trap {
  const char* what;
  std::function<void(const Home& home, const fs::path& place)> set;
};

// Besides leading to the diary, some of these could hold a pass up for good: /dev/zero has no end,
// and opening a pipe to read waits for a writer.
const Trap kTraps[] = {
    {"a link", [](auto& home, auto& place) { fs::create_symlink(home / "diary", place); }},
    {"a link from below",
     [](auto& home, auto& place) {
       // A relative link is resolved from the folder that it lies in, so the way to the diary is
       // reckoned from there.
       fs::create_symlink(fs::relative(home / "diary", place.parent_path()), place);
     }},
    {"a second name", [](auto& home, auto& place) { fs::create_hard_link(home / "diary", place); }},
    {"a dangling link", [](auto& home, auto& place) { fs::create_symlink(home / "new", place); }},
    {"a link to a folder", [](auto& home, auto& place) { fs::create_symlink(home.path(), place); }},
    {"a link to a device", [](auto&, auto& place) { fs::create_symlink("/dev/zero", place); }},
    {"a pipe", [](auto&, auto& place) { ::mkfifo(place.c_str(), 0666); }},
    {"a folder", [](auto&, auto& place) { fs::create_directory(place); }},
};

TEST(SyncOutsiders, WhatBearsThePartsNameIsNotWritten) {
  for (const Trap& trap : kTraps) {
    SCOPED_TRACE(trap.what);
    const Machine machine;
    const Folder shared;
    const Home home;
    Put(machine.games / "a.qvs", "ours", 1h);
    Put(machine.games / "b.qvs", "ours", 1h);
    trap.set(home, shared / ".sync-a.qvs.kestrune-part");
    trap.set(home, shared / ".sync-b.qvs");
    // Both games must go up in spite of the taken names, so the pass may neither write through
    // them nor give up.
    EXPECT_EQ(machine.Pass(shared.path()), "2 sent, 0 received");
    for (const char* name : {"a.qvs", "b.qvs"}) {
      // symlink_status does not follow links, so a link that was moved to the real name would fail
      // here.
      EXPECT_TRUE(fs::is_regular_file(fs::symlink_status(shared / name)));
      EXPECT_EQ(Contents(shared / name), "ours");
    }
  }
}

TEST(SyncOutsiders, WhatBearsASavedGamesNameIsNotRead) {
  for (const Trap& trap : kTraps) {
    // Without a game of our own the trap must bring nothing down; with one, it must not replace
    // ours.
    for (const bool have_one : {false, true}) {
      SCOPED_TRACE(trap.what);
      const Machine machine;
      const Folder shared;
      const Home home;
      Files expected = {{"b.qvs", "theirs"}};
      if (have_one) {
        Put(machine.games / "a.qvs", "ours", 2h);
        expected["a.qvs"] = "ours";
      }
      trap.set(home, shared / "a.qvs");
      Put(shared / "b.qvs", "theirs", 1h);
      machine.Pass(shared.path());
      // The trap stands under a.qvs, yet b.qvs beside it must still arrive.
      EXPECT_EQ(FilesIn(machine.games), expected);
      // This removes the link, the pipe or the empty folder itself, not what a link leads to. With
      // the name free again, our own a.qvs must be in the shared folder after the next pass.
      fs::remove(shared / "a.qvs");
      machine.Pass(shared.path());
      EXPECT_EQ(FilesIn(shared.path()), expected);
    }
  }
}

TEST(SyncOutsiders, WhatAppearsDuringThePassIsNotReadEither) {
  for (const Trap& trap : kTraps) {
    SCOPED_TRACE(trap.what);
    const Machine machine;
    const Folder shared;
    const Home home;
    Put(shared / "a.qvs", "theirs", 1h);
    // With the same size and time, a look at those two can't tell the diary from the file that was
    // listed.
    Put(shared / "b.qvs", "decoy.", 1h);  // as large and as old as the diary
    Put(shared / "c.qvs", "theirs", 1h);
    const HeldFile first(shared / "a.qvs");
    std::jthread pass([&] { machine.Pass(shared.path()); });
    EXPECT_TRUE(first.WaitForReader());
    // The pass has made its list and is held at a.qvs, so b.qvs is exchanged between its listing
    // and its copy.
    fs::remove(shared / "b.qvs");
    trap.set(home, shared / "b.qvs");
    first.Release();
    pass.join();
    EXPECT_EQ(FilesIn(machine.games), (Files{{"a.qvs", "theirs"}, {"c.qvs", "theirs"}}));
  }
}

TEST(SyncOutsiders, APartThatIsExchangedForALinkIsGivenUp) {
  const Machine machine;
  const Folder shared;
  const Home home;
  Put(machine.games / "a.qvs", "ours", 2h);
  const HeldFile source(machine.games / "a.qvs");
  std::jthread pass([&] { EXPECT_EQ(machine.Pass(shared.path()), "0 sent, 0 received"); });
  EXPECT_TRUE(source.WaitForReader());
  const std::string part = shared / ".sync-a.qvs.kestrune-part";
  // That the removal succeeds shows that the part has this name and is already there while the
  // source is held.
  EXPECT_TRUE(fs::remove(part));
  // If the pass opened the part again by its name, it would now write into the diary, which Home
  // would notice.
  fs::create_symlink(home / "diary", part);
  source.Release();
  pass.join();
}

// Where a move cannot refuse to replace, it is a second name for the copy, and then the end of the
// first.
TEST(SyncOutsiders, ACopyThatAKillLeftWithTwoNamesIsASavedGame) {
  const Machine first, second;
  const Folder shared;
  for (const fs::path& folder : {shared.path(), first.games}) {
    for (const char* name : {"a.qvs", "b.qvs"}) Put(folder / name, "whole", 2h);
    // Such a file has two names, as in the trap "a second name", but here the other is that of its
    // own part, so it must still be read.
    fs::create_hard_link(folder / "a.qvs", folder / ".sync-a.qvs.kestrune-part");
    // The first name for a part may have been taken.
    fs::create_hard_link(folder / "b.qvs", folder / ".sync-b.qvs.1.kestrune-part");
  }
  // The second machine goes first, while the shared files still have both names. Afterwards the
  // parts must be gone from both folders.
  second.Pass(shared.path());
  first.Pass(shared.path());
  for (const fs::path& folder : {shared.path(), first.games, second.games}) {
    EXPECT_EQ(FilesIn(folder), (Files{{"a.qvs", "whole"}, {"b.qvs", "whole"}}));
  }
}

TEST(SyncOutsiders, ThePlayersOwnLinksCount) {
  const Machine machine;
  const Folder shared, elsewhere;
  Put(elsewhere / "kept", "ours", 1h);
  fs::create_directories(machine.games);
  // Links in the player's own folder are followed, unlike those that others put into the shared
  // one. The shared folder may itself be reached through a link.
  fs::create_symlink(elsewhere / "kept", machine.games / "a.qvs");
  fs::create_hard_link(elsewhere / "kept", machine.games / "b.qvs");
  fs::create_directory_symlink(shared.path(), elsewhere / "link");
  machine.Pass(elsewhere / "link");
  EXPECT_EQ(FilesIn(shared.path()), (Files{{"a.qvs", "ours"}, {"b.qvs", "ours"}}));

  fs::remove(shared / "b.qvs");
  // Now both sides are one and the same file, which must be neither copied onto itself nor counted
  // as failed.
  fs::create_hard_link(machine.games / "b.qvs", shared / "b.qvs");
  EXPECT_EQ(machine.Pass(elsewhere / "link"), "0 sent, 0 received");
}

}  // namespace
}  // namespace qv::test
