/*
 * Checks how maps get their names and how they reach the disk. A title is made from time and seed,
 * becomes a file name, and can be won back from that name. Files are written under a ".part" name
 * and take their final name only when complete, so the storage tests count the files in a
 * temporary folder as well as reading them: a leftover part would raise the count. System calls
 * are refused, file sizes limited and writers set against each other to reach the rarer paths.
 */
#include "random_map/storage.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/syscall.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <thread>

#include "platform/replacement.h"
#include "random_map/catalog.h"
#include "refuse_call.h"
#include "temp_folder.h"

namespace fs = std::filesystem;

namespace qv::random_map {
namespace {

using Bytes = std::vector<uint8_t>;

TEST(MapNames, TellTheLocalTimeAndTheSeed) {
  ::setenv("TZ", "XYZ-2", 1);  // Two hours east.
  ::tzset();
  // The time is 05:56:42 in UTC, which the zone set above makes 07:56:42.
  const std::string title = MapTitle(1797487002, 12345);
  EXPECT_EQ(title, "rm_26-12-17_07:56:42_12345");
  EXPECT_EQ(MapFileName(title), "rm_26-12-17_07-56-42_12345.qvc");
  // A time too large to be turned into a date gives zeros, and the title keeps its form.
  EXPECT_EQ(MapTitle(INT64_MAX, 4294967295), "rm_00-00-00_00:00:00_4294967295");
}

TEST(MapNames, AreKnownFromOtherNames) {
  // An empty title means that the name is not a map's. Case does not matter in the file name, but
  // the title comes back in its usual spelling, with colons in the time and dashes in the date. A
  // seed needs one to ten digits, so eleven are refused in both forms.
  const std::pair<const char*, const char*> cases[] = {
      {"rm_26-12-17_07-56-42_12345.qvc", "rm_26-12-17_07:56:42_12345"},
      {"RM_26-12-17_07-56-42_12345.QVC", "rm_26-12-17_07:56:42_12345"},
      {"rm_26-12-17_07-56-42_0.qvc", "rm_26-12-17_07:56:42_0"},
      {"rm_26-12-17_07-56-42_.qvc", ""},
      {"rm_26-12-17_07-56-42_12345678901.qvc", ""},
      {"rm_26-12-17_07-56-42_12x45.qvc", ""},
      {"rm_26.12-17_07-56-42_12345.qvc", ""},
      {"rm_26-12-17_07-56-42_12345.qvs", ""},
      {"_random_map_42.qvc", "_Random_Map_42"},
      {"_RANDOM_MAP_4294967295.Qvc", "_Random_Map_4294967295"},
      {"_random_map_.qvc", ""},
      {"_random_map_42949672950.qvc", ""},
      {"The Gathering.qvc", ""},
      {"", ""},
  };
  for (const auto& [name, title] : cases) {
    EXPECT_EQ(TitleOfFile(name), title) << name;
    EXPECT_EQ(IsMapFileName(name), *title != '\0') << name;
  }
}

class MapStorage : public testing::Test {
 protected:
  Bytes Read(const std::string& name) {
    Bytes bytes;
    EXPECT_TRUE(ReadFile(folder / name, bytes)) << name;
    return bytes;
  }
  size_t Files() {
    return static_cast<size_t>(
        std::distance(fs::directory_iterator(folder.path()), fs::directory_iterator()));
  }

