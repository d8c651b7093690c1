/*
 * Checks how a file is replaced through a second file, the part, that is written beside it and
 * then takes its place. The first test puts different things where the part would go, and looks at
 * what has become of them after a replacement that is given up and one that is carried out. The
 * second has two replacements of the same file open at once while flock fails.
 */
#include "platform/replacement.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <chrono>
#include <functional>
#include <thread>

#include "file_contents.h"
#include "platform/descriptors.h"
#include "refuse_call.h"
#include "temp_folder.h"

namespace recomp::platform {
namespace {

namespace fs = std::filesystem;
using test::Contents;
using test::PutContents;

// Of what lies in the part's place, only a regular file that has no other name was left behind.
TEST(Replacement, WritesToNoFileThatOnlyBearsThePartsName) {
  const test::TempFolder folder;
  const fs::path file = folder / "file", other = folder / "other";
  const struct {
    std::function<void(const fs::path& part)> set;
    bool stays;
  } cases[] = {
      {[&](auto& part) { PutContents(part, "half a f"); }, false},
      {[&](auto& part) { fs::create_hard_link(file, part); }, false},  // a kill in a move leaves it
      {[&](auto& part) { fs::create_hard_link(other, part); }, true},
      {[&](auto& part) { fs::create_symlink(other, part); }, true},
      {[&](auto& part) { fs::create_symlink(folder / "missing", part); }, true},
      {[&](auto& part) { ::mkfifo(part.c_str(), 0600); }, true},
      {[&](auto& part) { fs::create_directory(part); }, true},
  };
  for (const auto& c : cases) {
    // The cases have no names, so a failure is told by its index: 3 is the symbolic link to the
    // other file.
    SCOPED_TRACE(&c - cases);
    PutContents(file, "old");
    PutContents(other, "the player's");
    const fs::path part = file.string() + ".kestrune-part";
    c.set(part);
    {
      // It goes out of scope without a Commit, so the old text has to survive it.
      std::error_code error;
      const FileReplacement given_up(file, error);
      EXPECT_FALSE(error);
      EXPECT_EQ(Contents(file), "old");
    }
    // The link itself is asked about. Following the one to "missing" would report nothing there,
    // though the link still stands.
    EXPECT_EQ(fs::exists(fs::symlink_status(part)), c.stays);
    EXPECT_FALSE(ReplaceFile(file, "new"));
    EXPECT_EQ(Contents(file), "new");
    EXPECT_EQ(Contents(other), "the player's");
    EXPECT_FALSE(fs::exists(folder / "missing"));
    fs::remove(part);
  }
}

// A copy gets the date of its source before it is moved.
TEST(Replacement, OnADriveWithoutLocksNobodyTakesAPartThatIsBeingWritten) {
  const test::TempFolder folder;
  // The temporary thread is joined at the end of this statement, so the file is read only after
  // the commit.
  std::jthread([&] {
    test::RefuseCall(SYS_flock, ENOLCK);
    std::error_code error;
    FileReplacement first(folder / "file", error);
    size_t written = 0;
    Write(first.fd(), "whole", 5, written);
    // Two hours old, the part must still not pass for one that was left behind.
    fs::last_write_time(first.part(), fs::file_time_type::clock::now() - std::chrono::hours(2));
    const FileReplacement second(folder / "file", error);
    EXPECT_NE(first.part(), second.part());
    EXPECT_FALSE(first.Commit());
  });
  EXPECT_EQ(Contents(folder / "file"), "whole");
}

}  // namespace
}  // namespace recomp::platform
