/*
 * Drives the map settings panel as a player would: a test looks up a text or a control in the
 * drawn picture, clicks there, and checks the setup, the returned action or the next picture. The
 * panel only returns actions such as create or close and leaves carrying them out to its caller.
 * Picture() also tells whether anything changed since it was last asked for, which the redraw
 * tests rely on. Further tests cover the cutting of a text line and the list buttons, whose
 * flat-coloured art lets single pixels show which button lies where.
 */
#include "port/map_screens/panel.h"

#include <gtest/gtest.h>

#include <atomic>
#include <random>

#include "port/map_screens/list_buttons.h"
#include "port/ui/palette.h"
#include "random_map/generator.h"
#include "test_look.h"

namespace qv::random_map {
namespace {

using enum Control;
using Mode = Panel::Mode;

class PanelTest : public testing::Test {
 protected:
  PanelTest() {
    panel.Init(PlainLook(), 42);
    panel.SetTemplates(ShippedTemplates());
  }
  // Clicks the top left pixel of a label, so that corner must belong to its area. Skip passes over
  // earlier labels with the same text, as when "4" is offered both as a number of players and
  // further down.
  Panel::Action ClickText(const std::string& text, int skip = 0, bool right = false) {
    const Rect area = LabelOf(panel.Picture(), text, skip).area;
    return panel.Click(area.left, area.top, right);
  }
  void Type(const std::string& keys) {
    for (const char key : keys) panel.Key(key);
  }
  // Labels are joined with bars, so "|Human|" asks for a whole label while a text without bars may
  // match part of one.
  bool Shows(const std::string& text) { return TextOf(panel.Picture()).find(text) != text.npos; }
  // Asking uses the change up: a second call with nothing done in between gives false. Shows() and
  // ClickText() draw the picture too and have the same effect.
  bool Changed() {
    bool changed = false;
    panel.Picture(&changed);
    return changed;
  }

