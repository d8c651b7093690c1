/*
 * Checks moving files with and without replacing the target, and finding folder entries regardless
 * of letter case. Every test works on real files in a temporary folder of its own, which the
 * fixture supplies. The moves return an error that is false on success, so EXPECT_FALSE here means
 * that the move worked.
 */
#include "platform/files.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <thread>
#include <vector>

#include "base/ascii.h"
#include "file_contents.h"
#include "temp_folder.h"

namespace fs = std::filesystem;
using namespace recomp::platform;

namespace {

class Files : public testing::Test {
 protected:
  void Write(const char* name, const std::string& text) { std::ofstream(folder / name) << text; }
  std::string Read(const char* name) { return recomp::test::Contents(folder / name); }

  const recomp::test::TempFolder temp;
  // Must stay below temp, since members are initialized in the order of their declaration and this
  // one calls temp.path().
  const fs::path& folder = temp.path();
};

TEST_F(Files, OnlyTheReplacingMoveReplaces) {
  Write("new", "new");
  Write("old", "old");
  EXPECT_EQ(MoveWithoutReplacing(folder / "new", folder / "old"), std::errc::file_exists);
  EXPECT_EQ(Read("old"), "old");
  EXPECT_EQ(Read("new"), "new");

  EXPECT_FALSE(MoveReplacing(folder / "new", folder / "old"));
  EXPECT_EQ(Read("old"), "new");
  EXPECT_FALSE(fs::exists(folder / "new"));

  EXPECT_FALSE(MoveWithoutReplacing(folder / "old", folder / "free"));
  EXPECT_EQ(Read("free"), "new");
  EXPECT_FALSE(fs::exists(folder / "old"));
}

TEST_F(Files, OneOfManyMovesToOneNameWins) {
  constexpr int kMovers = 8;
  for (int i = 0; i < kMovers; ++i) Write(std::to_string(i).c_str(), std::to_string(i));
  std::atomic<int> won = 0, lost = 0, winner = -1;
  std::vector<std::jthread> movers;
  for (int i = 0; i < kMovers; ++i) {
    // The index is captured by value because the loop changes it while the threads run.
    movers.emplace_back([&, i] {
      const auto error = MoveWithoutReplacing(folder / std::to_string(i), folder / "target");
      if (!error) winner = i, ++won;
      if (error == std::errc::file_exists) ++lost;
    });
  }
  // Destroying a jthread joins it, so the counts are final from here on.
  movers.clear();
  EXPECT_EQ(won, 1);
  // Losers count only if they saw file_exists; any other error would leave this sum short.
  EXPECT_EQ(lost, kMovers - 1);
  EXPECT_EQ(Read("target"), std::to_string(winner));
}

TEST_F(Files, EntriesAreFoundInAnyLetterCaseButExactOnesFirst) {
  Write("Data", "");
  Write("DATA", "");
  EXPECT_EQ(FindEntry(folder, "Data"), "Data");
  // Both names match and neither is exact; the expected one comes first in byte order.
  EXPECT_EQ(FindEntry(folder, "data"), "DATA");
  EXPECT_EQ(FindEntry(folder, "dat"), "");
  EXPECT_EQ(FindEntry(folder / "missing", "data"), "");
}

// Folders are not listed again until they change.
TEST_F(Files, NewEntriesAreFoundAtOnce) {
  for (const char* name : {"first", "second", "third"}) {
    // This lookup fails before the file exists, so a listing kept from it would hide the new entry
    // from the next lookup.
    EXPECT_EQ(FindEntry(folder, ascii::Upper(name)), "");
    Write(name, "");
    EXPECT_EQ(FindEntry(folder, ascii::Upper(name)), name);
    // As if all that had happened a while ago.
    fs::last_write_time(folder, fs::last_write_time(folder) - std::chrono::hours(1));
    EXPECT_EQ(FindEntry(folder, ascii::Upper(name)), name);
  }
}

}  // namespace
