#include "port/language/game_archives.h"

#include <gtest/gtest.h>

#include <tuple>

#include "test_game.h"

namespace qv::test {
namespace {

namespace fs = std::filesystem;

const std::vector<std::string> kReleases = {"en",          "ru",      "ru-mended",
                                            "ru-extended", "ru-long", "uk"};

// What is left to tell which pack was applied before.
enum class Known { kPacks, kUndoFile, kBoth };

struct Player {
  TestGame game;
  Known known = Known::kBoth;

  // The sentence for the player; empty when all went well.
  std::string Set(const std::string& release, TestDisk& disk) const {
    LanguageChange change = {game.path(), release, PackOf(release), {}, game / "undo"};
    if (release == "en") change.patch.clear();
    if (known == Known::kPacks) fs::remove(change.undo_file);
    if (known != Known::kUndoFile) {
      for (const std::string& other : kReleases) change.others.push_back(PackOf(other));
    }
    std::string error;
    const bool set = SetGameLanguage(change, &error, disk);
    EXPECT_EQ(set, error.empty());
    return error;
  }
  std::string Set(const std::string& release) const {
    TestDisk disk;
    return Set(release, disk);
  }
  void ExpectToReach(const std::string& release) const {
    EXPECT_EQ(Set(release), "") << "going on to " << release;
    EXPECT_TRUE(game.Reads({release})) << "going on to " << release;
    EXPECT_TRUE(release != "en" || game.IsRestored());
  }
};

class ChangeOfLanguage
    : public testing::TestWithParam<std::tuple<std::pair<const char*, const char*>, Known>> {
 protected:
  const std::string from = std::get<0>(GetParam()).first;
  const std::string to = std::get<0>(GetParam()).second;
  const Known known = std::get<1>(GetParam());
};

TEST_P(ChangeOfLanguage, SurvivesAStopAfterEveryWrite) {
  for (const std::string& next : std::set<std::string>{to, from, "en"}) {
    for (int stop = 1;; ++stop) {
      SCOPED_TRACE(from + " to " + to + ", stopped after " + std::to_string(stop));
      const Player player{{}, known};
      ASSERT_EQ(player.Set(from), "");
      TestDisk disk;
      disk.stop_after = stop;
      try {
        ASSERT_EQ(player.Set(to, disk), "");
        ASSERT_TRUE(player.game.Reads({to}));
        ASSERT_TRUE(stop > 1 || from == to);
        break;
      } catch (const Stopped&) {
      }
      ASSERT_TRUE(player.game.Reads({"en", from, to}));
      player.ExpectToReach(next);
    }
  }
}

TEST_P(ChangeOfLanguage, SurvivesTheFailureOfEveryWrite) {
  for (int failing = 1;; ++failing) {
    SCOPED_TRACE(from + " to " + to + ", failing at " + std::to_string(failing));
    const Player player{{}, known};
    ASSERT_EQ(player.Set(from), "");
    TestDisk disk;
    disk.fail_at = failing;
    const std::string error = player.Set(to, disk);
    if (disk.changes < failing) break;
    ASSERT_TRUE(error.empty() || error.starts_with("cannot write ")) << error;
    ASSERT_TRUE(error.empty() ? player.game.Reads({to}) : player.game.Reads({"en", from, to}));
    player.ExpectToReach(to);
  }
}

INSTANTIATE_TEST_SUITE_P(
    Packs, ChangeOfLanguage,
    testing::Combine(testing::Values(std::pair("en", "ru-long"), std::pair("ru", "en"),
                                     std::pair("ru", "uk"), std::pair("ru", "ru-mended"),
                                     std::pair("ru", "ru-extended"), std::pair("ru-extended", "ru"),
                                     std::pair("ru-extended", "ru-extended")),
                     testing::Values(Known::kPacks, Known::kUndoFile)));

TEST(SetGameLanguage, LeavesTheGameEnglishOnAFullDisk) {
  const uint64_t pack = fs::file_size(PackOf("ru-long"));
  const Player measured;
  TestDisk roomy;
  ASSERT_EQ(measured.Set("ru-long", roomy), "");
  const uint64_t needed = UINT64_MAX - roomy.room;
  const std::pair<uint64_t, std::string> kCases[] = {
      {0, "undo"}, {9000, "text.qvr"}, {pack - 9000, "text.qvr"}, {needed - 1, "updates.qvr"}};
  for (const auto& [room, file] : kCases) {
    const Player player;
    TestDisk disk;
    disk.room = room;
    EXPECT_EQ(player.Set("ru-long", disk),
              "cannot write " + (room == 0 ? player.game / file : "Data/" + file) + " (no space?)");
    EXPECT_TRUE(player.game.IsRestored());
    EXPECT_EQ(Contents(player.game / ("Data/" + file)), Contents(TEST_PACKS "/game/Data/" + file));
    player.ExpectToReach("ru-long");
  }
  TestDisk full;
  full.room = 0;
  EXPECT_EQ(measured.Set("ru-long", full), "");
  EXPECT_EQ(measured.Set("en", full), "");
  EXPECT_TRUE(measured.game.IsRestored());
}

uint64_t BytesReadSoFar() {
  return std::stoull(Contents("/proc/self/io").substr(sizeof "rchar:"));
}

TEST(SetGameLanguage, DoesNoWorkTwice) {
  Player player;
  ASSERT_EQ(player.Set("ru-long"), "");
  TestDisk again;
  const uint64_t before = BytesReadSoFar();
  ASSERT_EQ(player.Set("ru-long", again), "");
  EXPECT_LT(BytesReadSoFar() - before, fs::file_size(PackOf("ru-long")) / 4);
  EXPECT_EQ(again.changes, 0);

  player.known = Known::kUndoFile;  // the other releases would take its data for theirs
  TestDisk there_and_back;
  ASSERT_EQ(player.Set("en", there_and_back), "");
  ASSERT_EQ(player.Set("ru-long", there_and_back), "");
  EXPECT_EQ(there_and_back.written, 2 * 4 * 12u);

  const std::string copy = player.game / "copy.qvp";
  fs::copy(PackOf("ru-long"), copy);
  TestDisk same_pack;
  std::string error;
  EXPECT_TRUE(SetGameLanguage(
      {player.game.path(), "ru-long", copy, {PackOf("ru-long")}, player.game / "undo"}, &error,
      same_pack));
  EXPECT_EQ(same_pack.written, 0u);
}

TEST(SetGameLanguage, NoticesThatThePackFileWasOverwritten) {
  const TestGame game;
  const std::string pack = game / "ru.qvp";
  const LanguageChange change = {game.path(), "ru", pack, {pack}, game / "undo"};
  std::string error;
  auto written = fs::file_time_type::clock::now();
  for (const char* release : {"ru", "ru-mended", "uk"}) {
    PutContents(pack, Contents(PackOf(release)));
    fs::last_write_time(pack, written += std::chrono::seconds(1));
    EXPECT_TRUE(SetGameLanguage(change, &error)) << error;
    EXPECT_TRUE(game.Reads({release}));
  }
  fs::resize_file(pack, fs::file_size(pack) / 2);
  EXPECT_FALSE(SetGameLanguage(change, &error));
  EXPECT_EQ(error, "the translation file is damaged");
  EXPECT_EQ(FilesIn(game / "Data"), FilesIn(TEST_PACKS "/game/Data"));
}

TEST(SetGameLanguage, TouchesNothingInAGameThatThePackDoesNotFit) {
  const std::string english = Contents(TEST_PACKS "/game/Data/updates.qvr");
  const Player translated;
  ASSERT_EQ(translated.Set("ru"), "");
  const std::string russian = Contents(translated.game / "Data/updates.qvr");
  std::string other_entry = english;
  other_entry[std::ranges::mismatch(english, russian).in1 - english.begin()] ^= 0x80;

  const std::string foreign = "Data/updates.qvr is not the GOG version the translation is for";
  const std::pair<std::string, std::string> kCases[] = {
      {"", "cannot open Data/updates.qvr"},
      {english.substr(0, english.size() - 1), foreign},
      {russian + "x", foreign},
      {other_entry, foreign},
      {russian.substr(0, russian.size() - 1),
       "Data/updates.qvr is damaged (translated without its data)"}};
  for (const auto& [archive, sentence] : kCases) {
    const Player player{{}, Known::kUndoFile};
    fs::remove(player.game / "Data/updates.qvr");
    if (!archive.empty()) PutContents(player.game / "Data/updates.qvr", archive);
    TestDisk disk;
    EXPECT_EQ(player.Set("ru", disk), sentence);
    EXPECT_EQ(disk.changes, 0);
  }
}

TEST(SetGameLanguage, CutsOffOnlyWhatItKnows) {
  const Player player;
  const std::string archive = player.game / "Data/updates.qvr";
  const std::string longer = Contents(archive) + "somebody else's addition to the archive";
  PutContents(archive, longer);
  EXPECT_NE(player.Set("uk"), "");
  EXPECT_EQ(Contents(archive), longer);

  fs::remove(archive);
  EXPECT_EQ(player.Set("en"), "");
}

TEST(SetGameLanguage, FindsArchivesInAnyLetterCase) {
  const Player player;
  fs::rename(player.game / "Data/text.qvr", player.game / "Data/Text.QVR");
  fs::rename(player.game / "Data", player.game / "DATA");
  EXPECT_EQ(player.Set("uk"), "");
  EXPECT_TRUE(player.game.Reads({"uk"}, "DATA"));
}

}  // namespace
}  // namespace qv::test
