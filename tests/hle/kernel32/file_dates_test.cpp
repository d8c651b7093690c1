// The newer of two saved games is known by its date. A clock that was ahead when one was made, and
// has been put right, must not let it win over what the player has saved since.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <thread>

#include "hle/guest_files.h"

namespace {
long g_drive_tick = 1;  // in nanoseconds; drives round dates down to theirs
}

// In place of the C library's.
extern "C" int futimens(int fd, const timespec times[2]) noexcept {
  // Only the nanoseconds are rounded, so a tick can be at most one second. With a tick of 100,
  // 123456789 becomes 123456700.
  const auto rounded = [](const timespec& time) {
    return timespec{time.tv_sec, time.tv_nsec - time.tv_nsec % g_drive_tick};
  };
  const timespec kept[] = {rounded(times[0]), rounded(times[1])};
  // The system call is made directly, since a call to futimens would come back here. A null path
  // makes it act on the open file itself.
  return static_cast<int>(::syscall(SYS_utimensat, fd, nullptr, kept, 0));
}

namespace recomp {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

class FileDates : public testing::Test {
 protected:
  fs::file_time_type Date() const { return fs::last_write_time(guest.overlay() / "game.sav"); }

  void MakeOldGame(std::chrono::milliseconds ahead) {
    ASSERT_TRUE(guest.Save("game.sav", "old"));
    // Dated through the host and not through the guest, so the file gets exactly this date; a
    // negative value makes the game older than now.
    fs::last_write_time(guest.overlay() / "game.sav", fs::file_time_type::clock::now() + ahead);
  }

  // As the game sees it.
  uint64_t DateByName() {
    EXPECT_TRUE(guest.Kernel("GetFileAttributesExW", u"game.sav", 0, data_));
    // The last write time follows the attributes and the two dates for creation and access: 4 + 8
    // + 8 = 20.
    return Rd64(data_ + 20);
  }
  uint64_t DateByHandle(uint32_t file) {
    EXPECT_TRUE(guest.Kernel("GetFileTime", file, 0, 0, data_));
    return Rd64(data_);
  }

  GuestFiles guest;

