/*
 * Builds packs in memory or takes the test packs, and checks what the reader accepts and what
 * unpacking leaves in a folder. The first tests write an index or a file section by hand and read
 * it back at its limits, with bad names and cut short. The later ones call TranslationFiles on a
 * temporary folder and compare all files below it, with TestDisk counting the changes, stopping
 * after one of them or running out of room.
 */
#include "port/language/pack.h"

#include <gtest/gtest.h>

#include <sstream>

#include "base/little_endian.h"
#include "port/language/loose_files.h"
#include "test_game.h"

namespace qv::test {
namespace {

using namespace std::string_literals;
using namespace translation;
using Files = std::map<std::string, std::string>;

// Writes `archives` copies of one archive and reads them back, so a test can go one past each
// limit.
bool IndexReads(const std::string& name, size_t archives = 1, size_t entries = 0) {
  const Archive archive = {name, 0, 0, 0, std::vector<Entry>(entries)};
  std::istringstream io(WriteIndex({archives, archive}, std::vector<std::string>(archives)));
  std::vector<Archive> read;
  return ReadIndex(io, &read);
}

bool PathReads(const std::string& path) {
  // The section's mark and a count of one in little endian; the path follows, then eight zero
  // bytes as the size of an empty file.
  std::vector<uint8_t> section = {'Q', 'V', 'P', 'F', 1, 0, 0, 0};
  le::AppendString(section, path);
  std::istringstream io(std::string(section.begin(), section.end()) + std::string(8, 0));
  std::vector<File> read;
  return ReadFiles(io, &read);
}

TEST(Pack, KeepsToItsLimits) {
  EXPECT_TRUE(IndexReads(std::string(64, 'a'), 64));
  EXPECT_TRUE(IndexReads("a", 0));
  EXPECT_TRUE(IndexReads("a", 1, 100'000));
  EXPECT_FALSE(IndexReads("a", 65));
  EXPECT_FALSE(IndexReads("a", 1, 100'001));
  EXPECT_FALSE(IndexReads(std::string(65, 'a')));
  EXPECT_TRUE(PathReads(std::string(1024, 'a')));
  EXPECT_FALSE(PathReads(std::string(1025, 'a')));
}

TEST(Pack, NamesNothingOutsideItsFolders) {
  // The s suffix keeps the zero byte in "..\0a", which would otherwise end the name at "..".
  for (const std::string& name : {""s, "."s, ".."s, "a/b"s, "a\\b"s, "c:a"s, "..\0a"s}) {
    EXPECT_FALSE(IndexReads(name)) << name;
  }
  for (const std::string& path :
       {""s, "/a"s, "a/"s, "a//b"s, "../a"s, "a/../b"s, "a/.."s, "a\\b"s, "c:a"s, "..\0/a"s}) {
    EXPECT_FALSE(PathReads(path)) << path;
  }
  // Dots are refused as a whole part "..", not as a piece of a longer name.
  EXPECT_TRUE(PathReads("./a/..b/c.."));
}

TEST(Pack, IsDamagedWhereverItIsCut) {
  const std::string pack = Contents(PackOf("uk"));
  for (size_t length = 0; length <= pack.size(); ++length) {
    std::istringstream io(pack.substr(0, length));
    std::vector<Archive> archives;
    std::vector<File> files;
    // ReadFiles goes on where ReadIndex left the stream, so the order matters. The index is whole
    // once all bytes before "QVPF" are there, the files only with the last byte.
    ASSERT_EQ(ReadIndex(io, &archives), length >= pack.find("QVPF")) << length;
    ASSERT_EQ(ReadFiles(io, &files), length == pack.size()) << length;
  }
}

const Files kRussian = {
    {"maps/deep/empty", ""}, {"maps/first.qvc", "ru map"}, {"readme.txt", "ru readme"}};

Files Unstamped(Files files) {
  files.erase(".pack");
  return files;
}

TEST(TranslationFiles, AreUnpackedOnceAndLeaveWithTheirPack) {
  const TempFolder player;
  const std::string dir = player / "translation";
  // Each round must leave nothing, not even the folder, so that the next one unpacks afresh.
  for (const std::string& without_files : {""s, PackOf("ru-mended"), PackOf("missing")}) {
    EXPECT_EQ(TranslationFiles(PackOf("ru"), dir), dir);
    EXPECT_EQ(Unstamped(FilesIn(dir)), kRussian);
    TestDisk disk;
    EXPECT_EQ(TranslationFiles(PackOf("ru"), dir, disk), dir);
    EXPECT_EQ(disk.changes, 0);
    EXPECT_EQ(TranslationFiles(without_files, dir), "");
    EXPECT_TRUE(std::filesystem::is_empty(player.path()));
  }
}

TEST(TranslationFiles, AreStampedWithThePacksNameSizeAndList) {
  const TempFolder player;
  // No archives, then one file: a path of length 1, "b", a size of 2 in eight bytes, and "hi".
  PutContents(player / "a.qvp", "QVP1\0\0\0\0QVPF\1\0\0\0\1\0b\2\0\0\0\0\0\0\0hi"s);
  TranslationFiles(player / "a.qvp", player / "dir");
  EXPECT_EQ(FilesIn(player / "dir"), (Files{{".pack", "03bea75dc8915a7e"}, {"b", "hi"}}));
}

TEST(TranslationFiles, SurviveAStopAfterEveryWrite) {
  for (const char* next : {"ru", "uk"}) {
    // If the update takes n changes, stops 1 to n are tried and n + 1 lets it finish, which ends
    // the loop.
    for (int stop = 1;; ++stop) {
      const TempFolder player;
      const std::string dir = player / "translation";
      TestDisk before, disk, after;
      TranslationFiles(PackOf("ru"), dir, before);
      disk.stop_after = stop;
      try {
        TranslationFiles(PackOf("uk"), dir, disk);
        break;
      } catch (const Stopped&) {
      }
      // The next run may want the old pack or the new one, and must get all of its files with none
      // of the other's.
      ASSERT_EQ(TranslationFiles(PackOf(next), dir, after), dir);
      ASSERT_EQ(Unstamped(FilesIn(dir)),
                (next == "ru"s ? kRussian : Files{{"maps/first.qvc", "uk map"}}))
          << stop;
    }
  }
}

TEST(TranslationFiles, StayAsTheyWereOnAFullDisk) {
  const TempFolder player;
  TranslationFiles(PackOf("uk"), player / "translation");
  const Files before = FilesIn(player.path());
  TestDisk disk;
  // The files of "ru" hold 0 + 6 + 9 = 15 bytes, more than the ten that fit.
  disk.room = 10;
  EXPECT_EQ(TranslationFiles(PackOf("ru"), player / "translation", disk), "");
  EXPECT_EQ(FilesIn(player.path()), before);
}

}  // namespace
}  // namespace qv::test