  Panel panel;
  // Refers to the panel's own setup, so it follows later clicks, and has to be declared after the
  // panel.
  const MapSetup& setup = panel.setup();
};

TEST_F(PanelTest, ControlsLieWhereTheyBelong) {
  // Choosing a faction brings the card with the hero and army, whose labels are checked below.
  Click(panel, kFaction);
  // For lines of 16 pixels.
  const struct {
    Control control;
    int index, dir;
    Rect area;
  } cases[] = {{kTemplate, 0, 1, {150, 46, 580, 70}},    {kSize, 4, 1, {494, 78, 577, 102}},
               {kPlayers, 1, 1, {208, 110, 263, 134}},   {kTreasures, 4, 1, {554, 238, 577, 262}},
               {kSeedField, 0, 1, {172, 270, 388, 294}}, {kWho, 0, 1, {44, 325, 164, 349}},
               {kHero, 0, -1, {418, 325, 440, 349}},     {kTeam, 5, 1, {388, 460, 410, 484}},
               {kCloseId, 0, 1, {308, 584, 500, 608}}};
  for (const auto& c : cases) {
    EXPECT_EQ(HitOf(panel.Picture(), c.control, c.index, c.dir)->area, c.area) << c.area.top;
  }
  const std::pair<const char*, int> tops[] = {
      {"Random hero", 122},   {"Level 1, ?????", 158}, {"Statistics", 186}, {"Speed", 293},
      {"Starting army", 332}, {"0 Squire", 354},       {"Biography", 428}};
  for (const auto& [text, top] : tops)
    EXPECT_EQ(LabelOf(panel.Picture(), text).area.top, top) << text;
}

TEST_F(PanelTest, AClickOnAWordChoosesIt) {
  for (const char* word : {"Large", "3", "Yes", "Islands", "Strong"}) ClickText(word);
  ClickText("No", 1);
  ClickText("4", 1);
  // The skipped labels matter here: the first "4" would have changed the three players to four
  // instead of setting the treasures.
  EXPECT_EQ(
      std::tuple(setup.size, setup.players.size(), setup.water, setup.monsters, setup.treasures),
      std::tuple(228, 3u, 2, 2, 4));
  EXPECT_TRUE(setup.underground);
  EXPECT_FALSE(setup.obelisks || setup.random_size || setup.random_underground ||
               setup.random_computers);
  EXPECT_EQ(LabelOf(panel.Picture(), "Large").ink, kGold);

  // The right button turns a control's direction round, so "<" steps forward from -1 to the first
  // faction, and a right click on the name steps back to -1.
  ClickText("<", 1, true);  // the first player's faction, reversed
  EXPECT_EQ(setup.players[0].faction, static_cast<int>(kLife));
  ClickText("Life", 0, true);
  EXPECT_EQ(setup.players[0].faction, -1);
}

// Whatever is clicked, the generator gets past its checks exactly when Create is offered.
TEST_F(PanelTest, OffersNothingThatTheGeneratorRefuses) {
  // A fixed seed repeats the same clicks in each run.
  std::mt19937 random(1);
  // Set from the start, so the generator stops with "cancelled" as soon as its checks are passed
  // and no step has to wait for a whole map.
  const std::atomic<bool> cancel = true;
  int offered = 0, refused = 0;
  for (int step = 0; step < 600; ++step) {
    const std::vector<Hit>& hits = panel.Picture().hits;
    const Rect area =
        step % 12 == 0 && !panel.choosing() ? hits[0].area : hits[random() % hits.size()].area;
    // The last pixel inside the area, since its right and bottom edges are exclusive; ClickText
    // covers the opposite corner.
    panel.Click(area.right - 1, area.bottom - 1, random() % 2);
    // The open template list hides the Create button, so there is nothing to compare until it
    // closes.
    if (panel.choosing()) continue;

    GeneratedMap map;
    std::string error;
    GenerateMap(SyntheticCatalog(), setup, map, &error, &cancel);
    const bool accepted = error == "cancelled";
    ASSERT_TRUE(accepted || error.starts_with("the template ")) << error;
    ASSERT_EQ(HitOf(panel.Picture(), kCreateId) != nullptr, accepted) << error;
    ++(accepted ? offered : refused);
  }
  // Both outcomes must turn up often enough, or the comparison above would prove little.
  EXPECT_GT(offered, 200);
  EXPECT_GT(refused, 10);
}

TEST_F(PanelTest, TellsWhyATemplateDoesNotServeTheSettings) {
  Click(panel, kTemplate);
  ClickText("Duel");
  EXPECT_EQ(panel.Key(Panel::kEnter), Panel::kCreate);
  // The choice begins at two players, so index 3 stands for five.
  Click(panel, kPlayers, 3);
  EXPECT_TRUE(Shows("the template Duel is not for 5 players on this map size|"));
  EXPECT_EQ(panel.Key(Panel::kEnter), Panel::kNone);
  EXPECT_EQ(ClickText("Create map"), Panel::kNone);
}

TEST_F(PanelTest, AStoredMapWithoutAHumanNeedsOne) {
  // Neither player is human by default, a state that the panel must explain and not only refuse.
  panel.EditMap({.players = {{}, {}}}, "map");
  EXPECT_TRUE(Shows("|At least one player must be human.|"));
  EXPECT_EQ(panel.Key(Panel::kEnter), Panel::kNone);
  Click(panel, kWho, 1);
  EXPECT_EQ(panel.Key(Panel::kEnter), Panel::kCreate);
}

TEST_F(PanelTest, TheSeedIsTypedOrStepped) {
  Click(panel, kSeedField);
  EXPECT_TRUE(panel.typing() && panel.rolled());
  Type("123");
  EXPECT_EQ(setup.seed, 123u);
  EXPECT_FALSE(panel.rolled());
  // While a seed is being typed, Enter just ends the typing; it takes another Enter to create the
  // map.
  EXPECT_EQ(panel.Key(Panel::kEnter), Panel::kNone);
  EXPECT_FALSE(panel.typing());

  Click(panel, kSeedField);
  Type("4294967297");  // the tenth digit would wrap around 32 bits
  // Typing began afresh, replacing 123, and stopped after nine digits. The whole number is 2^32 +
  // 1 and would have become 1.
  EXPECT_EQ(setup.seed, 429496729u);
  panel.SetSeed(999'999'999);
  Click(panel, kSeed);
  // Stepping up stops at the largest number of nine digits.
  EXPECT_EQ(setup.seed, 999'999'999u);
  // The 7 replaces the whole number and the backspace leaves 0, from which the step back must not
  // wrap around.
  Type("7\b");
  Click(panel, kSeed, 0, -1);
  EXPECT_EQ(setup.seed, 0u);
  EXPECT_EQ(ClickText("New"), Panel::kNewSeedAction);
}

TEST_F(PanelTest, AnEditedMapKeepsItsSeedUntilANewOneIsBegun) {
  panel.NewMap(1);
  // The seed given to NewMap is not taken while a new map is already being set up; after an edited
  // map, further down, it is.
  EXPECT_EQ(setup.seed, 42u);
  panel.EditMap({.seed = 5,
                 .players = {{.human = true}, {}},
                 .random_humans = true,
                 .random_computers = true},
                "old");
  // A stored map belongs to its seed, so typing, New and the arrow all have to leave 5 in place.
  Type("9\b");
  EXPECT_EQ(ClickText("New"), Panel::kNone);
  ClickText(">");
  EXPECT_EQ(setup.seed, 5u);
  EXPECT_TRUE(Shows("|Edit old|") && Shows("|Update map|") && Shows("|Maybe|") &&
              Shows("|Rows with"));
  // With a random number of computers the second row no longer offers a choice of who plays it.
  EXPECT_FALSE(HitOf(panel.Picture(), kWho, 1));
  panel.NewMap(1);
  EXPECT_EQ(setup.seed, 1u);
  EXPECT_TRUE(Shows("|Human|") && Shows("|Computer|") && Shows("|Computer?|") &&
              Shows("|Create map|"));
}

// Button, Enter and Escape are tried in turn without setting the mode again, so none of them may
// change it. Outside kEdit a single button is left to click.
TEST_F(PanelTest, TheModeDecidesWhatButtonsAndKeysAsk) {
  const struct {
    Mode mode;
    const char* button;
    Panel::Action click, enter, escape;
  } cases[] = {{Mode::kEdit, "Create map", Panel::kCreate, Panel::kCreate, Panel::kClose},
               {Mode::kEdit, "Close", Panel::kClose, Panel::kCreate, Panel::kClose},
               {Mode::kWorking, "Cancel", Panel::kCancel, Panel::kNone, Panel::kCancel},
               {Mode::kDone, "OK", Panel::kClose, Panel::kClose, Panel::kClose}};
  for (const auto& c : cases) {
    panel.SetMode(c.mode);
    EXPECT_EQ(ClickText(c.button), c.click);
    EXPECT_EQ(panel.Key(Panel::kEnter), c.enter);
    EXPECT_EQ(panel.Key(Panel::kEscape), c.escape);
    EXPECT_EQ(panel.Picture().hits.size() == 1, c.mode != Mode::kEdit);
  }
}

TEST_F(PanelTest, TheTemplateListHasColumnsAndTakesTheNextClick) {
  // Pairs of a template count and the rows in the first column. Up to ten fit one column; 11 are
  // split into 6 and 5, 24 into two columns of 12, and 25 into three with 9, 9 and 7.
  for (const auto& [count, rows] : {std::pair(10, 10), {11, 6}, {24, 12}, {25, 9}}) {
    panel.SetTemplates(std::vector<TemplateInfo>(static_cast<size_t>(count), {"T", "", {}}));
    Click(panel, kTemplate);
    const std::vector<Hit> hits = panel.Picture().hits;
    EXPECT_EQ(std::ssize(hits), count);
    EXPECT_EQ(std::ranges::count(hits, 19, [](const Hit& hit) { return hit.area.left; }), rows);
    // The only hits are the templates themselves, so a click on Close is spent on shutting the
    // list and does not close the panel.
    EXPECT_EQ(ClickText("Close"), Panel::kNone);
    EXPECT_FALSE(panel.choosing());
  }
  Click(panel, kTemplate);
  // Escape likewise leaves just the list and asks nothing of the caller.
  EXPECT_EQ(panel.Key(Panel::kEscape), Panel::kNone);
  EXPECT_FALSE(panel.choosing());
  panel.SetTemplates(BuiltInTemplates());
  EXPECT_FALSE(HitOf(panel.Picture(), kTemplate));
}

// The list opens at the page of the chosen template, so entry i is on that page or the next.
// Paging backwards gets there only by wrapping from the first page to the last. The bound on pages
// ends the search if an entry cannot be reached.
TEST_F(PanelTest, EachOfManyTemplatesCanBeChosen) {
  constexpr int kCount = 200;
  std::vector<TemplateInfo> templates;
  for (int i = 0; i < kCount; ++i) templates.push_back({"T" + std::to_string(i), "", {}});
  panel.SetTemplates(templates);
  for (int i = 0; i < kCount; ++i) {
    Click(panel, kTemplate);
    // Either way round, with the mouse or the wheel.
    for (int pages = 0; pages < kCount && !HitOf(panel.Picture(), kTemplateEntry, i); ++pages) {
      if (i % 3 == 0) {
        panel.Wheel(300, 300, -1);
      } else {
        Click(panel, kTemplatePage, 0, i % 3 == 1 ? 1 : -1);
      }
    }
    ASSERT_TRUE(HitOf(panel.Picture(), kTemplateEntry, i)) << i;
    Click(panel, kTemplateEntry, i);
    ASSERT_EQ(setup.template_name, templates[i].name);
  }
  Click(panel, kTemplate);
  EXPECT_TRUE(HitOf(panel.Picture(), kTemplateEntry, kCount - 1)) << "begins at the chosen one";
}

TEST_F(PanelTest, AClickOnARowThatIsGoneDoesNothing) {
  const Rect last_row = HitOf(panel.Picture(), kFaction, 5)->area;
  Click(panel, kPlayers, 0);
  // Clicks the sixth row's old place before the test draws again, when the last picture may still
  // offer it. Going back to six players then shows whether the hidden row was changed.
  panel.Click(last_row.left, last_row.top, false);
  panel.Picture();
  Click(panel, kPlayers, 4);
  EXPECT_EQ(setup.players[5].faction, -1);
}

TEST_F(PanelTest, IsDrawnOnlyAfterAChange) {
  EXPECT_TRUE(Changed());
  panel.Click(5, 5, false);
  panel.Key('x');
  // The last human cannot be switched off, so this click changes nothing, like the one on empty
  // ground and the key outside the seed field.
  Click(panel, kWho, 0);  // the only human
  EXPECT_FALSE(Changed());
  Click(panel, kTeam, 3);
  EXPECT_TRUE(Changed());
  panel.Picture();
  Click(panel, kWho, 0);  // brings its card
  EXPECT_TRUE(Changed());
}

TEST_F(PanelTest, ALongMessageTakesTwoLines) {
  // These 93 letters fill the first line; with " c" it would be 95 and too long, so the break
  // falls at the space before it.
  const std::string first = std::string(45, 'a') + " " + std::string(47, 'b');
  panel.SetMode(Mode::kEdit, {first + " c d"}, true);
  EXPECT_TRUE(Shows("|" + first + "|c d|"));
  EXPECT_EQ(LabelOf(panel.Picture(), "c d").ink, kWarn);
}

TEST_F(PanelTest, WithoutAFontNothingCanBeClicked) {
  // A look without a font still gives a picture with its background, but no areas to click.
  panel.Init({}, 0);
  EXPECT_TRUE(panel.Picture().hits.empty());
  EXPECT_EQ(panel.Picture().image.At(600, 10), kDim);
}

TEST_F(PanelTest, ALongBiographyScrolls) {
  Catalog catalog;
  ASSERT_TRUE(catalog.Load(SYNTHETIC_GAME, nullptr));
  // Heroes() gives constant data, so the cast lets the test write into its own catalogue. The
  // reference stays in use below to lengthen the text.
  std::string& biography = const_cast<HeroChoice&>(catalog.Heroes(kLife)[0]).biography;
  // Ten lines are visible, and two of these words fill one unless the bar takes its room.
  const auto word = [](int number) { return std::string(44, static_cast<char>('A' + number)); };
  // Puts \xA0 before odd words and a line break before even ones, which gives ten lines of two
  // words. \xA0 is drawn as a space, and a line may break there.
  for (int i = 0; i < 20; ++i) biography = (i ? biography + (i % 2 ? "\xA0" : "\n") : "") + word(i);
  panel.SetCatalog(&catalog);
  Click(panel, kFaction);
  Click(panel, kHero);
  EXPECT_TRUE(Shows("|" + word(18) + " " + word(19) + "|"));
  EXPECT_FALSE(HitOf(panel.Picture(), kBiography) || panel.Wheel(700, 500, -1));

  // The eleventh line calls for the bar, which narrows the text to one word a line: 21 lines, of
  // which 0 to 9 are visible at first.
  biography += " " + word(20);
  panel.SetCatalog(&catalog);
  EXPECT_TRUE(Shows("|" + word(9) + "|") && !Shows(word(10)));
  Click(panel, kBiography);
  EXPECT_TRUE(Shows(word(10)) && !Shows(word(0)));
  EXPECT_FALSE(panel.Wheel(500, 500, -1));
  EXPECT_TRUE(panel.Wheel(700, 500, -99));
  EXPECT_TRUE(Shows(word(11)) && Shows(word(20)));
  EXPECT_EQ(panel.Picture().image.At(1160, 608 - 14 - 1), kLit);
  // At the end the biography still claims the wheel though nothing moves. Otherwise the turn could
  // pass on to the template list, as the loop below checks.
  EXPECT_TRUE(panel.Wheel(700, 500, -1) && !Changed());
  for (const size_t templates : {2, 200}) {  // the longer list has pages, which the wheel turns too
    panel.SetTemplates(std::vector<TemplateInfo>(templates, {"T", "", {}}));
    Click(panel, kTemplate);
    EXPECT_TRUE(panel.Wheel(700, 500, 1) && Shows(word(10)) && !Shows(word(20))) << templates;
    EXPECT_TRUE(panel.Wheel(700, 500, -1) && Shows(word(20)));
    EXPECT_TRUE(panel.Wheel(700, 500, -1) && !Changed()) << "turned a page at the end";
    panel.Key(Panel::kEscape);
  }

  // Going to the next hero and back starts the biography at its top again.
  Click(panel, kHero);
  Click(panel, kHero, 0, -1);
  EXPECT_TRUE(Shows(word(0)));
}

TEST(LineTest, LosesItsEndButNeverItsFirstLetter) {
  const Font font = BlockFont();
  EXPECT_EQ(Line(font, {"abcd"}, 3 * kLetterWidth).text.bytes, "abc");
  // Even without any room the first letter stays, so a line with text does not become empty.
  EXPECT_EQ(Line(font, {"abcd"}, 0).text.bytes, "a");
}

class ListButtonsTest : public testing::Test {
 protected:
  using enum ListButtons::Selection;

