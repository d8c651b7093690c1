/*
 * Checks on real files that a new file can be dated clearly after an older one. EarliestAfter
 * turns the old file's dates into a lower bound, and DateFrom applies that bound to the open file
 * and returns whether its date had to change.
 */
#include "platform/file_dates.h"

#include <gtest/gtest.h>

#include "file_contents.h"
#include "platform/fd.h"
#include "temp_folder.h"

namespace recomp::platform {
namespace {

using namespace std::chrono_literals;

TEST(FileDate, IsClearlyLaterThanThatOfAnOldFileWhateverTheClockSays) {
  const FileDate now = DateNow();
  const struct {
    const char* what;
    FileDates old;
    bool changes;
  } cases[] = {
      {"made long ago", {now - 1h, now - 1h}, false},
      {"made just now", {now, now}, false},
      {"made just now on a server whose clock is a little ahead",
       {now + 400ms, now + 400ms},
       false},
      {"made while the clock was an hour ahead", {now + 1h, now + 1h}, true},
      {"from a machine whose clock is ahead", {now + 1h, now - 1min}, true},
      {"from one whose clock is a little ahead", {now - 1s, now - 10s}, true},
  };
  for (const auto& [what, old, changes] : cases) {
    SCOPED_TRACE(what);
    const test::TempFolder folder;
    test::PutContents(folder / "file", "new");
    const Fd file(folder / "file", {.write = true});
    // Read before DateFrom, which may replace this date.
    const FileDate by_clock = DatesOf(file.get()).modified;
    EXPECT_EQ(DateFrom(file.get(), EarliestAfter(old)), changes);
    // A modified date ahead of the changed one counts as a lead even when both are past: now - 1s
    // with now - 10s must give now + 4s.
    EXPECT_EQ(DatesOf(file.get()).modified, changes ? old.modified + 5s : by_clock);
    EXPECT_EQ(old.ClockServesFrom() > DateNow(), changes || old.changed > DateNow());
  }
}

// Such as the next file with the same serial number, brought by the sync.
TEST(FileDate, GivenByOthersLeavesNothingOfAnEarlierLead) {
  const test::TempFolder folder;
  test::PutContents(folder / "file", "");
  const Fd file(folder / "file", {.write = true});
  const FileDate ours = DateNow() + 1h, theirs = ours - 2s;
  EXPECT_TRUE(DateFrom(file.get(), ours));
  SetDate(file.get(), theirs);
  // The first bound was theirs + 2s, so getting theirs + 5s shows that the new date alone counts.
  EXPECT_EQ(EarliestAfter(DatesOf(file.get())), theirs + 5s);
}

}  // namespace
}  // namespace recomp::platform
