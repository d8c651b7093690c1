/*
 * Drives SetGameLanguage from one release of the game to another and checks what the archives
 * under Data then hold. Most tests go through Player, which pairs a game with a choice of what
 * evidence of the previous pack survives and builds the LanguageChange from it; tests that need a
 * special pack or a special list of others call SetGameLanguage directly. A TestDisk passed as the
 * third argument counts writes and can stop, fail or run out of room. The hand-made packs come
 * from loading a real one, altering its archives with MoveData or by hand, and writing them out
 * again with DataOf and WriteIndex.
 */
#include "port/language/game_archives.h"

#include <gtest/gtest.h>

#include <tuple>

#include "port/language/pack.h"
#include "test_game.h"

namespace qv::test {
namespace {

namespace fs = std::filesystem;

using Texts = std::vector<std::string>;

// Player names the pack of each of these, the target's included, as possibly applied before,
// unless only the undo file may tell.
const Texts kReleases = {"en", "ru", "ru-mended", "ru-extended", "ru-long", "uk"};

// What is left to tell which pack was applied before.
enum class Known { kPacks, kUndoFile, kBoth };

struct Player {
  TestGame game;
  // kPacks deletes translation.undo before each change, kUndoFile leaves the list of others empty,
  // and kBoth does neither.
  Known known = Known::kBoth;