  // The look keeps pointers to the fixture's images, so they must outlive its use. Tests replace
  // single entries afterwards to take art away.
  void GiveArt() {
    look.dialog = {.button_up = &up, .button_down = &down};
    look.button_fonts.assign(9, look.font);
  }

  const Image up = Image::Filled(120, 40, 0xFF0000FF), down = Image::Filled(120, 40, 0xFF00FF00);
  Look look = PlainLook();
  ListButtons buttons;
};

TEST_F(ListButtonsTest, TheFontSuitsTheScreensScale) {
  GiveArt();
  // The nine fonts serve densities 1.0 to 1.8 in steps of 0.1. Without the one for 1.4, that scale
  // falls back to 1.3 and the button is 156 by 52 pixels.
  look.button_fonts[4] = nullptr;
  for (const auto& [scale, density] :
       {std::pair(0.5f, 1.f), {1.24f, 1.2f}, {1.4f, 1.3f}, {1.5f, 1.5f}, {3.f, 1.8f}}) {
    const Image& image = buttons.ButtonPicture(look, kNone, ListButtons::kNoButton, scale).image;
    EXPECT_EQ(buttons.density(), density);
    EXPECT_EQ(std::pair(image.w, image.h),
              std::pair(int(120 * density + .5f), int(40 * density + .5f)));
  }
}

TEST_F(ListButtonsTest, EveryColumnAnswersTheButtonDrawnThere) {
  GiveArt();
  for (const auto pressed :
       {ListButtons::kOpenButton, ListButtons::kEditButton, ListButtons::kRemoveButton}) {
    const Canvas& canvas = buttons.ButtonPicture(look, kRemoveArmed, pressed, 1);
    // Labels take 6 pixels a letter and 44 around them, but no button is narrower than the art's
    // 120. With two gaps of 6 that makes 120 + 134 + 158 + 12 = 424.
    EXPECT_EQ(canvas.image.w, 120 + 6 + (15 * 6 + 44) + 6 + (19 * 6 + 44));
    EXPECT_EQ(LabelOf(canvas, "Remove? Click again").ink, kWarn);
    // Compares every column of the bottom row: the pressed colour must lie exactly where ButtonAt
    // gives the pressed button, and empty pixels exactly where it gives none.
    for (int x = 0; x < canvas.image.w; ++x) {
      ASSERT_EQ(buttons.ButtonAt(x, 39) == pressed, canvas.image.At(x, 39) == 0xFF00FF00) << x;
      ASSERT_EQ(buttons.ButtonAt(x, 39) == ListButtons::kNoButton, canvas.image.At(x, 39) == 0)
          << x;
    }
  }
  EXPECT_EQ(buttons.ButtonAt(0, 40), ListButtons::kNoButton);
}

TEST_F(ListButtonsTest, WithUnevenArtTheyArePlainAndShowNoPress) {
  GiveArt();
  // One pixel taller than the other picture, which is enough for the art not to be used.
  const Image other = Image::Filled(120, 41, 0);
  look.dialog.button_down = &other;
  bool changed = false;
  const Image& image = buttons.ButtonPicture(look, kMap, ListButtons::kNoButton, 2, &changed).image;
  EXPECT_TRUE(changed);
  // Plain buttons are 28 high with 28 around each label and gaps of 8: 252 + 84 + 16 = 352 wide,
  // and the scale of 2 is ignored.
  EXPECT_EQ(std::pair(image.w, image.h), std::pair((10 + 15 + 17) * 6 + 3 * 28 + 2 * 8, 28));
  // Neither the press nor the other scale alters a plain picture, and the call has to set the flag
  // back to false itself.
  buttons.ButtonPicture(look, kMap, ListButtons::kOpenButton, 1, &changed);
  EXPECT_FALSE(changed);
  EXPECT_EQ(buttons.density(), 1);
}

}  // namespace
}  // namespace qv::random_map
