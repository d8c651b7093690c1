/*
 * Checks the two sources of hero data: the portrait table inside the game's executable and the
 * text table of heroes. The first gives pairs of a keyword and a number in table order; the second
 * takes such a list and uses it to give each hero a portrait. Both are also fed damaged or
 * incomplete input, which must be skipped and not end in a crash.
 */
#include "random_map/heroes.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "random_map/catalog.h"

namespace qv::random_map {
namespace {

// A failed read is reported with EXPECT_TRUE because ASSERT_TRUE cannot be used in a function that
// returns a value.
std::vector<uint8_t> Exe() {
  std::vector<uint8_t> exe;
  EXPECT_TRUE(ReadFile(SYNTHETIC_GAME "/varnholt.exe", exe));
  return exe;
}

TEST(ExePortraitsTest, ReadsTheTableUpToTheFirstForeignRecord) {
  const auto portraits = ExePortraits(Exe());
  ASSERT_EQ(portraits.size(), 23u);
  EXPECT_EQ(portraits[0], (std::pair<std::string, int>("edwin", 0)));
  EXPECT_EQ(portraits[15], (std::pair<std::string, int>("lockbane", 4)));
  EXPECT_EQ(portraits[22], (std::pair<std::string, int>("umberhide", 5)));
}

TEST(ExePortraitsTest, SurvivesADamagedExecutable) {
  const std::vector<uint8_t> exe = Exe();
  EXPECT_TRUE(ExePortraits({}).empty());
  // The results are dropped, as surviving each cut is the whole check. A step of 7 shares no
  // factor with 2, 4 or 8, so the cuts fall at every alignment within the fields.
  for (size_t size = 0; size < exe.size(); size += 7) {
    ExePortraits({exe.begin(), exe.begin() + static_cast<ptrdiff_t>(size)});
  }
  // A place for the headers near the end of what 32 bits can tell.
  std::vector<uint8_t> wrapped = exe;
  // Bytes 60 to 63 of a DOS header hold the offset of the PE header. At 0xFFFFFFFF, adding even a
  // small number in 32 bits wraps round to the start of the file and would pass a bounds check.
  std::fill_n(wrapped.begin() + 60, 4, 0xFF);
  EXPECT_TRUE(ExePortraits(wrapped).empty());
  // A section that claims to begin beyond the file's end: the names there are empty.
  const std::string_view name = ".data";
  const auto section = std::search(exe.begin(), exe.end(), name.begin(), name.end()) - exe.begin();
  std::vector<uint8_t> claims = exe;
  std::fill_n(claims.begin() + section + 16, 3, 0xFF);
  EXPECT_FALSE(ExePortraits(claims).empty());
}

TEST(ReadHeroesTest, TakesTheColumnsWhereverTheyStand) {
  // Only three rows count. The others fail on a lowercase "x", a space after the class, a missing
  // keyword cell and an empty mark, although the class itself is matched without regard to case.
  const std::vector<std::vector<std::string>> table = {
      {"Allowed By Default", "Sex", "Class", "Name", "Keyword"},
      {"X", "FEMALE", "Knight", "Zoe", "zoe"},
      {"X", "", "knight", "Ann", "second"},
      {"X", "Male", "KNIGHT", "Ann", "First"},
      {"x", "Male", "knight", "Not allowed", "a"},
      {"X", "Male", "knight ", "No such class", "b"},
      {"X", "Male", "knight", "Short row"},
      {"", "Male", "knight", "Empty first cell", "c"}};
  const auto heroes = ReadHeroes(table, {{"nobody", 3}, {"FIRST", 0}});
  ASSERT_EQ(heroes[kLife].size(), 3u);
  EXPECT_EQ(heroes[kLife][0].keyword, "second");  // Equal names keep the table's order.
  EXPECT_EQ(heroes[kLife][0].sex, 255);
  EXPECT_EQ(heroes[kLife][0].portrait, -1);
  // A portrait is the position of the keyword in the list, found without regard to case: "First"
  // matches "FIRST" at index 1, and the 0 paired with it is not the result.
  EXPECT_EQ(heroes[kLife][1].portrait, 1);
  EXPECT_EQ(heroes[kLife][2].sex, 0);
  EXPECT_EQ(heroes[kLife][2].biography, "");
}

}  // namespace
}  // namespace qv::random_map
