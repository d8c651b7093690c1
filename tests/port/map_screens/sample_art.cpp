// The screens in every language, with the sample title's art and with its text font alone. With
// QV_SHOT_DIR set, the pictures are written there to be looked at.
#include <gtest/gtest.h>

#include <filesystem>
#include <set>

#include "port/game_art/loader.h"
#include "port/language/game_archives.h"
#include "port/map_screens/list_buttons.h"
#include "port/shots.h"
#include "runtime/guest_process.h"
#include "test_look.h"
#include "wait_until.h"

namespace qv::random_map {
namespace {

using enum Control;

// The parameter is the language of the screens. `look` is what the panel draws with, and the test
// changes it between two passes over the same checks. Faults go into one set instead of failing on
// the spot, so a text that is cut on twenty pictures is reported once.
class SampleArtTest : public testing::TestWithParam<std::string> {
 protected:
  // The pack has to be in place before StartLoading, and the font and the catalog are fetched only
  // after the wait, since both come out of the loaded game data.
  void SetUp() override {
    const std::filesystem::path game = guest.game_dir();
    std::filesystem::copy(SAMPLE "/Data", game / "Data");
    std::filesystem::copy(SAMPLE "/varnholt.exe", game);
    if (const int code_page = CodePage(GetParam()); code_page != kWestern) {
      // A language outside the Western code page borrows the pack of its code page: "uk" is drawn
      // with the fonts of "ru".
      const std::string code = code_page == kCyrillic ? "ru" : "pl";
      const std::string pack = SAMPLE "-packs/" + code + ".qvp";
      std::string error;
      ASSERT_TRUE(SetGameLanguage({game, code, pack, {pack}}, &error)) << error;
    }
    StartLoading();
    ASSERT_TRUE(recomp::test::WaitUntil([] { return GameDataState() == LoadState::kAllRead; }));
    look.locale.Set(GetParam());
    look.font = GameFont(kTextFontSize);
    look.catalog = &GameCatalog();
  }

  void Save(const Image& image, const std::string& name) const {
    qv::test::SaveShot(image, GetParam() + std::string(look.heroes ? "-art-" : "-plain-") + name);
  }

  // From the label `first` on, as a list covers those before it.
  void Check(const Canvas& canvas, const std::string& name = "", size_t first = 0) {
    if (!name.empty()) Save(canvas.image, name);
    for (size_t i = first; i < canvas.labels.size(); ++i) {
      const Label& label = canvas.labels[i];
      // The key is the kind of fault and the text, without the picture's name, so the same text
      // failing in the same way on several pictures is one entry.
      const auto fault = [&](const char* what) { faults.insert(what + label.line.text.bytes); };
      const auto is_in = [&](const Rect& area) {
        return Intersection(label.area, area) == label.area;
      };
      const auto meets = [&](const Rect& area) { return !Intersection(label.area, area).empty(); };
      if (label.line.cut) fault("cut: ");
      // A picture of the panel's height has two columns, 18 to 589 and 611 to 1182 across. A label
      // must lie wholly in one of them, so one from 580 to 620 fails although it is inside the
      // picture. Other pictures have just their own edges as the limit.
      if (canvas.image.h == Panel::kH ? !is_in({18, 18, 589, 622}) && !is_in({611, 18, 1182, 622})
                                      : !is_in({0, 0, canvas.image.w, canvas.image.h})) {
        fault("over the edge: ");
      }
      // Looking back at earlier labels alone meets every pair once, and keeps a label from being
      // compared with itself.
      for (size_t other = first; other < i; ++other) {
        if (meets(canvas.labels[other].area)) fault("on another text: ");
      }
      for (const Hit& hit : canvas.hits) {
        if (meets(hit.area) && !is_in(hit.area)) fault("half on a control: ");
      }
    }
    // The other way round: a control needs a label whose top left corner is on it. This looks
    // through the labels before `first` too, as the hits are not split in that way.
    for (const Hit& hit : canvas.hits) {
      const auto on_it = [&](const Label& label) {
        return hit.area.Holds(label.area.left, label.area.top);
      };
      EXPECT_TRUE(std::ranges::any_of(canvas.labels, on_it))
          << "a hit on nothing at " << hit.area.left << ", " << hit.area.top;
    }
  }

