/*
 * Tests how the guest opens, reads, writes and describes files. GuestFiles gives a test a game
 * folder and an overlay; files are placed in either from the host's side, then opened through
 * kernel32 calls. What the guest writes must end up in the overlay, while the game's folder stays
 * as it was. Results are checked from both sides: by handles and last errors in the guest, and by
 * the files found on the host. The last tests cover duplicated handles, file information and the
 * standard streams, which share the same handle calls.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

#include "hle/guest_files.h"

namespace recomp {
namespace {

namespace fs = std::filesystem;

constexpr uint32_t kFromBegin = 0, kFromCurrent = 1, kFromEnd = 2;
constexpr uint32_t kFailed = 0xFFFFFFFF;

enum Where { kNowhere, kInGame, kInOverlay };

struct OpenCase {
  Where where;
  uint32_t access;
  uint32_t disposition;
  uint32_t error;        // when the file cannot be opened, or 183 beside a handle
  const char* contents;  // of the overlay's file afterwards
};

TEST(CreateFile, FollowsItsDisposition) {
  constexpr const char* kNone = "(none)";
  // The errors are 2 for not found, 80 for a file that exists and 183 for one that already existed
  // but was opened. Opening the game's file to write brings "old" into the overlay, while reading
  // it leaves the overlay without a copy. The unknown disposition 77 acts like kOpenExisting.
  const OpenCase kCases[] = {
      {kNowhere, kRead, kOpenExisting, 2, kNone},
      {kNowhere, kWrite, kOpenExisting, 2, kNone},
      {kNowhere, kWrite, kTruncateExisting, 2, kNone},
      {kNowhere, kWrite, kCreateNew, 0, ""},
      {kNowhere, kWrite, kCreateAlways, 0, ""},
      {kNowhere, kRead, kOpenAlways, 0, ""},
      {kInGame, kRead, kOpenExisting, 0, kNone},
      {kInGame, kRead, kOpenAlways, 183, kNone},
      {kInGame, kWrite, kOpenExisting, 0, "old"},
      {kInGame, kRead | kWrite, kOpenAlways, 183, "old"},
      {kInGame, kWrite, kCreateNew, 80, kNone},
      {kInGame, kRead, kCreateAlways, 183, ""},
      {kInGame, kWrite, kTruncateExisting, 0, ""},
      {kInOverlay, kWrite, kOpenExisting, 0, "old"},
      {kInOverlay, kWrite, kCreateNew, 80, "old"},
      {kInOverlay, kWrite, kCreateAlways, 183, ""},
      {kInOverlay, kWrite, kTruncateExisting, 0, ""},
      {kInOverlay, kWrite, 77, 0, "old"},
  };
  for (const OpenCase& test : kCases) {
    SCOPED_TRACE("case " + std::to_string(&test - kCases));
    // A fresh guest for each case, so that no file or error carries over.
    GuestFiles guest;
    const fs::path in_game = guest.game_dir() / "Saves/a.sav";
    const fs::path in_overlay = guest.overlay() / "Saves/a.sav";
    if (test.where != kNowhere) PutContents(test.where == kInGame ? in_game : in_overlay, "old");
    const auto game = Snapshot(guest.game_dir());

    // The case of the letters differs from the stored name on purpose, for the folder as well as
    // the file.
    const uint32_t file = guest.Open("saves/A.sav", test.access, test.disposition);
    EXPECT_EQ(guest.error(), test.error);
    EXPECT_EQ(file == kNoHandle, test.error != 0 && test.error != 183);
    if (file != kNoHandle) {
      EXPECT_TRUE(guest.Close(file));
    }
    const std::string stored = FileText(in_overlay);
    // A file that was there keeps its stored spelling, while a new one takes the spelling that the
    // guest used, so both places are looked at.
    EXPECT_EQ(stored == kNone ? FileText(guest.overlay() / "saves/A.sav") : stored, test.contents);
    EXPECT_EQ(Snapshot(guest.game_dir()), game);
  }
}

// The player has typed "24/12" for a saved game's name.
TEST(CreateFile, TakesNoSlashInANameForAFolderToBeMade) {
  GuestFiles guest;
  for (const uint32_t disposition : {kCreateNew, kCreateAlways, kOpenAlways}) {
    // The slash would make "24" a folder. Unlike a missing folder set off by backslashes, it is
    // not created, and the call fails with 3, ERROR_PATH_NOT_FOUND.
    EXPECT_EQ(guest.Open(R"(games\24/12.qvs)", kWrite, disposition), kNoHandle);
    EXPECT_EQ(guest.error(), 3u);
  }
  EXPECT_FALSE(fs::exists(guest.overlay() / "games"));
  // A slash does work when the folder exists. Here only the game has it, and the overlay gets its
  // own.
  PutContents(guest.game_dir() / "Maps/New/a.qvc", "game's");
  EXPECT_TRUE(guest.Save(R"(C:\Varnholt\maps/new/b.qvc)", "x"));
  EXPECT_EQ(FileText(guest.overlay() / "maps/new/b.qvc"), "x");
}

TEST(CreateFile, MakesFoldersOnlyForNewFiles) {
  GuestFiles guest;
  EXPECT_TRUE(guest.Save(R"(C:\Varnholt\Saves\New\a.sav)", "x"));
  EXPECT_EQ(FileText(guest.overlay() / "Saves/New/a.sav"), "x");
  EXPECT_EQ(guest.Open(R"(Other\a.sav)", kWrite, kOpenExisting), kNoHandle);
  EXPECT_FALSE(fs::exists(guest.overlay() / "Other"));
  // A folder cannot be opened as a file, but its name still counts as taken.
  for (const auto& [disposition, error] : {std::pair{kOpenExisting, 5u}, {kCreateNew, 80u}}) {
    EXPECT_EQ(guest.Open("Saves", kRead, disposition), kNoHandle);
    EXPECT_EQ(guest.error(), error);
  }
}

TEST(OpenFile, KeepsOnePositionForReadsAndWrites) {
  GuestFiles guest;
  const uint32_t file = guest.Open("a", kRead | kWrite, kCreateNew);
  const auto seek = [&](int distance, uint32_t method) {
    return guest.Kernel("SetFilePointer", file, distance, 0, method);
  };
  EXPECT_TRUE(guest.Write(file, std::string(100, 'x')));
  EXPECT_EQ(guest.Read(file), "") << "reading at the end succeeds with nothing";
  EXPECT_EQ(seek(-10, kFromEnd), 90u);
  EXPECT_TRUE(guest.Write(file, "yyyy"));
  // The write at 90 moved the position to 94, so this arrives at 88. The read then returns the
  // last 12 bytes: two old ones, the four new ones and six old ones.
  EXPECT_EQ(seek(-6, kFromCurrent), 88u);
  EXPECT_EQ(guest.Read(file), "xxyyyyxxxxxx");
  EXPECT_EQ(guest.Read(file, 0), "");

  EXPECT_EQ(seek(-10, kFromBegin), kFailed);
  EXPECT_EQ(guest.error(), 87u);
  // From 100 this would pass the largest signed 32-bit number. Neither failed seek moves the
  // position, as the next line shows.
  EXPECT_EQ(seek(0x7FFFFFFF, kFromCurrent), kFailed) << "positions are 32-bit";
  EXPECT_EQ(seek(0, kFromCurrent), 100u);
  // A good seek leaves the last error at 0, by which a caller can tell a failure from a position.
  EXPECT_EQ(guest.error(), 0u);

  // The file of 100 bytes is first cut and then extended. The 7 given for the high half shows that
  // the call really writes a 0 there.
  for (const uint32_t size : {10u, 200u}) {
    EXPECT_EQ(seek(static_cast<int>(size), kFromBegin), size);
    EXPECT_TRUE(guest.Kernel("SetEndOfFile", file));
    const uint32_t high = guest.Words({7});
    EXPECT_EQ(guest.Kernel("GetFileSize", file, high), size);
    EXPECT_EQ(Rd32(high), 0u);
  }

  const uint32_t position = guest.Words({7, 7});
  EXPECT_TRUE(guest.Kernel("SetFilePointerEx", file, 42, 0, position, kFromBegin));
  EXPECT_EQ(Rd64(position), 42u);
}

TEST(OpenFile, SharesItsPositionWithADuplicate) {
  GuestFiles guest;
  PutContents(guest.game_dir() / "a", "0123456789");
  const uint32_t file = guest.Open("a", kRead, kOpenExisting);
  const uint32_t copy = guest.Alloc(4);
  // 0xFFFFFFFF stands for the current process, and option 2 keeps the same access.
  EXPECT_TRUE(guest.Kernel("DuplicateHandle", 0xFFFFFFFF, file, 0xFFFFFFFF, copy, 0, 0, 2));
  EXPECT_EQ(Rd32(copy), file + 4);
  EXPECT_EQ(guest.Read(file, 4), "0123");
  EXPECT_TRUE(guest.Close(file));
  // Reading goes on where the other handle stopped, and closing that one does not close the file
  // for its copy.
  EXPECT_EQ(guest.Read(Rd32(copy), 4), "4567");
  EXPECT_TRUE(guest.Close(Rd32(copy)));
  EXPECT_EQ(guest.Read(Rd32(copy)), "(failed)");
  EXPECT_EQ(guest.error(), 6u);
  EXPECT_FALSE(guest.Close(file));
  EXPECT_EQ(guest.error(), 6u);
  EXPECT_EQ(guest.Open("a", kRead, kOpenExisting), file + 8) << "handles are never used again";
}

TEST(OpenFile, TellsWhatTheHostKnows) {
  GuestFiles guest;
  const fs::path path = guest.game_dir() / "a";
  PutContents(path, "12345");
  const timespec times[] = {{.tv_sec = 1'000'000'000}, {.tv_sec = 1'234'567'890}};
  ASSERT_EQ(::utimensat(AT_FDCWD, path.c_str(), times, 0), 0);
  ASSERT_EQ(::chmod(path.c_str(), 0444), 0);
  struct stat host {};
  ASSERT_EQ(::stat(path.c_str(), &host), 0);
  // A file time is (Unix seconds + 11644473600) * 10000000, so 1000000000 becomes
  // 126444736000000000.
  constexpr uint64_t kAccessed = 126'444'736'000'000'000;  // 2001-09-09 01:46:40
  constexpr uint64_t kModified = 128'790'414'900'000'000;  // 2009-02-13 23:31:30

  const uint32_t file = guest.Open("a", kRead, kOpenExisting);
  const uint32_t info = guest.Alloc(64);
  EXPECT_TRUE(guest.Kernel("GetFileInformationByHandle", file, info));
  EXPECT_EQ(Rd32(info), 1u);
  // The creation date is expected to equal the date of the last change.
  EXPECT_EQ(Rd64(info + 4), kModified);
  EXPECT_EQ(Rd64(info + 12), kAccessed);
  EXPECT_EQ(Rd64(info + 20), kModified);
  EXPECT_EQ(Rd32(info + 28), 0x1DEADD51u);
  EXPECT_EQ(Rd32(info + 36), 5u);
  EXPECT_EQ(Rd32(info + 40), 1u);
  // Just the low 32 bits of the host's inode number.
  EXPECT_EQ(Rd32(info + 48), static_cast<uint32_t>(host.st_ino));

  EXPECT_TRUE(guest.Kernel("GetFileTime", file, info, 0, info + 8));
  EXPECT_EQ(Rd64(info), kModified);
  EXPECT_EQ(Rd64(info + 8), kModified);
}

TEST(StandardStreams, AreCharacterDevicesWithoutAPlaceOnTheDisk) {
  GuestFiles guest;
  const uint32_t output = guest.Kernel("GetStdHandle", -11);
  EXPECT_EQ(guest.Kernel("GetStdHandle", -11), output);
  EXPECT_EQ(guest.Kernel("GetFileType", output), 2u);
  EXPECT_FALSE(guest.Kernel("GetFileInformationByHandle", output, guest.Alloc(64)));

  // The host's standard output is sent into a pipe, with the real one kept in saved. The guest's
  // handle was taken before that, so its text reaches the pipe only if it writes to whatever
  // descriptor 1 is at that moment.
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  const int saved = ::dup(STDOUT_FILENO);
  ::dup2(ends[1], STDOUT_FILENO);
  EXPECT_TRUE(guest.Write(output, "said"));
  EXPECT_TRUE(guest.Close(output));
  EXPECT_FALSE(guest.Write(output, "more"));
  EXPECT_EQ(::write(STDOUT_FILENO, "!", 1), 1) << "the host's stream stays open";
  ::dup2(saved, STDOUT_FILENO);
  char text[10] = {};
  // Four bytes from the guest and the host's "!" make five, so nothing of "more" got through after
  // the handle was closed.
  EXPECT_EQ(::read(ends[0], text, sizeof text), 5);
  EXPECT_STREQ(text, "said!");

  EXPECT_EQ(guest.Kernel("GetStdHandle", -13), kNoHandle);
  const uint32_t event = guest.Kernel("CreateEventA", 0, 0, 0, 0);
  EXPECT_EQ(guest.Kernel("GetFileType", event), 1u);
  EXPECT_EQ(guest.Read(event), "(failed)");
  EXPECT_EQ(guest.Kernel("GetFileType", 4), 0u);
  EXPECT_EQ(guest.error(), 6u);
}

}  // namespace
}  // namespace recomp