  recomp::test::TempFolder folder;
  std::string error;
};

TEST_F(MapStorage, ReplacesAFileOnlyWhenAsked) {
  EXPECT_TRUE(WriteNewFile(folder / "map", Bytes{1}, &error));
  EXPECT_FALSE(WriteNewFile(folder / "map", Bytes{2}, &error));
  EXPECT_EQ(error, "exists");
  EXPECT_EQ(Read("map"), Bytes{1});
  EXPECT_TRUE(ReplaceFile(folder / "map", Bytes{3, 4}, nullptr));
  EXPECT_EQ(Read("map"), (Bytes{3, 4}));
  EXPECT_EQ(Files(), 1u);
}

TEST_F(MapStorage, TakesOverThePartThatACrashLeftBehind) {
  std::ofstream(folder / "map.part") << "half a map";
  // The old part must neither block the new file nor leave any of its text in it.
  EXPECT_TRUE(WriteNewFile(folder / "map", Bytes{1}, nullptr));
  EXPECT_EQ(Read("map"), Bytes{1});
  EXPECT_EQ(Files(), 1u);
}

TEST_F(MapStorage, RemovesOnlyTheUnfinishedMapsThatNobodyWrites) {
  const char* const kept[] = {"_random_map_1.qvc", "The Gathering.qvc.part"};
  // The second name kept ends in ".part", but what stands before that is no map's name, so the
  // file belongs to somebody else.
  for (const char* name : {kept[0], kept[1], "_random_map_1.qvc.part", "_random_map_2.qvc.part"}) {
    std::ofstream(folder / name) << 'x';
  }
  std::error_code fault;
  // Holds the part of map 3 open while the folder is cleared, as another running writer would.
  recomp::platform::FileReplacement writer(folder / "_random_map_3.qvc", fault, ".part");

  RemoveUnfinishedMaps(folder.path());
  // Commit returns an error code, so false means success: the part was still there to be renamed.
  // With the two files kept, that makes three.
  EXPECT_FALSE(writer.Commit(false));
  for (const char* name : kept) EXPECT_EQ(Read(name), Bytes{'x'});
  EXPECT_EQ(Files(), 3u);
}

// Network drives cannot refuse to replace in a rename, and some memory sticks have no links either.
TEST_F(MapStorage, WritesAndKeepsMapsOnSimpleFileSystems) {
  for (const bool links : {true, false}) {
    const std::string name = links ? "linked" : "renamed";
    // The unnamed jthread is joined at the end of its statement, so the checks after it see
    // finished work.
    std::jthread([&] {
      recomp::test::RefuseCall(SYS_renameat2, EINVAL);
      if (!links) recomp::test::RefuseCall(SYS_link, EPERM);
      std::error_code fault;
      // Begins before the other writer but commits after it. Even without a rename that refuses to
      // replace, it must find the name taken and leave the first map alone.
      recomp::platform::FileReplacement slower(folder / name, fault, ".part");
      EXPECT_TRUE(WriteNewFile(folder / name, Bytes{1}, &error)) << error;
      EXPECT_EQ(slower.Commit(false), std::errc::file_exists);
    });
    EXPECT_EQ(Read(name), Bytes{1});
  }
  EXPECT_EQ(Files(), 2u);
}

TEST_F(MapStorage, SaysWhyAFileCannotBeWritten) {
  std::jthread([&] {
    // The folder "none" does not exist, so writing has to create it first and fails there; the
    // system's own text becomes the reason.
    recomp::test::RefuseCall(SYS_mkdir, EROFS);
    EXPECT_FALSE(WriteNewFile(folder / "none/map", Bytes{1}, &error));
  });
  EXPECT_EQ(error, "Read-only file system");
}

TEST_F(MapStorage, LeavesNoHalfFileWhenTheDiskIsFull) {
  ASSERT_TRUE(WriteNewFile(folder / "map", Bytes{1}, nullptr));
  // A limit on the size of files stands for the full disk.
  rlimit limit;
  ::getrlimit(RLIMIT_FSIZE, &limit);
  // Only the soft limit is lowered. Keeping the hard one allows the old limit to be set again
  // below.
  const rlimit small{100'000, limit.rlim_max};
  // By default this signal ends the process. When it is ignored, the write fails with an error
  // instead, which is what the storage code has to handle.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  ::setrlimit(RLIMIT_FSIZE, &small);
  const bool replaced = ReplaceFile(folder / "map", Bytes(200'000), &error);
  const bool written = WriteNewFile(folder / "new", Bytes(200'000), nullptr);
  ::setrlimit(RLIMIT_FSIZE, &limit);
  std::signal(SIGXFSZ, handler);

  EXPECT_FALSE(replaced);
  EXPECT_EQ(error, "File too large");
  EXPECT_FALSE(written);
  // The failed replacement leaves the old content whole, and neither attempt leaves a part behind.
  EXPECT_EQ(Read("map"), Bytes{1});
  EXPECT_EQ(Files(), 1u);
}

TEST_F(MapStorage, LeavesOneWholeFileWhenWritersMeet) {
  constexpr int kWriters = 8;
  const size_t size = 1 << 20;
  std::atomic<int> written = 0;
  std::vector<std::jthread> writers;
  for (int i = 0; i < kWriters; ++i) {
    writers.emplace_back([&, i] {
      // The result counts as 0 or 1, so the sum is the number of writers that succeeded.
      written += WriteNewFile(folder / "map", Bytes(size, static_cast<uint8_t>(i)), nullptr);
    });
  }
  // Destroying the threads joins them, so all writers are done before anything is checked.
  writers.clear();
  EXPECT_EQ(written, 1);
  const Bytes map = Read("map");
  // Each writer fills its megabyte with its own number. If every byte equals the first and the
  // size is right, the file comes from one writer and is complete.
  EXPECT_EQ(map, Bytes(size, map.at(0)));
  EXPECT_EQ(Files(), 1u);
}

}  // namespace
}  // namespace qv::random_map