  // Steps forward through the factions and, within each, through as many heroes as the catalog
  // counts for it. The faction is clicked before its heroes, so the count for faction 0 belongs to
  // what the first click selects.
  void CheckHeroes() {
    for (int faction = 0; faction < static_cast<int>(kFactionCount); ++faction) {
      Click(panel, kFaction, 1);
      for (size_t hero = 0; hero < GameCatalog().Heroes(faction).size(); ++hero) {
        Click(panel, kHero, 1);
        Check(panel.Picture());
      }
    }
    Click(panel, kSeedField);
    Check(panel.Picture(), "hero");
  }

  void CheckMessages() {
    // The title starts with a space, so it can follow a translated word directly.
    const FontText title = {" rm_26-12-26_23:59:59_888888888"}, space = {" "};
    const std::pair<Panel::Mode, FontText> messages[] = {
        {Panel::Mode::kEdit,
         panel.Text(
             "Made by another version of the generator: updated, it will not be the same map.")},
        {Panel::Mode::kEdit,
         panel.Text(
             "Its template's file has changed or is gone: updated, it will not be the same map.")},
        {Panel::Mode::kEdit, title + space + panel.Text("already exists: choose another seed.")},
        {Panel::Mode::kWorking, panel.Text("Creating") + title},
        {Panel::Mode::kDone,
         panel.Text("Created") + title + space + panel.Text("it is at the top of the list.")}};
    panel.EditMap(
        {.players = {{.human = true}, {}}, .random_humans = true, .random_computers = true},
        title.bytes);
    for (const auto& [mode, message] : messages) {
      panel.SetMode(mode, message);
      Check(panel.Picture(), mode == Panel::Mode::kDone ? "done" : "");
    }
    panel.EditMap({.players = {5, {.human = true}}, .template_name = "Duel"}, title.bytes);
    Check(panel.Picture(), "refused");
  }

  // Can run twice, as Init starts the panel again with the look as it is by then.
  void CheckAll() {
    panel.Init(look, 888'888'888);
    std::vector<TemplateInfo> templates = ShippedTemplates();
    panel.SetTemplates(templates);
    Check(panel.Picture(), "new");
    // Counted while the list is closed. The open list's labels come after these, so the number
    // serves as `first` for both pictures of the list.
    const size_t form_labels = panel.Picture().labels.size();
    Click(panel, kTemplate);
    Check(panel.Picture(), "list", form_labels);
    // Copies of the last template fill the list up to 100 entries, more than one page, while the
    // list stays open.
    templates.resize(100, templates.back());
    panel.SetTemplates(templates);
    Check(panel.Picture(), "pages", form_labels);
    // Closes the list, which would otherwise lie over the controls that CheckHeroes clicks.
    panel.Key(Panel::kEscape);
    CheckHeroes();
    CheckMessages();
    ListButtons buttons;
    using enum ListButtons::Selection;
    Check(buttons.ButtonPicture(look, kMap, ListButtons::kNoButton, 1), "buttons1");
    Check(buttons.ButtonPicture(look, kRemoveArmed, ListButtons::kEditButton, 2), "buttons2");
  }

  recomp::GuestProcess guest;
  Look look;
  Panel panel;
  std::set<std::string> faults;
};

// The first pass has the text font alone. The second adds the dialog art, the heroes and the
// button fonts, and `look.heroes` then turns "-plain-" into "-art-" in the names of the saved
// pictures.
TEST_P(SampleArtTest, NoTextIsCutOrInTheWay) {
  CheckAll();
  look.dialog = *DialogArt();
  look.heroes = &GameHeroArt();
  for (int size = kSmallestButtonFont; size <= kLargestButtonFont; size += kButtonFontStep) {
    look.button_fonts.push_back(GameFont(size));
  }
  CheckAll();
  for (const std::string& fault : faults) ADD_FAILURE() << fault;
}

INSTANTIATE_TEST_SUITE_P(Languages, SampleArtTest,
                         testing::Values("en", "de", "es", "fr", "it", "pl", "ru", "uk"),
                         [](const auto& language) { return language.param; });

}  // namespace
}  // namespace qv::random_map
