/*
 * Writes small archives into a folder of its own for each test, opens them through Resources and
 * compares what can be read back. The fixture turns results into strings: Open gives the error
 * message or nothing, and Read gives the bytes or "(unreadable)". Archives have to be written
 * before Open, and Read works on what the last Open found. ReadTable is tested apart from this, on
 * bytes in memory.
 */
#include "game_data/resources.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "resource_maker.h"

namespace qv::random_map {
namespace {

using namespace recomp::test;

// Adding 16 to the window bits makes zlib write a gzip header and trailer instead of its own. The
// buffer has room for the bound and 32 bytes more, so a single deflate call can finish the stream.
// The string is then cut to what was written.
std::string Gzip(const std::string& data) {
  std::string out(compressBound(data.size()) + 32, '\0');
  z_stream stream{};
  deflateInit2(&stream, 9, Z_DEFLATED, 15 + 16, 8, Z_DEFAULT_STRATEGY);
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
  stream.avail_in = static_cast<uInt>(data.size());
  stream.next_out = reinterpret_cast<Bytef*>(out.data());
  stream.avail_out = static_cast<uInt>(out.size());
  deflate(&stream, Z_FINISH);
  out.resize(stream.total_out);
  deflateEnd(&stream);
  return out;
}

// Text that hardly shrinks.
std::string Noise(size_t size) {
  std::string out;
  uint32_t state = 1;
  while (out.size() < size) out += static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
  return out;
}

class ResourcesTest : public testing::Test {
 protected:
  // The test's name is part of the path, so tests that run side by side don't share a folder.
  ResourcesTest()
      : folder(testing::TempDir() + "resources_" +
               testing::UnitTest::GetInstance()->current_test_info()->name()) {
    std::filesystem::create_directories(folder);
  }
  ~ResourcesTest() override { std::filesystem::remove_all(folder); }

  void Write(const std::string& file, const std::string& bytes) const {
    std::ofstream(folder + "/" + file, std::ios::binary) << bytes;
  }
  std::string Open() {
    std::string error;
    return res.Open(folder, &error) ? "" : error;
  }
  // A limit of 0 asks for the whole entry. The text for a failure keeps it apart from an entry
  // that is empty.
  std::string Read(std::string_view name, size_t limit = 0) const {
    std::vector<uint8_t> out;
    if (!res.Read(name, out, limit)) return "(unreadable)";
    return {out.begin(), out.end()};
  }

