/*
 * Runs passes of the two-way copying between a machine's game folders and a shared folder, and
 * checks which files end up where. The tests put files down with a chosen age, where a negative
 * one lies in the future, run a pass and compare contents, counts and log. Most go through
 * Machine::Pass; where the full status or the moment of the pass matters, SyncFolderPass is called
 * directly. The last test plays random turns of two players and holds the result against rsync.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <optional>
#include <random>

#include "port/save_sync/machines.h"
#include "run_command.h"

namespace qv::test {
namespace {

TEST(SyncPass, TheNewerCopyWinsOnceItHasRested) {
  using Age = std::optional<std::chrono::nanoseconds>;
  struct Case {
    Age here, there;
    std::string now_here, now_there;
  };
  // A file is copied when it is more than 3 s old and more than 2 s newer than its counterpart,
  // and both limits are exclusive: at 3 s or a difference of 2 s nothing moves. A newer file that
  // is only 1 s old waits, and the older one is not copied over it meanwhile. Dates ahead of the
  // clock are compared like others, so two hours ahead beats one.
  const Case cases[] = {
      {3s + 1ns, {}, "ours", "ours"},       {3s, {}, "ours", ""},
      {{}, 3s + 1ns, "theirs", "theirs"},   {{}, 3s, "", "theirs"},
      {10s, 12s + 1ns, "ours", "ours"},     {10s, 12s, "ours", "theirs"},
      {12s + 1ns, 10s, "theirs", "theirs"}, {12s, 10s, "ours", "theirs"},
      {1s, 1h, "ours", "theirs"},           {1h, 1s, "ours", "theirs"},
      {1h, 24h * 365 * 50, "ours", "ours"}, {{}, -1h, "theirs", "theirs"},
      {1h, -1h, "theirs", "theirs"},        {-1h, 1h, "ours", "ours"},
      {-2h, -1h, "ours", "ours"},           {-1h, {}, "ours", "ours"},
  };
  TryAtOnce<Case>(cases, [](const Case& c) {
    const Machine machine;
    const Folder shared;
    if (c.here) Put(machine.games / "a.qvs", "ours", *c.here);
    if (c.there) Put(shared / "a.qvs", "theirs", *c.there);
    machine.Pass(shared.path());
    EXPECT_EQ(Contents(machine.games / "a.qvs"), c.now_here);
    EXPECT_EQ(Contents(shared / "a.qvs"), c.now_there);
    // Whatever the first pass did or left alone, a second one finds nothing more to do.
    EXPECT_EQ(machine.Pass(shared.path()), "0 sent, 0 received");
  });
}

TEST(SyncPass, TakesTheGamesFolderAndLooseSavedGamesAndNothingHidden) {
  const Machine machine;
  const Folder shared;
  // Two of these are sent: notes.txt, since a file in the games folder may have any name, and
  // loose.QVS, since a saved game beside it is known by its ending in either case. The map, the
  // hidden file, the one in a subfolder and the unfinished copy stay.
  for (const char* name : {"Games/notes.txt", "loose.QVS", "map.qvc", "Games/.hidden",
                           "Games/sub/deep.qvs", "Games/a.qvs.kestrune-part"}) {
    Put(machine.install / name, name, 1h);
  }
  for (const char* name : {"any.thing", ".stfolder", "sub/deep.qvs", "b.qvs.kestrune-part"}) {
    Put(shared / name, name, 1h);
  }
  // The link is followed and arrives as a file with the contents of its target, though the
  // target's own folder is passed over.
  fs::create_symlink(shared / "sub/deep.qvs", shared / "link.qvs");

  int sent = 0, received = 0;
  machine.Rest();
  testing::internal::CaptureStderr();
  const std::string status = SyncFolderPass(machine.data.path(), shared.path(), &sent, &received);
  EXPECT_EQ(machine.Pass(shared.path()), "0 sent, 0 received");
  // One line only: the second pass changed nothing and logs nothing.
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "qv: save sync " + status + "\n");
  EXPECT_THAT(status, testing::MatchesRegex("[0-2][0-9]:[0-5][0-9]: 4 save\\(s\\) in "
                                            "kestrune-......, 2 sent, 2 received"));
  EXPECT_EQ(sent, 2);
  EXPECT_EQ(received, 2);
  EXPECT_EQ(Contents(shared / "notes.txt"), "Games/notes.txt");
  EXPECT_EQ(Contents(shared / "loose.QVS"), "loose.QVS");
  EXPECT_EQ(Contents(machine.install / "Games/any.thing"), "any.thing");
  EXPECT_EQ(Contents(machine.install / "Games/link.qvs"), "sub/deep.qvs");
  // The existing "Games" was used, and no second folder with another spelling was made beside it.
  EXPECT_FALSE(fs::exists(machine.games));
}

TEST(SyncPass, OfTwoLocalCopiesTheNewerIsSentAndWhatArrivesGoesToTheGamesFolder) {
  const Machine machine;
  const Folder shared;
  // Names that differ only in case are one game, so the loose copy, an hour newer, is the one that
  // is sent.
  Put(machine.games / "A.qvs", "old", 3h);
  Put(machine.install / "a.qvs", "loose", 2h);
  machine.Pass(shared.path());
  EXPECT_EQ(FilesIn(shared.path()), (Files{{"a.qvs", "loose"}}));

  Put(shared / "a.qvs", "new", 1h);
  machine.Pass(shared.path());
  // The arriving game takes over the file in the games folder and its spelling. The loose copy is
  // not touched, though it is now older.
  EXPECT_EQ(FilesIn(machine.games), (Files{{"A.qvs", "new"}}));
  EXPECT_EQ(FilesIn(machine.install), (Files{{"a.qvs", "loose"}}));
}

TEST(SyncPass, PairsNamesAsTheGameSeesThemAndKeepsEachSidesSpelling) {
  const Machine machine;
  const Folder shared;
  Put(machine.games / "Auto.qvs", "old", 2h);
  Put(shared / "AUTO.qvs", "new", 1h);
  Put(machine.games / "Été.qvs", "new", 1h);
  Put(shared / "éTÉ.qvs", "old", 2h);
  // So pairing them by their form in that code page would let one overwrite the other. They must
  // stay two games, and each is copied to the other side.
  Put(machine.games / "да.qvs", "one", 2h);  // both are "??.qvs" in the game's code page
  Put(shared / "но.qvs", "other", 1h);
  machine.Pass(shared.path());
  EXPECT_EQ(
      FilesIn(machine.games),
      (Files{{"Auto.qvs", "new"}, {"Été.qvs", "new"}, {"да.qvs", "one"}, {"но.qvs", "other"}}));
  EXPECT_EQ(
      FilesIn(shared.path()),
      (Files{{"AUTO.qvs", "new"}, {"éTÉ.qvs", "new"}, {"да.qvs", "one"}, {"но.qvs", "other"}}));
}

// Games save under another name, delete the old file and move the new one to its name.
TEST(SyncPass, PutsNothingWhereTheGameHasJustDeletedAFile) {
  const Machine machine;
  const Folder shared;
  Put(shared / "a.qvs", "old", 1h);
  machine.Pass(shared.path());
  // The game is gone from its folder but has an older loose copy, so the shared one would be due
  // to be received.
  fs::rename(machine.games / "a.qvs", machine.install / "a.qvs");
  fs::last_write_time(machine.install / "a.qvs", kNow - 2h);
  int received = 0;
  // Called directly, to catch the moment right after the deletion. The file is only held back: the
  // Pass below brings it.
  SyncFolderPass(machine.data.path(), shared.path(), nullptr, &received);
  EXPECT_EQ(received, 0);
  EXPECT_EQ(FilesIn(machine.games), Files());
  EXPECT_EQ(machine.Pass(shared.path()), "0 sent, 1 received");
}

// Its date does not tell whether it is whole.
TEST(SyncPass, WatchesWhatIsDatedAheadBeforeItCopiesIt) {
  TryAtOnce<bool>({true, false}, [](const bool& up) {
    const Machine machine;
    const Folder shared;
    // Both directions are tried: up from the machine to the shared folder, and down from it.
    const fs::path from = up ? machine.games : fs::path(shared.path());
    const fs::path to = up ? fs::path(shared.path()) : machine.games;
    Put(from / "a.qvs", "a new", -1h);
    Put(to / "a.qvs", "old", 1h);
    // Completes the file while the first pass is under way and gives it the same date, so only the
    // contents show that it was not finished. That pass must leave the old copy in place, and the
    // next one takes the whole game.
    const std::jthread writer = PutSoon(from / "a.qvs", "a new game", -1h);
    EXPECT_EQ(machine.Pass(shared.path()), "0 sent, 0 received");
    EXPECT_EQ(Contents(to / "a.qvs"), "old");
    EXPECT_EQ(machine.Pass(shared.path()), up ? "1 sent, 0 received" : "0 sent, 1 received");
    EXPECT_EQ(Contents(to / "a.qvs"), "a new game");
  });
}

TEST(SyncPass, TellsWhatItCannotDoAndGoesOn) {
  const Machine machine;
  const Folder shared;
  Put(machine.games / "a.qvs", "a", 1h);
  Put(machine.games / "b.qvs", "b", 1h);
  // A folder stands where the copy of a.qvs should go, so that copy fails. It is counted, and
  // b.qvs is still sent.
  fs::create_directory(shared / "a.qvs");
  EXPECT_EQ(machine.Pass(shared.path()), "1 sent, 0 received, 1 failed");
  EXPECT_EQ(FilesIn(shared.path()), (Files{{"b.qvs", "b"}}));
  // This path is a file, so no folder can be made there, and the reason comes back as the status.
  EXPECT_EQ(SyncFolderPass(machine.data.path(), shared / "b.qvs", nullptr, nullptr),
            "the folder " + shared / "b.qvs" + " cannot be made");
}

std::map<std::string, fs::file_time_type> TimesIn(const fs::path& folder) {
  std::map<std::string, fs::file_time_type> times;
  for (const auto& entry : fs::directory_iterator(folder)) {
    times[entry.path().filename()] = entry.last_write_time();
  }
  return times;
}

// Two players save, overwrite and delete at random. A second set of folders is synced by rsync.
TEST(SyncPass, EndsLikeRsyncBothWays) {
  const Machine ours[2], reference[2];
  const Folder shared, reference_shared;
  const auto rsync = [](const fs::path& from, const fs::path& to) {
    // -u spares files that are newer at the destination, -t carries the dates over, and the window
    // treats dates up to 2 s apart as equal, like the pass does. Nothing is deleted, so a game one
    // player removes comes back from the shared folder.
    const std::string options = "rsync -rtu --modify-window=2 ";
    ASSERT_EQ(RunCommand(options + from.string() + "/ " + to.string()).exit_code, 0);
  };
  // A fixed seed, so a failure comes back in each run.
  std::mt19937 random(17);
  for (int round = 0; round < 8; ++round) {
    const int player = round % 2;
    for (int change = 0; change < 12; ++change) {
      const std::string name = std::to_string(random() % 12) + ".qvs";
      // All of one size: within its window rsync copies what differs in size, even the older file.
      const std::string contents = std::to_string(1000 + random() % 9000);
      // Each round starts 3 s later but spreads over 10 s, so a later save can be older than an
      // earlier one or within 2 s of it. Even the newest is over nine minutes old and needs no
      // rest.
      const auto age = 10min - std::chrono::seconds(3 * round + random() % 10);
      const bool deleted = random() % 5 == 0;
      for (const Machine* machine : {&ours[player], &reference[player]}) {
        Put(machine->games / name, contents, age);
        if (deleted) fs::remove(machine->games / name);
      }
    }
    // One pass copies both ways, for which rsync needs two runs: up first, then down.
    ours[player].Pass(shared.path());
    rsync(reference[player].games, reference_shared.path());
    rsync(reference_shared.path(), reference[player].games);

    SCOPED_TRACE(round);
    ASSERT_EQ(FilesIn(shared.path()), FilesIn(reference_shared.path()));
    ASSERT_EQ(FilesIn(ours[player].games), FilesIn(reference[player].games));
    // The dates must agree exactly, since they decide what wins in later rounds.
    EXPECT_EQ(TimesIn(shared.path()), TimesIn(reference_shared.path()));
  }
}

}  // namespace
}  // namespace qv::test