  // The sentence for the player; empty when all went well.
  std::string Set(const std::string& release, TestDisk& disk) const {
    LanguageChange change = {game.path(), release, PackOf(release), {}};
    // Going to English applies no pack, so the path of the pack has to be empty.
    if (release == "en") change.patch.clear();
    if (known == Known::kPacks) fs::remove(game / "translation.undo");
    if (known != Known::kUndoFile) {
      for (const std::string& other : kReleases) change.others.push_back(PackOf(other));
    }
    std::string error;
    const bool set = SetGameLanguage(change, &error, disk);
    // The result and the sentence must agree: true comes with an empty error, false with a
    // sentence. Callers can therefore test the returned string alone.
    EXPECT_EQ(set, error.empty());
    return error;
  }
  std::string Set(const std::string& release) const {
    TestDisk disk;
    return Set(release, disk);
  }
  // The disk is taken by value, so the change goes on from the state the caller's disk was left in
  // without altering it.
  void ExpectToReach(const std::string& release, TestDisk disk = {}) const {
    EXPECT_EQ(Set(release, disk), "") << "going on to " << release;
    EXPECT_TRUE(game.Reads({release})) << "going on to " << release;
    // English has to pass the stricter check as well, not just read as English.
    EXPECT_TRUE(release != "en" || game.IsRestored());
  }
};

class ChangeOfLanguage
    : public testing::TestWithParam<std::tuple<std::pair<const char*, const char*>, Known>> {
 protected:
  const std::string from = std::get<0>(GetParam()).first;
  const std::string to = std::get<0>(GetParam()).second;
  const Known known = std::get<1>(GetParam());

  void StopAfterEveryWrite(bool lose_power) const;
};

// Starts from a fresh game for each stop = 1, 2, 3 and so on, until the change runs to its end
// without being stopped. The whole series is repeated for each release the player may ask for
// afterwards; the set drops duplicates, so "ru" to "en" has two such releases and "ru" to "uk" has
// three.
void ChangeOfLanguage::StopAfterEveryWrite(bool lose_power) const {
  for (const std::string& next : std::set<std::string>{to, from, "en"}) {
    for (int stop = 1;; ++stop) {
      SCOPED_TRACE(from + " to " + to + ", stopped after " + std::to_string(stop));
      const Player player{{}, known};
      ASSERT_EQ(player.Set(from), "");
      TestDisk disk;
      disk.stop_after = stop;
      disk.lose_power = lose_power;
      try {
        ASSERT_EQ(player.Set(to, disk), "");
        ASSERT_TRUE(player.game.Reads({to}));
        // Finishing at stop 1 means that nothing was there to be interrupted, which is right only
        // when the release stays the same. Otherwise the loop would end without having tested a
        // stop.
        ASSERT_TRUE(stop > 1 || from == to);
        break;
      } catch (const Stopped&) {
      }
      // After a stop the old release, the new one and English are all acceptable, but not a
      // mixture of them.
      ASSERT_TRUE(player.game.Reads({"en", from, to}));
      // Disarms the stop but keeps the rest of the disk's state for the next change.
      disk.stop_after = 0;
      player.ExpectToReach(next, disk);  // what the last run has not flushed still is not
    }
  }
}

TEST_P(ChangeOfLanguage, SurvivesAStopAfterEveryWrite) {
  StopAfterEveryWrite(/*lose_power=*/false);
}
TEST_P(ChangeOfLanguage, SurvivesALossOfPowerAfterEveryWrite) {
  StopAfterEveryWrite(/*lose_power=*/true);
}

TEST_P(ChangeOfLanguage, SurvivesTheFailureOfEveryWrite) {
  for (int failing = 1;; ++failing) {
    SCOPED_TRACE(from + " to " + to + ", failing at " + std::to_string(failing));
    const Player player{{}, known};
    ASSERT_EQ(player.Set(from), "");
    TestDisk disk;
    disk.fail_at = failing;
    const std::string error = player.Set(to, disk);
    // Fewer changes than the number that was to fail means that the failure never came, so each
    // write of this change has had its turn.
    if (disk.changes < failing) break;
    ASSERT_TRUE(error.empty() || error.starts_with("cannot write ")) << error;
    // A failed write need not fail the change, but then the new release must be in place. After an
    // error on the way to English the old release may still be there; on the way to a translation
    // the game must have ended up in English.
    ASSERT_TRUE(player.game.Reads(error.empty() ? Texts{to}
                                  : to == "en"  ? Texts{"en", from}
                                                : Texts{"en"}));
    player.ExpectToReach(to);
  }
}

// Seven pairs with two kinds of evidence make 14 cases for each of the three tests above. The last
// pair asks for the release that is already set.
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
  // The disk's room counts down from UINT64_MAX as it is used, so the difference is what a
  // complete change takes.
  const uint64_t needed = UINT64_MAX - roomy.room;
  // Ordered by how far the change gets: with no room the undo file already fails, with some room
  // the first archive does, and one byte less than needed stops it in updates.qvr.
  const std::pair<uint64_t, std::string> kCases[] = {{0, "translation.undo"},
                                                     {9000, "text.qvr"},
                                                     {pack - 9000, "text.qvr"},
                                                     {needed - 1, "updates.qvr"}};
  for (const auto& [room, file] : kCases) {
    const Player player;
    TestDisk disk;
    disk.room = room;
    // The undo file is reported with the path of the game in front, an archive relative to the
    // game.
    EXPECT_EQ(player.Set("ru-long", disk),
              "cannot write " + (room == 0 ? player.game / file : "Data/" + file) + " (no space?)");
    EXPECT_TRUE(player.game.IsRestored());
    EXPECT_EQ(Contents(player.game / ("Data/" + file)), Contents(TEST_PACKS "/game/Data/" + file));
    player.ExpectToReach("ru-long");
  }
  // Neither setting the release that is already there nor going back to English may need room, so
  // a player with a full disk can still get the English game back.
  TestDisk full;
  full.room = 0;
  EXPECT_EQ(measured.Set("ru-long", full), "");
  EXPECT_EQ(measured.Set("en", full), "");
  EXPECT_TRUE(measured.game.IsRestored());
}

uint64_t BytesReadSoFar() {
  // The first line of that file looks like "rchar: 1234". The sizeof counts the terminating null,
  // giving 7, which skips the six characters and the blank; stoull then stops at the line's end.
  // The counter includes reads served from the page cache, so a cached pack doesn't go unnoticed.
  return std::stoull(Contents("/proc/self/io").substr(sizeof "rchar:"));
}

TEST(SetGameLanguage, DoesNoWorkTwice) {
  Player player;
  ASSERT_EQ(player.Set("ru-long"), "");
  TestDisk again;
  const uint64_t before = BytesReadSoFar();
  ASSERT_EQ(player.Set("ru-long", again), "");
  // Reading the whole pack again just to find that it is already applied would break this bound.
  EXPECT_LT(BytesReadSoFar() - before, fs::file_size(PackOf("ru-long")) / 4);
  EXPECT_EQ(again.changes, 0);

  player.known = Known::kUndoFile;  // the other releases would take its data for theirs
  TestDisk there_and_back;
  ASSERT_EQ(player.Set("en", there_and_back), "");
  ASSERT_EQ(player.Set("ru-long", there_and_back), "");
  // That is 96 bytes for both changes together, far less than the pack's data. Going to English
  // therefore leaves the data behind, and coming back uses it again.
  EXPECT_EQ(there_and_back.written, 2 * 4 * 12u);

  // The same pack under another path must be recognised by what it holds: with no room on the
  // disk, the call succeeds without writing a byte.
  const std::string copy = player.game / "copy.qvp";
  fs::copy(PackOf("ru-long"), copy);
  TestDisk same_pack;
  same_pack.room = 0;
  std::string error;
  EXPECT_TRUE(SetGameLanguage({player.game.path(), "ru-long", copy, {PackOf("ru-long")}}, &error,
                              same_pack));
  EXPECT_EQ(same_pack.written, 0u);
}

TEST(SetGameLanguage, NoticesThatThePackFileWasOverwritten) {
  const TestGame game;
  const std::string pack = game / "ru.qvp";
  // One path serves as both the new pack and the list of others. From the second round on, the
  // pack that was applied before can no longer be found there.
  const LanguageChange change = {game.path(), "ru", pack, {pack}};
  std::string error;
  auto written = fs::file_time_type::clock::now();
  for (const char* release : {"ru", "ru-mended", "uk"}) {
    PutContents(pack, Contents(PackOf(release)));
    // Sets the time a second further on in each round, so that it differs even if the rounds run
    // faster than the file system's clock ticks.
    fs::last_write_time(pack, written += std::chrono::seconds(1));
    EXPECT_TRUE(SetGameLanguage(change, &error)) << error;
    EXPECT_TRUE(game.Reads({release}));
  }
  fs::resize_file(pack, fs::file_size(pack) / 2);
  EXPECT_FALSE(SetGameLanguage(change, &error));
  EXPECT_EQ(error, "the translation file is damaged");
  // The damaged pack is refused, yet the Ukrainian release before it is taken out completely: the
  // archives equal the original ones byte for byte.
  EXPECT_EQ(FilesIn(game / "Data"), FilesIn(TEST_PACKS "/game/Data"));
}

TEST(SetGameLanguage, LeavesAGameThatThePackDoesNotFitInEnglish) {
  const std::string english = Contents(TEST_PACKS "/game/Data/updates.qvr");
  const Player translated;
  ASSERT_EQ(translated.Set("ru"), "");
  const std::string russian = Contents(translated.game / "Data/updates.qvr");
  std::string other_entry = english;
  // Flips a bit in the first byte in which the two releases differ, so the archive has the English
  // size but is wrong at a place the pack replaces.
  other_entry[std::ranges::mismatch(english, russian).in1 - english.begin()] ^= 0x80;

  const std::string foreign = "Data/updates.qvr is not the GOG version the translation is for";
  // In order: no archive at all, one a byte too short, a Russian one with a byte too many, the
  // altered entry, and a Russian one whose data lacks its last byte.
  const std::pair<std::string, std::string> kCases[] = {
      {"", "cannot open Data/updates.qvr"},
      {english.substr(0, english.size() - 1), foreign},
      {russian + "x", foreign},
      {other_entry, foreign},
      {russian.substr(0, russian.size() - 1),
       "Data/updates.qvr is damaged (translated without its data)"}};
  for (const auto& [archive, sentence] : kCases) {
    // A fresh game has no undo file and no other packs are named here, so only the pack being
    // applied can tell what the archive holds.
    const Player player{{}, Known::kUndoFile};
    fs::remove(player.game / "Data/updates.qvr");
    if (!archive.empty()) PutContents(player.game / "Data/updates.qvr", archive);
    auto expected = FilesIn(player.game.path());
    // What was Russian is English then, but for the data.
    if (archive.starts_with(russian.substr(0, english.size()))) {
      // Only the part as long as the English archive is turned back; the bytes behind it stay as
      // they were.
      expected["Data/updates.qvr"].replace(0, english.size(), english);
    }
    EXPECT_EQ(player.Set("ru"), sentence);
    // Compares the whole game directory, so a translation.undo left behind would show as well.
    EXPECT_TRUE(FilesIn(player.game.path()) == expected);
  }
}

constexpr char kForeignText[] = "Data/text.qvr is not the GOG version the translation is for";

TEST(SetGameLanguage, LeavesWhatAModdingToolAdded) {
  const std::string mod = "what the mod brings";
  struct History {
    Texts releases;
    bool behind_directory = false;  // rather than at the end of the file
  };
  // The releases are set in this order before the mod is added. Histories that end in "en" leave a
  // game that was translated once, the others one that still is.
  const History kHistories[] = {{{}},         {{"ru", "en"}}, {{"ru", "en"}, true},
                                {{"ru"}},     {{"uk", "en"}}, {{"uk", "ru-long", "en"}, true},
                                {{"ru-long"}}};
  for (const Known known : {Known::kPacks, Known::kUndoFile, Known::kBoth}) {
    for (const History& history : kHistories) {
      for (const std::string next : {"en", "ru", "ru-long", "uk"}) {
        SCOPED_TRACE(testing::PrintToString(history.releases) + " to " + next);
        const Player player{{}, known};
        for (const std::string& release : history.releases) ASSERT_EQ(player.Set(release), "");
        const std::string path = player.game / "Data/text.qvr", before = Contents(path);
        // Either directly behind the archive's directory, and so before any data that follows it,
        // or at the end of the file.
        const size_t place = history.behind_directory ? DirectoryOf(before).second : before.size();
        PutContents(path, WithAddition(before, "mod", mod, place));
        // The second round starts from what the first one left and must come to the same answer,
        // without harming the mod.
        for (const std::string& language : {next, next}) {
          EXPECT_EQ(player.Set(language), language == "en" ? "" : kForeignText);
          EXPECT_TRUE(player.game.Reads({"en"}));
          EXPECT_EQ(player.game.Resource("mod"), mod);
        }
      }
    }
  }
}

TEST(SetGameLanguage, CutsOffOnlyWhatItKnows) {
  // Shorter than the pack's data, and without a new directory: an entry was changed in its place.
  const std::string english = Contents(TEST_PACKS "/game/Data/text.qvr");
  for (const Known known : {Known::kPacks, Known::kUndoFile}) {
    // The second is as long as the English one, and lies where the Ukrainian one would.
    for (const auto& [name, addition] :
         {std::pair<std::string, std::string>("credits", "somebody else's credits"),
          {"menu", "new menu"}}) {
      using recomp::test::Number;
      // The entry's 12 bytes, 18 before its name, are its place and twice its size. For "menu"
      // they become the length of the English archive, 8 and 8, so the entry points at the text
      // appended here.
      std::string replaced = english + addition;
      replaced.replace(
          english.rfind(name) - 18, 12,
          Number(english.size(), 4) + Number(addition.size(), 4) + Number(addition.size(), 4));
      const Player player{{}, known};
      const std::string archive = player.game / "Data/text.qvr";
      PutContents(archive, replaced);
      // Makes sure that the edit by hand worked, as the checks below would mean little otherwise.
      ASSERT_EQ(player.game.Resource(name), addition);
      EXPECT_EQ(player.Set("ru-long"), kForeignText);
      EXPECT_EQ(player.Set("en"), "");
      EXPECT_EQ(Contents(archive), replaced);

      // Going to English must succeed even when the archive is missing.
      fs::remove(archive);
      EXPECT_EQ(player.Set("en"), "");
    }
  }
}

// An entry of the English archive points behind its end, or far behind that of every pack.
TEST(SetGameLanguage, TakesNoRoomForDataThatIsNotThere) {
  const size_t size = fs::file_size(TEST_PACKS "/game/Data/text.qvr");
  for (const Known known : {Known::kPacks, Known::kUndoFile}) {
    // Right at the end, 100 bytes behind it, and just under 2 GiB, where making the file reach
    // that far would take an enormous amount of room.
    for (const size_t place : {size, size + 100, size_t{INT32_MAX}}) {
      const Player player{{}, known};
      const std::string path = player.game / "Data/text.qvr";
      std::string archive = Contents(path);
      archive.replace(archive.rfind("credits") - 18, 4, recomp::test::Number(place, 4));
      PutContents(path, archive);
      // Goes from a short pack to a long one and back, through English, and on to another, as each
      // step may find data of a different length left behind.
      for (const std::string release : {"ru", "ru-long", "ru", "en", "ru-mended"}) {
        EXPECT_EQ(player.Set(release), "") << place;
        EXPECT_EQ(player.game.Resource("menu"), Contents(TEST_PACKS "/" + release + "/menu"));
      }
      EXPECT_EQ(player.Set("en"), "");
      // The odd place in the entry belongs to the original and has to come back unchanged.
      EXPECT_TRUE(Contents(path).starts_with(archive));
    }
  }
}

TEST(SetGameLanguage, RefusesAPackWithAnyWrongBitInASize) {
  const std::string sound = Contents(PackOf("ru"));
  const Player player;
  const std::string pack = player.game / "wrong.qvp";
  // The order matters because the player is shared: the rounds without data need archives that
  // have never been translated, and the later rounds leave data behind.
  for (const bool data_left : {false, true}) {
    for (const std::string name : {"text.qvr", "updates.qvr"}) {
      for (size_t bit = 0; bit < 64; ++bit) {
        SCOPED_TRACE(name + ", bit " + std::to_string(bit) + (data_left ? ", data left" : ""));
        if (data_left) {
          ASSERT_EQ(player.Set("ru"), "");
          ASSERT_EQ(player.Set("en"), "");
        }
        std::string damaged = sound;
        // The 8 bytes after the archive's name are gone through bit by bit. Bit 19, for example,
        // is in byte 19 / 8 = 2 and has the value 1 << 3 = 8.
        damaged[sound.find(name) + name.size() + bit / 8] ^= static_cast<char>(1 << bit % 8);
        PutContents(pack, damaged);
        std::string error;
        EXPECT_FALSE(SetGameLanguage({player.game.path(), "ru", pack, {pack}}, &error));
        EXPECT_EQ(error, "Data/" + name + " is not the GOG version the translation is for");
        // With data left the files may be longer than the original ones, so they can't be compared
        // byte by byte as in the other case.
        ASSERT_TRUE(data_left ? player.game.IsRestored()
                              : FilesIn(player.game / "Data") == FilesIn(TEST_PACKS "/game/Data"));
      }
    }
  }
}

// What a pack appends to each of its archives.
Texts DataOf(translation::Pack& pack) {
  Texts data;
  for (const translation::Archive& archive : pack.archives) {
    const auto append = [&last = data.emplace_back()](uint64_t, std::string_view piece) {
      last += piece;
      return true;
    };
    EXPECT_TRUE(pack.ForEachPiece(archive.data_at, archive.appended, append));
  }
  return data;
}

// As if the pack was made for an archive of that size.
void MoveData(translation::Archive& archive, uint64_t size) {
  for (translation::Entry& entry : archive.entries) {
    const uint8_t* place = recomp::AsBytes({entry.tr.data(), 4}).data();
    const std::string moved = recomp::test::Number(le::ReadU32(place) + size - archive.size, 4);
    std::ranges::copy(moved, entry.tr.begin());
  }
  archive.size = size;
}

TEST(SetGameLanguage, LeavesTheDataOfAPackThatItDoesNotKnow) {
  const Player other;
  ASSERT_EQ(other.Set("ru"), "");
  fs::remove(other.game / "translation.undo");
  translation::Pack uk;
  ASSERT_TRUE(LoadPack(PackOf("uk"), &uk));
  // Without text.qvr the pack has nothing to say about that archive, although the game's copy is
  // Russian.
  std::erase_if(uk.archives, [](const auto& archive) { return archive.name == "text.qvr"; });
  const std::string pack = other.game / "rules.qvp";
  PutContents(pack, WriteIndex(uk.archives, DataOf(uk)));
  std::string error;
  // With the undo file gone and the Russian pack not named, nothing identifies the data that is
  // there, so the change must be refused and the Russian game left working.
  EXPECT_FALSE(SetGameLanguage({other.game.path(), "uk", pack, {pack}}, &error));
  EXPECT_EQ(error, "Data/updates.qvr is not the GOG version the translation is for");
  EXPECT_TRUE(other.game.Reads({"ru"}));
}

// As a program leaves it that has gone back to English and was then removed with all its files, or
// a loss of power on a file system that shows old blocks.
TEST(SetGameLanguage, OverwritesDataThatNobodyNeeds) {
  const std::string english = Contents(TEST_PACKS "/game/Data/text.qvr");
  for (const std::string padding : {"", "padding"}) {
    const Player player{{}, Known::kUndoFile};
    PutContents(player.game / "Data/text.qvr", english + padding + "data of an unknown pack");
    translation::Pack ru;
    ASSERT_TRUE(LoadPack(PackOf("ru"), &ru));
    // The pack now expects its data behind the padding, exactly where the unknown data begins.
    // With no padding the sizes are equal and nothing moves.
    MoveData(ru.archives[0], english.size() + padding.size());
    const std::string pack = player.game / "padded.qvp";
    PutContents(pack, WriteIndex(ru.archives, DataOf(ru)));
    std::string error;
    EXPECT_TRUE(SetGameLanguage({player.game.path(), "ru", pack, {pack}}, &error)) << error;
    EXPECT_TRUE(player.game.Reads({"ru"}));
    player.ExpectToReach("en");
    EXPECT_TRUE(Contents(player.game / "Data/text.qvr").starts_with(english + padding));
  }
}

TEST(SetGameLanguage, MendsAnEntryOfWhichALossOfPowerKeptAPart) {
  translation::Pack ru;
  ASSERT_TRUE(LoadPack(PackOf("ru"), &ru));
  translation::Archive& text = ru.archives[0];
  const translation::Entry& torn = text.entries[1];
  constexpr size_t kSector = 512, kHead = 5;
  // Moves the entry so that its first 5 bytes end one sector and the rest begins the next. If it
  // starts 100 bytes into a sector, the gap is 1024 - 5 - 100 = 919 and the new start is 1019, or
  // 507 within its sector. Two sectors are used because with one the subtraction could fall below
  // zero.
  const size_t gap = 2 * kSector - kHead - torn.pos % kSector;
  std::string english = Contents(TEST_PACKS "/game/Data/text.qvr");
  const size_t directory = DirectoryOf(english).first;
  english.insert(directory, gap, 0);
  // The four bytes at 4 hold the place of the directory, which the zeros inserted before it have
  // pushed back.
  english.replace(4, 4, recomp::test::Number(directory + gap, 4));
  MoveData(text, english.size());
  // This also moves torn, which refers to one of these entries, so it must come after the gap was
  // worked out from the old place.
  for (translation::Entry& entry : text.entries) entry.pos += static_cast<uint32_t>(gap);

  // Only the start of the entry is still English, only the rest is, or the entry is whole. The
  // last serves as a comparison.
  for (const auto& [head, tail] :
       {std::pair(torn.en, torn.tr), {torn.tr, torn.en}, {torn.tr, torn.tr}}) {
    for (const std::string next : {"en", "ru"}) {
      const TestGame game;
      const std::string path = game / "Data/text.qvr", pack = game / "ru.qvp";
      PutContents(path, english);
      PutContents(pack, WriteIndex(ru.archives, DataOf(ru)));
      std::string error;
      const auto set = [&](const std::string& code) {
        return SetGameLanguage({game.path(), code, pack, {pack}}, &error);
      };
      // Sets the Russian release properly first; just the one entry is then overwritten with the
      // mixture.
      ASSERT_TRUE(set("ru")) << error;
      std::string archive = Contents(path);
      archive.replace(torn.pos, kHead, head.data(), kHead);
      archive.replace(torn.pos + kHead, tail.size() - kHead, &tail[kHead], tail.size() - kHead);
      PutContents(path, archive);
      EXPECT_TRUE(set(next)) << error;
      EXPECT_TRUE(game.Reads({next}));
    }
  }
}

TEST(SetGameLanguage, TakesOutAPackThatLiesOnTopOfAnother) {
  for (const std::string next : {"en", "ru", "uk"}) {
    const Player player;
    ASSERT_EQ(player.Set("ru"), "");
    translation::Pack uk;
    ASSERT_TRUE(LoadPack(PackOf("uk"), &uk));
    for (translation::Archive& archive : uk.archives) {  // as if made for the Russian game
      const std::string russian = Contents(player.game / ("Data/" + archive.name));
      for (translation::Entry& entry : archive.entries) {
        // What the pack takes for the original is now what the Russian game has at that place.
        // Together with the move below, this lets it be applied on top of the Russian data.
        std::copy_n(russian.begin() + entry.pos, entry.en.size(), entry.en.begin());
      }
      MoveData(archive, russian.size());
    }
    fs::remove(player.game / "translation.undo");
    const std::string top = player.game / "top.qvp";
    PutContents(top, WriteIndex(uk.archives, DataOf(uk)));
    std::string error;
    ASSERT_TRUE(SetGameLanguage({player.game.path(), "uk", top, {}}, &error)) << error;
    ASSERT_EQ(player.game.Resource("rules"), "uk rules");
    // The Ukrainian pack leaves the tips alone, so the game is a mixture that neither pack would
    // produce by itself on an English game.
    ASSERT_EQ(player.game.Resource("tips"), "ru tips");

    // Both packs are named, since English can only be reached by undoing the upper one and then
    // the Russian one beneath it.
    LanguageChange change = {
        player.game.path(), next, next == "en" ? "" : PackOf(next), {PackOf("ru"), top}};
    EXPECT_TRUE(SetGameLanguage(change, &error)) << error;
    EXPECT_TRUE(player.game.Reads({next}));
  }
}

TEST(SetGameLanguage, TakesNothingFromADamagedUndoFile) {
  const Player player{{}, Known::kUndoFile};
  ASSERT_EQ(player.Set("uk"), "");
  const auto archives = FilesIn(player.game / "Data");
  const std::string undo = Contents(player.game / "translation.undo");
  // For each byte, tries the file cut off just before it and the file with one bit of it flipped;
  // byte 10, for instance, has bit 2 flipped. The first round includes an empty file.
  for (size_t i = 0; i < undo.size(); ++i) {
    std::string wrong_bit = undo;
    wrong_bit[i] ^= static_cast<char>(1 << i % 8);
    for (const std::string& damaged : {undo.substr(0, i), wrong_bit}) {
      // The round before may have changed the archives, so the Ukrainian ones are put back first.
      for (const auto& [name, contents] : archives) {
        PutContents(player.game / ("Data/" + name), contents);
      }
      PutContents(player.game / "translation.undo", damaged);
      EXPECT_EQ(player.Set("en"), "");
      // A damaged undo file may make it impossible to go back, but the game must then still be
      // wholly Ukrainian.
      ASSERT_TRUE(player.game.Reads({"en", "uk"})) << i;
      const bool translated = player.Set("ru").empty();
      // If the next pack is refused, the game must likewise be left in one complete release.
      ASSERT_TRUE(player.game.Reads(translated ? Texts{"ru"} : Texts{"en", "uk"})) << i;
    }
  }
}

TEST(SetGameLanguage, FindsArchivesInAnyLetterCase) {
  const Player player;
  // The file is renamed before its directory, while the path through "Data" still holds.
  fs::rename(player.game / "Data/text.qvr", player.game / "Data/Text.QVR");
  fs::rename(player.game / "Data", player.game / "DATA");
  EXPECT_EQ(player.Set("uk"), "");
  // Reads from "DATA", so the directory has to keep the spelling it was found with.
  EXPECT_TRUE(player.game.Reads({"uk"}, "DATA"));
}

}  // namespace
}  // namespace qv::test
