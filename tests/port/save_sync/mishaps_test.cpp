// Whatever happens during a pass, a real name holds a whole saved game, and the newest is not lost.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <thread>

#include "full_disk.h"
#include "held_file.h"
#include "port/save_sync/machines.h"
#include "refuse_call.h"

namespace qv::test {
namespace {

// Longer than one piece of a copy.
const std::string kOld(70'000, 'o'), kNew(150'000, 'n');

// One file comes down over an old one, and a new one goes up.
struct Scene {
  // Here down.qvs is two hours old and in the shared folder one hour, so the shared one is the
  // newer and must come down; ours.qvs exists only here and must go up.
  explicit Scene(bool is_simple = false) : simple(is_simple) {
    Put(machine.games / "down.qvs", kOld, 2h);
    Put(shared / "down.qvs", kNew, 1h);
    Put(machine.games / "ours.qvs", kNew, 1h);
  }

  // Names that begin with a dot are let off, because a stopped pass may leave an unfinished part
  // under one. Under every other name the contents must be wholly kOld or wholly kNew. Only
  // down.qvs has to exist, since it was on both sides from the start, while ours.qvs may not have
  // been sent yet.
  static void ExpectWhole(const fs::path& folder) {
    const Files files = FilesIn(folder);
    EXPECT_TRUE(files.contains("down.qvs"));
    for (const auto& [name, contents] : files) {
      EXPECT_TRUE(name.starts_with('.') || contents == kOld || contents == kNew) << name;
    }
  }

  // FilesIn also lists names that begin with a dot, so comparing whole maps demands that the parts
  // left by the stopped pass are gone too.
  void ExpectTheNextPassToFinish() const {
    machine.Pass(shared);
    const Files all = {{"down.qvs", kNew}, {"ours.qvs", kNew}};
    EXPECT_TRUE(FilesIn(machine.games) == all);
    EXPECT_TRUE(FilesIn(shared) == all);
  }