 private:
  const uint32_t data_ = guest.Alloc(64);
};

bool WriteAndClose(GuestFiles& guest, uint32_t file) {
  return guest.Write(file, "new") && guest.Close(file);
}

// Every way by which a game can put "new" where "old" was. Each returns true only if all of its
// steps succeed, and each can be repeated on the same guest, as the tests do.
const struct {
  const char* name;
  std::function<bool(GuestFiles&)> replace;
} kWays[] = {
    {"made anew", [](auto& guest) { return guest.Save("game.sav", "new"); }},
    {"emptied",
     [](auto& guest) {
       return WriteAndClose(guest, guest.Open("game.sav", kWrite, kTruncateExisting));
     }},
    {"written in place",
     [](auto& guest) {
       // Nothing is cut off here; the file reads "new" afterwards because that is as long as
       // "old".
       return WriteAndClose(guest, guest.Open("game.sav", kRead | kWrite, kOpenExisting));
     }},
    {"another moved over it",
     [](auto& guest) {
       // The 1 lets the move replace an existing file.
       return guest.Save("temp", "new") && guest.Kernel("MoveFileExW", u"temp", u"game.sav", 1);
     }},
    {"another copied over it",
     [](auto& guest) {
       return guest.Save("temp", "new") && guest.Kernel("CopyFileA", "temp", "game.sav", 0);
     }},
    {"deleted and made again",
     [](auto& guest) {
       return guest.Kernel("DeleteFileA", "game.sav") && guest.Save("game.sav", "new");
     }},
    {"deleted, and another moved there",
     [](auto& guest) {
       // MoveFileA has no flag to replace a file, so the old one has to go first.
       return guest.Save("temp", "new") && guest.Kernel("DeleteFileA", "game.sav") &&
              guest.Kernel("MoveFileA", "temp", "game.sav");
     }},
    {"moved away and made again",
     [](auto& guest) {
       // The flag is needed from the second run on, when a backup is already there.
       return guest.Kernel("MoveFileExW", u"game.sav", u"backup", 1) &&
              guest.Save("game.sav", "new");
     }},
    {"deleted before a crash",
     [](auto& guest) {
       // The deletion happens in a child process that ends at once without running destructors.
       // The parent's memory knows nothing of it, so whatever makes the next save newer has to
       // outlive the process that deleted the file.
       if (const pid_t child = ::fork(); child == 0) {
         guest.Kernel("DeleteFileA", "game.sav");
         ::_exit(0);
       }
       return ::wait(nullptr) > 0 && guest.Load("game.sav") == "(none)" &&
              guest.Save("game.sav", "new");
     }},
};

TEST_F(FileDates, WhatReplacesAGameIsNewerWhateverTheClockSays) {
  for (const auto& way : kWays) {
    // The first old game is dated 100 ms ahead and is about 10 ms in the past after the sleep. Its
    // successor must be over four seconds newer all the same, so being later than the clock is not
    // enough of a test for a date that is fine.
    for (const auto ahead : {100ms, 1000ms, 3600000ms}) {
      SCOPED_TRACE(way.name);
      MakeOldGame(ahead);
      const auto old = Date();
      std::this_thread::sleep_for(110ms);  // the clock has passed the first of them
      EXPECT_TRUE(way.replace(guest));
      EXPECT_EQ(guest.Load("game.sav"), "new");
      // Drives round to two seconds, and the sync takes two for equal.
      EXPECT_GT(Date(), old + 4s);
      EXPECT_LT(Date(), old + 20s);
    }
  }
}

TEST_F(FileDates, ADeletedGameIsKnownInAnyLetterCase) {
  MakeOldGame(3600s);
  const auto old = Date();
  // In Windows-1252 the bytes DC and FC are Ü and ü, 8C and 9C are Œ and œ. The name is moved,
  // deleted and saved in three different spellings, so the match has to ignore case beyond ASCII
  // too.
  EXPECT_TRUE(guest.Kernel("MoveFileA", "game.sav",
                           "GR\xDC"
                           "N \x8C.sav"));
  EXPECT_TRUE(guest.Kernel("DeleteFileA",
                           "gr\xFC"
                           "N \x8C.sav"));
  EXPECT_TRUE(guest.Save("Gr\xFCn \x9C.sav", "new"));
  EXPECT_GT(fs::last_write_time(guest.overlay() / "Grün œ.sav"), old + 4s);
}

TEST_F(FileDates, AClockThatIsRightDatesTheGame) {
  for (const auto& way : kWays) {
    SCOPED_TRACE(way.name);
    MakeOldGame(-3600s);
    // The kernel may stamp files from a coarser clock that lags a little behind this one, hence
    // the margin.
    const auto begun = fs::file_time_type::clock::now() - 100ms;
    // The second round replaces a file that is only moments old, and even then its date may not
    // run ahead of the clock.
    for (int quickly = 0; quickly < 2; ++quickly) {
      EXPECT_TRUE(way.replace(guest));
      EXPECT_GT(Date(), begun);
      EXPECT_LE(Date(), fs::file_time_type::clock::now());
    }
  }
  const auto files = fs::directory_iterator(guest.overlay());
  // Also shows that nothing else is left in the overlay, neither "temp" nor a record of the
  // deleted games.
  EXPECT_EQ(std::distance(files, {}), 2) << "game.sav and backup";
}

// They were all made while the clock was ahead, some seconds apart.
TEST_F(FileDates, EachOfSeveralGamesThatMoveOnIsNewerThanWhatHadItsName) {
  const std::string names[] = {"auto1", "auto2", "auto3"};
  const auto date = [&](const std::string& name) {
    return fs::last_write_time(guest.overlay() / name);
  };
  for (int apart = 0; apart < 10; ++apart) {
    SCOPED_TRACE(apart);
    std::map<std::string, fs::file_time_type> old;
    for (const std::string& name : names) {
      ASSERT_TRUE(guest.Save(name, "old"));
      // The right side is evaluated first, so the size counts only the earlier names. With apart =
      // 3, auto1 is 3600 s ahead, auto2 3597 s and auto3 3594 s. auto2 moved onto auto3's name is
      // then just 3 s newer by itself, which is less than the 4 s demanded below.
      old[name] = fs::file_time_type::clock::now() + 3600s - apart * std::ssize(old) * 1s;
      fs::last_write_time(guest.overlay() / name, old[name]);
    }
    EXPECT_TRUE(guest.Kernel("DeleteFileA", "auto3"));
    EXPECT_TRUE(guest.Kernel("MoveFileA", "auto2", "auto3"));
    EXPECT_TRUE(guest.Kernel("MoveFileA", "auto1", "auto2"));
    EXPECT_TRUE(guest.Save("auto1", "new"));
    for (const std::string& name : names) EXPECT_GT(date(name), old[name] + 4s) << name;
  }
}

TEST_F(FileDates, TheGameSeesTheDateThatStays) {
  for (const uint32_t disposition : {kCreateAlways, kOpenExisting}) {
    MakeOldGame(3600s);
    const uint64_t old = DateByName();
    const uint32_t file = guest.Open("game.sav", kWrite, disposition);
    // kCreateAlways empties the file on opening, so only the other disposition must still show the
    // old date here.
    if (disposition == kOpenExisting) {
      EXPECT_EQ(DateByHandle(file), old) << "nothing is written yet";
    }
    EXPECT_TRUE(guest.Write(file, "new"));
    const uint64_t written = DateByHandle(file);
    EXPECT_GT(written, old);
    EXPECT_EQ(DateByName(), written);
    EXPECT_TRUE(guest.Close(file));
    EXPECT_EQ(DateByName(), written);
  }
}

TEST_F(FileDates, WhatIsWrittenOverAndOverDoesNotRunAwayFromTheClock) {
  constexpr long kTicks[] = {1, 100, 1000000000};
  for (const long tick : kTicks) {
    g_drive_tick = tick;
    MakeOldGame(3600s);
    const auto old = Date();
    const auto begun = fs::file_time_type::clock::now();
    const uint32_t file = guest.Open("game.sav", kWrite, kOpenExisting);
    for (int i = 0; i < 100; ++i) {
      const auto before = Date();
      EXPECT_TRUE(guest.Write(file, "new"));
      // With a tick of a whole second, two writes may fall on the same date; with finer ticks each
      // write must move it.
      EXPECT_TRUE(Date() > before || tick > 100) << "or the sync would not notice the change";
    }
    EXPECT_TRUE(guest.Close(file));
    for (int i = 0; i < 100; ++i) EXPECT_TRUE(guest.Save("game.sav", "new"));
    // One second less than elsewhere, because the largest tick can round that much away.
    EXPECT_GT(Date(), old + 3s);
    // Two hundred changes together may add only a few seconds beyond the time that really passed;
    // a fixed step for each would soon break this.
    EXPECT_LT(Date() - old, 6s + (fs::file_time_type::clock::now() - begun));
  }
  // The tick is global and would otherwise stay in force for later tests.
  g_drive_tick = 1;
}

TEST_F(FileDates, ManySmallWritesStayFast) {
  const auto time_to_write = [&](std::chrono::seconds ahead) {
    MakeOldGame(ahead);
    const uint32_t file = guest.Open("game.sav", kWrite, kCreateAlways);
    const auto begun = std::chrono::steady_clock::now();
    for (int i = 0; i < 30000; ++i) guest.Write(file, "new");
    const auto time = std::chrono::steady_clock::now() - begun;
    EXPECT_TRUE(guest.Close(file));
    return time;
  };
  // Compares with the same work under a correct clock, so the speed of the machine cancels out.
  // The timing starts after the file is opened and covers the writes alone.
  EXPECT_LT(time_to_write(3600s), 15 * time_to_write(-3600s));
}

}  // namespace
}  // namespace recomp
