/*
 * Checks where new maps go, how a map is removed and how the template list is put together from
 * files. The tests work on two layers, a writable overlay and the game's own directory below it.
 * Loading templates also writes the shipped files and a record of their sums into the overlay, so
 * a template test arranges files, calls Names() and then looks at the names or at what the load
 * left on disk.
 */
#include "port/map_screens/map_files.h"

#include "game_folder.h"
#include "port/game_files.h"
#include "port/map_screens/map_screens.h"

namespace qv {
namespace {

namespace fs = std::filesystem;
using namespace recomp::test;
using random_map::TemplateSum;

class MapFilesTest : public GameFolderTest {
 protected:
  // The names behind the first.
  std::vector<std::string> Names() {
    // The load has side effects on the overlay, so file checks belong after this call. The
    // built-in Classic must come first and is cut off; at(0) throws on an empty list.
    std::vector<std::string> names;
    for (const auto& info : LoadTemplates("maps\\")) names.push_back(info.name);
    EXPECT_EQ(names.at(0), "Classic");
    return {names.begin() + 1, names.end()};
  }
  static std::string Template(const std::string& name) {
    return "name " + name + "\nplayers 2\nzone a start\nzone b start\nlink a b\n";
  }

  const fs::path templates = overlay / "maps/RandomMaps/Templates";
};

TEST_F(MapFilesTest, NewMapsGoBesideTheGamesOwn) {
  const std::pair<const char*, const char*> cases[] = {
      {R"(C:\Varnholt\Maps\Multi\)", R"(C:\Varnholt\Maps\RandomMaps\)"},
      {R"(C:\maps\x\MAPS\)", R"(C:\maps\x\MAPS\RandomMaps\)"},
      {R"(C:\x\randomMAPS\)", R"(C:\x\randomMAPS\)"},
      {R"(RandomMaps\)", R"(RandomMaps\RandomMaps\)"}};
  for (const auto& [listed, made] : cases) EXPECT_EQ(RandomMapsFolder(listed), made);
  EXPECT_EQ(GuestToHost("maps/x.qvc", recomp::PathAccess::kWrite), overlay / "maps/x.qvc");
}

TEST_F(MapFilesTest, RemovesEveryCopyOfAMap) {
  PutContents(overlay / "maps/a.qvc", "1");
  PutContents(guest.game_dir() / "Maps/A.qvc", "2");
  // Makes b.qvc a folder with something in it, which RemoveMap must report as not removed.
  PutContents(overlay / "maps/b.qvc/a folder", "");
  EXPECT_TRUE(RemoveMap("maps\\a.qvc"));
  EXPECT_TRUE(fs::is_empty(guest.game_dir() / "Maps"));
  EXPECT_FALSE(RemoveMap("maps\\b.qvc"));
}

TEST_F(MapFilesTest, ShippedTemplatesAreKeptUpToDateUnlessThePlayerChangedThem) {
  EXPECT_EQ(Names().size(), 33u);
  const std::string record = Contents(templates / ".shipped");
  const std::string duel = Contents(templates / "duel.txt"), web = Contents(templates / "web.txt");
  EXPECT_EQ(std::ranges::count(record, '\n'), 33);
  EXPECT_NE(record.find("\nduel.txt " + TemplateSum(duel) + "\n"), record.npos);

  PutContents(templates / "duel.txt", Template("Earlier"));
  // The added sum marks the earlier duel.txt as a shipped text, so the load replaces it. The
  // changed ring.txt has no such sum and is kept as the player's.
  PutContents(templates / ".shipped", record + "duel.txt " + TemplateSum(Template("Earlier")));
  PutContents(templates / "ring.txt", Template("Mine"));
  fs::rename(templates / "star.txt", templates / "Star.txt");
  fs::remove(templates / "web.txt");
  fs::remove(templates / "example.txt");
  EXPECT_EQ(std::ranges::count(Names(), "Mine"), 1);
  EXPECT_EQ(Contents(templates / "duel.txt") + Contents(templates / "web.txt"), duel + web);
  EXPECT_FALSE(fs::exists(templates / "example.txt"));
  EXPECT_FALSE(fs::exists(templates / "star.txt")) << "to the game it has the other's name";
  EXPECT_EQ(Contents(templates / ".shipped"), record);
}

TEST_F(MapFilesTest, TheFirstFileAndTheFirstTemplateOfANameCount) {
  const fs::path below = guest.game_dir() / "Maps/RandomMaps/Templates";
  PutContents(templates / "0.TXT", Template("A") + Template("Classic"));
  PutContents(templates / "1.txt", "nonsense");
  PutContents(templates / "2.text", Template("Other ending"));
  PutContents(templates / "3.txt", Template("B") + Template("A"));
  PutContents(below / "3.txt", Template("Hidden"));
  PutContents(below / "4.txt", Template("Below"));
  const auto names = Names();
  // The three are A, B and Below: the second Classic, the second A, the .text file and the lower
  // 3.txt drop out. Below comes last because overlay files precede those of the game's directory,
  // even though 4.txt sorts before the shipped names.
  ASSERT_EQ(names.size(), 32u + 3);
  EXPECT_EQ(names[0] + names[1] + names[2] + names.back(), "ABAlliesBelow");
}

TEST_F(MapFilesTest, WithoutAWritableFolderClassicIsLeft) {
  // A file where the overlay needs its maps folder keeps the shipped templates from being written.
  PutContents(overlay / "maps", "a file");
  EXPECT_TRUE(Names().empty());
}

}  // namespace
}  // namespace qv