  const Machine machine;
  const Folder drive;
  // It lies one level below "mounted", so that a test can take the whole drive away by renaming
  // the parent. It is built from drive, which must therefore be declared first.
  const fs::path shared = drive / "mounted/KESTRUNE";
  const bool simple;  // no move on it can refuse to replace, as on network drives
};

// Runs a pass in another process, and stops that before its system call of this number for the
// mishap. False when the pass is over by then.
bool PassWith(const Scene& scene, int moment, const std::function<void(pid_t)>& mishap) {
  const pid_t child = ::fork();
  if (child == 0) {
    // Refused in the child only, so the passes that the test itself makes later can still use the
    // call.
    if (scene.simple) RefuseCall(SYS_renameat2, EINVAL);
    // This stop is number 0. It hands the child to the parent before the pass has made its first
    // call.
    if (::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) == 0) ::raise(SIGSTOP);
    scene.machine.Pass(scene.shared);
    ::_exit(0);
  }
  int status = 0, stops = 0;
  // After the SIGSTOP each call stops the child twice, on entry and on return. So moment 0 is stop
  // 1, the entry of the first call, and moment 3 is stop 7, the entry of the fourth. When the
  // mishap has killed the child, the next waitpid reports its end and the loop is over.
  for (; ::waitpid(child, &status, 0) == child && WIFSTOPPED(status); ++stops) {
    if (stops == 2 * moment + 1) mishap(child);  // it stops before and after each call
    ::ptrace(PTRACE_SYSCALL, child, nullptr, nullptr);
  }
  // A pass must end by itself with code 0 or be killed by the mishap. A crash, or any other exit
  // code, fails the test.
  EXPECT_TRUE(status == 0 || WTERMSIG(status) == SIGKILL) << status;
  // The count goes past this number only after the mishap has run, so the result says whether it
  // did.
  return stops > 2 * moment + 1;
}

// Each moment gets a fresh Scene, as the trial before has changed its files. The loop ends when a
// trial returns false, because the pass finished before that moment, or at a failure.
void AtEveryMoment(const std::function<bool(const Scene&, int moment)>& trial,
                   bool simple = false) {
  int moment = 0;
  while (!testing::Test::HasFailure() && trial(Scene(simple), moment)) ++moment;
  // Without this, a pass that ended after a few calls would leave the tests passing with hardly a
  // moment tried.
  EXPECT_GT(moment, 30);
  EXPECT_FALSE(testing::Test::HasFailure()) << "at moment " << moment;
}

TEST(SyncMishap, AKillAtAnyMoment) {
  // The second round refuses renameat2, so that the other way of moving a copy into place is also
  // stopped before each of its calls.
  for (const bool simple : {false, true}) {
    const auto trial = [](const Scene& scene, int moment) {
      // The last trial kills nothing, as the pass is over by then. The checks below must hold for
      // that one as well.
      const bool killed = PassWith(scene, moment, [](pid_t pass) { ::kill(pass, SIGKILL); });
      scene.ExpectWhole(scene.machine.games);
      scene.ExpectWhole(scene.shared);
      scene.ExpectTheNextPassToFinish();
      return killed;
    };
    AtEveryMoment(trial, simple);
  }
}

TEST(SyncMishap, TheSharedFolderVanishesAtAnyMomentAndComesBack) {
  AtEveryMoment([](const Scene& scene, int moment) {
    const fs::path mounted = scene.shared.parent_path(), away = scene.drive / "away";
    // The child stands still while the folder is renamed, so the drive goes exactly between two of
    // its calls.
    if (!PassWith(scene, moment, [&](pid_t) { fs::rename(mounted, away); })) return false;
    scene.ExpectWhole(scene.machine.games);
    scene.ExpectWhole(away / "KESTRUNE");
    // The pass may have made the folder anew at the old path, and a rename cannot replace a folder
    // that isn't empty.
    fs::remove_all(mounted);
    fs::rename(away, mounted);
    scene.ExpectTheNextPassToFinish();
    return true;
  });
}

// As a drive does that is mounted just after the folder was found empty.
TEST(SyncMishap, AFileThatWasNotListedIsNotReplaced) {
  const Machine machine;
  const Folder shared;
  Put(machine.games / "a.qvs", "old", 2h);
  const HeldFile source(machine.games / "a.qvs");
  std::jthread pass([&] { machine.Pass(shared.path()); });
  EXPECT_TRUE(source.WaitForReader());
  // The pass has listed the shared folder as empty and is still busy with the held source. The
  // file that now appears under the copy's name is newer, one hour old against two, and must stay.
  Put(shared / "a.qvs", "new", 1h);
  source.Release();
  pass.join();
  EXPECT_EQ(FilesIn(shared.path()), (Files{{"a.qvs", "new"}}));
}

TEST(SyncMishap, AFullDisk) {
  const Scene scene;
  const Files here = FilesIn(scene.machine.games), there = FilesIn(scene.shared);
  {
    // Both copies are of kNew, 150'000 bytes, and neither gets through. The disk is full only
    // until the end of this block, so that the later pass can finish.
    const FullDisk full(100'000);
    EXPECT_EQ(scene.machine.Pass(scene.shared), "0 sent, 0 received, 2 failed");
  }
  // Equal maps mean that the old down.qvs is still there and that no part of either copy was left
  // behind.
  EXPECT_TRUE(FilesIn(scene.machine.games) == here);
  EXPECT_TRUE(FilesIn(scene.shared) == there);
  scene.ExpectTheNextPassToFinish();
}

TEST(SyncMishap, ASlowWriterIsWaitedForOnBothMachines) {
  const Machine first, second;
  const Folder shared;
  for (const fs::path& folder : {first.games, shared.path(), second.games}) {
    Put(folder / "a.qvs", "old game", 1h);
  }
  const std::string whole = "a game that takes its time";
  const auto write_slowly = [&](const fs::path& file, const Machine& machine,
                                const fs::path& copy) {
    // Each round writes one more letter, dated as many seconds after kNow, and the pass comes two
    // seconds after that. The file is thus 2 s old each time and is left alone, even in the last
    // round, where it is already whole.
    for (size_t written = 0; written <= whole.size(); ++written) {
      const std::chrono::seconds then(written);
      Put(file, whole.substr(0, written), -then);
      machine.Pass(shared.path(), then + 2s);
      ASSERT_EQ(Contents(copy), "old game");
    }
    // Now the file has been at rest for an hour less 26 s, and it is copied.
    machine.Pass(shared.path(), 1h);
    EXPECT_EQ(Contents(copy), whole);
  };
  write_slowly(first.games / "a.qvs", first, shared / "a.qvs");
  // The same at the other end: the second machine must not fetch a file that is still growing in
  // the shared folder.
  write_slowly(shared / "a.qvs", second, second.games / "a.qvs");
}

TEST(SyncMishap, AWriterThatDiesReplacesNothing) {
  // Both are beginnings of "a whole game", the empty one too. Though newer, 10 minutes against 2
  // hours, they must not replace it.
  for (const std::string torn : {"", "a whole"}) {
    const Machine machine;
    const Folder shared;
    Put(machine.games / "a.qvs", "a whole game", 2h);
    Put(shared / "a.qvs", torn, 10min);
    EXPECT_EQ(machine.Pass(shared.path()), "0 sent, 0 received") << torn;
    // Also shorter than "a whole game", but not a beginning of it, so it counts as a new saved
    // game and comes down.
    Put(shared / "a.qvs", "a short one", 10min);
    EXPECT_EQ(machine.Pass(shared.path()), "0 sent, 1 received");
  }
}

TEST(SyncMishap, TheWholeGameReplacesWhatADeadWriterLeftEverywhere) {
  // "a whole" is not a beginning of "an old game", so the machine with the older one can't tell
  // from its own copy that the shared file is torn. Only the writer has the whole.
  const Machine writer, with_an_older_one, with_none;
  const Folder shared;
  Put(writer.games / "a.qvs", "a whole game", 1h);
  Put(with_an_older_one.games / "a.qvs", "an old game", 2h);
  Put(shared / "a.qvs", "a whole", 10min);
  for (const auto later : {0s, 1s}) {
    for (const Machine* machine : {&with_an_older_one, &with_none, &writer, &with_an_older_one}) {
      machine->Pass(shared.path(), later);
    }
  }
  // In both rounds this machine had its turn before the writer, so it needs one more to fetch what
  // the writer put there.
  with_none.Pass(shared.path(), 1s);
  for (const fs::path& folder : {shared.path(), with_an_older_one.games, with_none.games}) {
    EXPECT_EQ(FilesIn(folder), (Files{{"a.qvs", "a whole game"}}));
  }
}

// When it is done, the sync tool gives the file the time of its source, by whatever clock.
TEST(SyncMishap, WhatCameDownWhileTheWriterStalledMakesWayForTheWhole) {
  struct Ages {
    std::chrono::seconds torn, whole;
  };
  // In the first and the third case the whole file is dated before the torn one that came first,
  // so the later time alone would keep the wrong one. The trials share no folders and can run side
  // by side.
  TryAtOnce<Ages>({{10s, 1h}, {10s, -1h}, {-1h, 1h}}, [](const Ages& age) {
    const Machine machine;
    const Folder shared;
    Put(shared / "a.qvs", "a whole", age.torn);
    machine.Pass(shared.path());
    Put(shared / "a.qvs", "a whole game", age.whole);
    machine.Pass(shared.path());
    EXPECT_EQ(Contents(shared / "a.qvs"), "a whole game");
    EXPECT_EQ(Contents(machine.games / "a.qvs"), "a whole game");
  });
}

TEST(SyncMishap, AGameThatIsJustBeingSavedIsNotTakenForATornOne) {
  const Machine machine;
  const Folder shared;
  Put(shared / "a.qvs", "a whole game", 1h);
  Put(machine.games / "a.qvs", "a whole", -1ms);  // begun since the pass has looked at the clock
  // The pass must still be waiting when this writes, half a second on, or the last check would
  // find "a whole".
  const std::jthread game = PutSoon(machine.games / "a.qvs", "a whole new game", -500ms);
  EXPECT_EQ(machine.Pass(shared.path()), "0 sent, 0 received");
  EXPECT_EQ(Contents(machine.games / "a.qvs"), "a whole new game");
}

TEST(SyncMishap, WhatIsRestoredBesideATornOneIsNotRestoredAgain) {
  const Machine machine;
  const Folder shared;
  // The torn one is the newer and lies in install itself, while the whole goes into games. The
  // second pass must then find nothing to do.
  Put(machine.install / "a.qvs", "a whole", 1h);
  Put(shared / "a.qvs", "a whole game", 2h);
  EXPECT_EQ(machine.Pass(shared.path()), "0 sent, 1 received");
  EXPECT_EQ(machine.Pass(shared.path()), "0 sent, 0 received");
  EXPECT_EQ(Contents(machine.games / "a.qvs"), "a whole game");
}

TEST(SyncMishap, AWriterThatBeginsAtEitherEndDuringTheCopyWins) {
  for (const bool at_source : {true, false}) {
    SCOPED_TRACE(at_source);
    const Machine machine;
    const Folder shared;
    Put(machine.games / "a.qvs", "old", 2h);
    Put(shared / "a.qvs", "new", 1h);
    const HeldFile source(shared / "a.qvs");
    std::jthread pass([&] { EXPECT_EQ(machine.Pass(shared.path()), "0 sent, 0 received"); });
    EXPECT_TRUE(source.WaitForReader());
    if (at_source) {
      // Only the time changes, not the contents or the size, and that alone must make the pass
      // give up its copy.
      fs::last_write_time(shared / "a.qvs", kNow);
    } else {
      Put(machine.games / "a.qvs", "just saved", 0s);
    }
    source.Release();
    pass.join();
    EXPECT_EQ(FilesIn(machine.games), (Files{{"a.qvs", at_source ? "old" : "just saved"}}));
  }
}

}  // namespace
}  // namespace qv::test
