// Drives that do not keep the date of a file as they are told, and report success.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>

#include "port/save_sync/machines.h"

namespace {

enum class Drive {
  kSound,
  kWantsBoth,  // ignores a call that sets only one of the two times
  kRounds,     // keeps even seconds
  kIgnoresAll,
};
// Chosen by the tests and read at each call that sets a file's times.
std::atomic<Drive> g_drive = Drive::kSound;

int SetTimes(int folder, const char* path, const timespec times[2], int flags) {
  const Drive drive = g_drive;
  // UTIME_OMIT in one entry means that this time is to be left alone. No array at all sets both to
  // the present.
  const bool only_one = times && (times[0].tv_nsec == UTIME_OMIT || times[1].tv_nsec == UTIME_OMIT);
  // Reports success without touching the file, as such drives do.
  if (drive == Drive::kIgnoresAll || (drive == Drive::kWantsBoth && only_one)) return 0;
  // Leaves the access time alone and clears the lowest bit of the seconds and the fraction: 1001.7
  // becomes 1000.
  const timespec even[] = {{0, UTIME_OMIT}, {times ? times[1].tv_sec & ~1 : 0, 0}};
  // Goes straight to the kernel, because the library's function of that name is the replacement
  // below and would call this one again.
  return static_cast<int>(
      ::syscall(SYS_utimensat, folder, path, drive == Drive::kRounds ? even : times, flags));
}

}  // namespace

// In place of the C library's.
extern "C" int utimensat(int folder, const char* path, const timespec times[2],
                         int flags) noexcept {
  return SetTimes(folder, path, times, flags);
}
extern "C" int futimens(int fd, const timespec times[2]) noexcept {
  // Without a path the system call works on the open file itself.
  return SetTimes(fd, nullptr, times, 0);
}

namespace qv::test {
namespace {

TEST(SyncDates, TheDateIsSetSoThatEveryDriveKeepsIt) {
  const Machine first, second;
  const Folder shared;
  Put(first.games / "a.qvs", "old", 2h);
  Put(second.games / "a.qvs", "new", 1h);
  // Set only after the files are put, so that they start with their exact dates.
  g_drive = Drive::kWantsBoth;
  // The first machine shares its old game, the second replaces it with the newer one, and the
  // first needs another pass to receive that.
  for (const Machine* machine : {&first, &second, &first}) machine->Pass(shared.path());
  for (const fs::path& folder : {first.games, shared.path(), second.games}) {
    EXPECT_EQ(FilesIn(folder), (Files{{"a.qvs", "new"}}));
    EXPECT_EQ(fs::last_write_time(folder / "a.qvs"), kNow - 1h);
  }
}

// A game replaces another with a date that is at least four and a half seconds later.
TEST(SyncDates, TheNewerGameWinsAlsoWhereDatesAreRounded) {
  const Machine machines[2];
  const Folder shared;
  for (int turn = 0; turn < 8; ++turn) {
    const Machine &player = machines[turn % 2], &other = machines[(turn + 1) % 2];
    const std::string game = "game " + std::to_string(turn);
    // The machines take turns, each saving 4.5 s later than the other did before. Rounding takes
    // almost 2 s off a copy's date, and the new game must still count as newer.
    Put(player.games / "a.qvs", game, 1h - turn * 4500ms);
    g_drive = Drive::kRounds;
    for (const Machine* machine : {&player, &other}) machine->Pass(shared.path());
    EXPECT_EQ(Contents(other.games / "a.qvs"), game);
    // The shared copy now looks up to 2 s older than the player's own, which must not cause it to
    // be sent again.
    EXPECT_EQ(player.Pass(shared.path()), "0 sent, 0 received");
    g_drive = Drive::kSound;
  }
}

TEST(SyncDates, ACopyWithAWrongDateIsGivenUp) {
  // Once with ordinary dates and once with dates an hour ahead.
  for (const auto age : {1h, -1h}) {
    const Machine machine;
    const Folder shared;
    Put(machine.games / "a.qvs", "ours", age);
    Put(machine.games / "b.qvs", "ours", age);
    Put(shared / "c.qvs", "theirs", age);
    machine.Rest();
    g_drive = Drive::kIgnoresAll;
    testing::internal::CaptureStderr();
    // Two passes and several files, yet the log below names each folder only once.
    for (int pass = 0; pass < 2; ++pass) {
      EXPECT_EQ(machine.Pass(shared.path()), "0 sent, 0 received");
    }
    g_drive = Drive::kSound;
    const std::string why =
        " does not keep the dates of files, which tell newer saved games from older ones, so none "
        "is copied there\n";
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "qv: save sync: " + shared.path().string() + why +  //
                  "qv: save sync: " + machine.games.string() + why);
    // The failed copies are gone again, so no game with a wrong date is left to win over a newer
    // one later.
    EXPECT_EQ(FilesIn(shared.path()), (Files{{"c.qvs", "theirs"}}));
    EXPECT_EQ(FilesIn(machine.games), (Files{{"a.qvs", "ours"}, {"b.qvs", "ours"}}));
  }
}

}  // namespace
}  // namespace qv::test