  std::string folder;
  Resources res;
};

TEST_F(ResourcesTest, TheFirstArchiveInTheOrderWins) {
  // Both archives hold a.map in some letter case. The one in text.qvr wins, and within that
  // archive the first of the two entries does.
  Write("varnholt.qvr", Archive({{"a.Map", "old"}, {"a.Only", "here"}, {"b", ""}}));
  Write("text.qvr", Archive({{"A.MAP", "new"}, {"a.map", "dropped"}}));
  ASSERT_EQ(Open(), "");
  EXPECT_EQ(Read("a.mAp"), "new");
  EXPECT_EQ(Read("a.only"), "here");
  EXPECT_EQ(Read("b"), "");
  EXPECT_EQ(Read("c"), "(unreadable)");
  // Spelling gives the stored name where it differs from the one asked for, and nothing where they
  // are equal. Names lists in lower case, each name once, across both archives.
  EXPECT_EQ(res.Spelling("a.map"), "A.MAP");
  EXPECT_EQ(res.Spelling("A.MAP"), "");
  EXPECT_EQ(res.Names("a."), (std::vector<std::string>{"a.map", "a.only"}));
}

TEST_F(ResourcesTest, OpensArchivesOfAnySizeAndLetterCase) {
  Write("Movies.QVR", Archive({{"name", "data"}}));
  // Three gigabytes exceed a signed 32-bit size. The directory stays where the header says, with
  // zeros after it, so it can't be sought from the end of the file.
  std::filesystem::resize_file(folder + "/Movies.QVR", uint64_t{3} << 30);
  ASSERT_EQ(Open(), "");
  EXPECT_EQ(Read("name"), "data");
}

TEST_F(ResourcesTest, FollowsAliasesButNotForever) {
  std::vector<Entry> entries = {{"0", "end"}, {"loop", "", "LOOP"}};
  // Each entry points to the one before it, so "7" reaches "0" after seven steps and "8" would
  // need eight, one more than is followed. "loop" points to itself in other letters and ends at
  // the same bound.
  for (int i = 1; i <= 8; ++i) entries.push_back({std::to_string(i), "", std::to_string(i - 1)});
  Write("varnholt.qvr", Archive(entries));
  ASSERT_EQ(Open(), "");
  EXPECT_EQ(Read("7"), "end");
  EXPECT_EQ(Read("8"), "(unreadable)");
  EXPECT_EQ(Read("loop"), "(unreadable)");
}

TEST_F(ResourcesTest, InflatesWhatIsCompressed) {
  const std::string long_text = Noise(100'000);
  const std::string packed = Gzip(long_text);
  // A name so long that the first 4 KB beyond the limit hold nothing but the gzip header.
  std::string late = packed;
  // Flag 8 in the fourth byte announces a file name, which follows the ten fixed header bytes and
  // ends with a zero.
  late[3] = 8;
  late.insert(10, std::string(9000, 'n') + '\0');
  Write("varnholt.qvr", Archive({{"long", packed},
                                 {"two", Gzip("one") + Gzip("two") + "rest"},
                                 {"late", late},
                                 {"cut", packed.substr(0, 50'000)},
                                 {"byte", "\x1F"},
                                 {"plain", long_text}}));
  ASSERT_EQ(Open(), "");
  EXPECT_EQ(Read("long"), long_text);
  EXPECT_EQ(Read("two"), "onetwo");
  EXPECT_EQ(Read("late", 100).substr(0, 100), long_text.substr(0, 100));
  EXPECT_EQ(Read("cut"), "(unreadable)");
  EXPECT_EQ(Read("byte"), "\x1F");

  // For compressed data the limit is a lower bound: reading may go past it, but has to stop long
  // before the 100,000 bytes. Plain data are cut at exactly 100.
  const std::string start = Read("long", 100);
  EXPECT_GE(start.size(), 100u);
  EXPECT_LT(start.size(), 10'000u);
  EXPECT_TRUE(long_text.starts_with(start));
  EXPECT_EQ(Read("plain", 100), long_text.substr(0, 100));
}

TEST_F(ResourcesTest, NamesTheDamagedArchive) {
  EXPECT_EQ(Open(), "no game archives in " + folder + "/");
  const std::string good = Archive({{"name", "data"}});
  // The directory starts after the 8 bytes of the header and the 4 of "data".
  const size_t directory = 8 + 4;
  const std::map<std::string, std::string> cases = {
      {"", " is not a Varnholt archive"},
      {"QVR\4" + good.substr(4), " is not a Varnholt archive"},
      {good.substr(0, directory), ": no directory"},
      {good.substr(0, directory + 3), ": unreadable directory"},
      {good.substr(0, directory + 24), ": bad directory"},
      {"QVR\5" + Number(8, 4) + Number(0xFFFFFFFF, 4) + good.substr(directory + 4),
       ": bad directory"}};
  for (const auto& [bytes, message] : cases) {
    Write("updates.qvr", bytes);
    EXPECT_EQ(Open(), "updates.qvr" + message);
  }
  // The four bytes that close the last entry may be missing.
  Write("updates.qvr", good.substr(0, good.size() - 4));
  EXPECT_EQ(Open(), "");
}

TEST_F(ResourcesTest, RefusesDataBeyondTheFile) {
  std::string archive = Archive({{"name", "data"}});
  // Skips the header, the data, the count and the entry's position to reach its size. Open accepts
  // the entry, and the range is refused when it is read.
  archive.replace(8 + 4 + 4 + 4, 4, Number(0xFFFFFFF0, 4));
  Write("varnholt.qvr", archive);
  ASSERT_EQ(Open(), "");
  EXPECT_EQ(Read("name"), "(unreadable)");
}

TEST(ReadTableTest, DecodesAsFarAsTheDataReach) {
  using Rows = std::vector<std::vector<std::string>>;
  const std::string table = Number(3, 4) + Number(2, 2) + Counted("a") + Counted("") +
                            Number(0, 2) + Number(2, 2) + Counted("b") + Counted("cut");
  // The whole table has 23 bytes. Without the last one "cut" is incomplete and dropped, while "b"
  // stays. 19 bytes end within the length of "cut", 13 right after the empty second row, and 3
  // within the row count.
  const std::map<size_t, Rows> cases = {{table.size(), {{"a", ""}, {}, {"b", "cut"}}},
                                        {table.size() - 1, {{"a", ""}, {}, {"b"}}},
                                        {table.size() - 4, {{"a", ""}, {}, {"b"}}},
                                        {13, {{"a", ""}, {}}},
                                        {4, {}},
                                        {3, {}}};
  for (const auto& [size, rows] : cases) {
    EXPECT_EQ(ReadTable({table.begin(), table.begin() + static_cast<ptrdiff_t>(size)}), rows)
        << size;
  }
}

}  // namespace
}  // namespace qv::random_map
