// Narrowing, widening and centring, on a screen of 1820 x 1024 with the layout from 270 to 1550.
#include "hooks/wide/wide.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "base/format.h"
#include "hooks/fake_game.h"
#include "hooks/map_list.h"
#include "hooks/screen.h"
#include "hooks/windows.h"
#include "log_of.h"

namespace recomp::gen {
namespace {

using hle::Arg32;

// The layout is 1280 wide, which leaves (1820 - 1280) / 2 = 270 on each side. Widening therefore
// moves the left border by -270 and the panel by +270, and the map grows by 540.
constexpr Rect kFull = {0, 0, 1820, 1024}, kCentre = {270, 0, 1550, 1024};

class Adventure : public testing::Test {
 protected:
  struct Part {
    Rect before, after;
    uint32_t vtable = FakeGame::kPlainWindow;
    uint32_t window = 0;
  };
  std::vector<Part> parts = {
      {{270, 16, 1150, 1000}, {0, 16, 1420, 1000}, kAdventureMapVtable},
      {{270, 0, 1150, 16}, {0, 0, 1420, 16}},             // a strip
      {{328, 1016, 1210, 1024}, {58, 1016, 1480, 1024}},  // one that reaches under the panel
      {{328, 964, 1211, 1016}, {58, 964, 941, 1016}},     // too far to be one
      {{1150, 16, 1550, 1000}, {1420, 16, 1820, 1000}},   // the panel
      {{270, 80, 328, 964}, {0, 80, 58, 964}},            // the left border
  };

  Adventure() {
    for (Part& part : parts) part.window = game.Window(frame, part.before, part.vtable);
    game.Pass();
  }

  void Expect(Rect Part::*where) {
    for (const Part& part : parts) EXPECT_EQ(RectOf(part.window), part.*where) << &part - &parts[0];
    EXPECT_EQ(RectOf(frame), where == &Part::after ? kFull : kCentre);
  }

  // As the game leaves a new one to which the heap has given all the addresses of the last.
  void BuildAnew() {
    SetRectRaw(frame, kCentre);
    for (const Part& part : parts) SetRectRaw(part.window, part.before);
  }

  FakeGame game;
  const uint32_t frame = game.Window(game.top, kCentre, kAdventureFrameVtable);
};

TEST_F(Adventure, IsWidenedOnceAndPutBackForTheGameToLayOut) {
  Expect(&Part::after);
  for (const size_t repaints : {0, 0, 1, 0}) {
    game.invalidated.clear();
    game.Pass();
    EXPECT_EQ(game.invalidated.size(), repaints);
  }
  game.functions[0x004ACBB0].body = [&](Ctx& c) { return Arg32(c, 0); };
  // The game's function is told the layout's 1280 in place of the screen's 1820. Afterwards the
  // windows are where the game had laid them out, until the next pass widens them again.
  EXPECT_EQ(game.Call(0x004ACBB0, frame, {1820}), 1280u);
  Expect(&Part::before);
  game.Pass();
  Expect(&Part::after);
}

TEST_F(Adventure, IsWidenedAgainWhenANewOneHasTheAddressOfTheOld) {
  // The addresses are the same as before, so only the rectangles can tell that the windows are
  // new. Further down the rebuilding happens inside a call of the game's.
  BuildAnew();
  game.Pass();
  Expect(&Part::after);

  game.functions[0x004A3450].body = [&](Ctx&) { return BuildAnew(), 0; };
  game.Call(0x004A3450);
  game.Pass();
  Expect(&Part::after);
}

TEST_F(Adventure, IsNotWidenedTwiceForAFrameShownWhileItIsHeldNarrow) {
  game.Window(frame, kCentre, kTownWindowVtable);
  game.Pass();
  // The inner call comes while the outer one holds the windows narrow. If that passed for a new
  // layout, the widening would be added twice, and the panel would begin at 1690 instead of 1420.
  game.functions[0x00720530].body = [&](Ctx&) { return game.Call(0x008D0C70); };
  game.Call(0x00720530);
  game.Pass();
  Expect(&Part::after);
}

TEST_F(Adventure, HasOnlyTheStartOfItsStripsDrawnByTheGame) {
  const uint32_t drawing = game.guest.Alloc(64), strip = parts[1].window;
  game.functions[0x00598170].body = [](Ctx& c) { return Rd32(Arg32(c, 0) + 36); };
  // The game's part of a strip ends at 336. A drawing from 335 is cut off there; one from 336 has
  // nothing left in it and does not reach the game's function, so the count stays at 2.
  Wr32(drawing + 28, 335);
  Wr32(drawing + 36, 900);
  EXPECT_EQ(game.Call(0x00598170, strip, {drawing}), 336u);
  EXPECT_EQ(game.Call(0x00598170, parts[3].window, {drawing}), 900u);
  Wr32(drawing + 28, 336);
  game.Call(0x00598170, strip, {drawing});
  EXPECT_EQ(game.functions[0x00598170].calls, 2);

  Wr32(strip + kParent, game.top);  // its memory has become another screen's window
  EXPECT_EQ(game.Call(0x00598170, strip, {drawing}), 900u);
}

TEST_F(Adventure, GetsItsBordersRepeatedAroundWhatCoversThem) {
  game.Surface(kBackSurface, 1820, 1024, 0);
  // Each pixel holds its own x, so a copied one tells which column it came from.
  for (int y = 0; y < 1024; ++y)
    std::iota(&game.Pixel(kBackSurface, 0, y), &game.Pixel(kBackSurface, 1820, y), 0);
  game.Window(game.top, {335, 3, 340, 5});  // over the source
  game.Window(game.top, {600, 0, 700, 10});
  game.Window(game.top, {650, 8, 800, 1020});
  game.Call(0x00720530);

  // The strips are missing here because they are what gets tiled. So is the window at 335, 3: it
  // covers a column of the source, which leaves rows 3 and 4 untiled over their whole length.
  std::vector<Rect> covers = {parts[0].after, parts[3].after,    parts[4].after,
                              parts[5].after, {600, 0, 700, 10}, {650, 8, 800, 1020}};
  for (int y = 0; y < 1024; ++y) {
    const bool tiled = (y < 16 && y != 3 && y != 4) || y >= 1016;
    for (int x = 0; x < 1820; ++x) {
      const bool free = std::ranges::all_of(covers, [&](const Rect& r) {
        return Intersection(r, {x, y, x + 1, y + 1}).empty();
      });
      // The eight columns from 328 to 335 repeat: x = 336 shows 328, x = 343 shows 335 and x = 344
      // shows 328 again. The remainder alone is enough, since 328 is a multiple of 8.
      const int want = tiled && free && x >= 336 && x < 1420 ? 328 + x % 8 : x;
      ASSERT_EQ(game.Pixel(kBackSurface, x, y), want) << x << ", " << y;
    }
  }
}

TEST_F(Adventure, IsNotPaintedBehindATownButWhatOpensLaterIs) {
  std::vector<uint32_t> painted;
  game.functions[0x00720530].body = [&](Ctx&) {
    painted = ChildrenOf(frame);
    return static_cast<uint32_t>(std::erase_if(painted, std::not_fn(IsVisible)));
  };
  const uint32_t town = game.Window(frame, kCentre, kTownWindowVtable);
  game.Pass();
  game.Call(0x00720530);
  const uint32_t dialog = game.Window(frame, {500, 100, 600, 200});
  game.Call(0x00720530);
  EXPECT_EQ(painted, (std::vector{town, dialog}));

  game.Close(town);
  game.Pass();
  game.Call(0x00720530);
  // The town comes back at its old address, after a pass without it. The dialog is now the older
  // window of the two and counts as behind the town, though it was painted when it had opened
  // later.
  game.Append(frame + kChildren, town);
  game.Pass();
  game.Call(0x00720530);
  EXPECT_EQ(painted, std::vector{town});
}

TEST_F(Adventure, IsHiddenForThePaintingOfAScreenBesideIt) {
  game.functions[0x00720530].body = [&](Ctx&) { return IsVisible(frame); };
  const uint32_t battle = game.Window(game.top, kCentre, kCombatWindowVtable);
  game.Pass();
  EXPECT_EQ(game.Call(0x00720530), 0u);
  EXPECT_TRUE(IsVisible(frame));
  game.Close(battle);
  game.Pass();
  EXPECT_EQ(game.Call(0x00720530), 1u);
}

TEST(Narrowing, HoldsForTheCallAndSparesWhatWasClosedMeanwhile) {
  FakeGame game;
  const Rect just_fits = {0, 5, 1280, 50}, too_wide = {0, 5, 1281, 50};
  const uint32_t fits = game.Window(game.top, just_fits), wide = game.Window(game.top, too_wide);
  const uint32_t closed = game.Window(game.top, too_wide);
  game.functions[0x0076D9B0].body = [&](Ctx& c) {
    EXPECT_EQ(Arg32(c, 0), 1280u);
    EXPECT_EQ(RectOf(game.top), kCentre);
    EXPECT_EQ(RectOf(wide), kCentre);
    EXPECT_EQ(RectOf(fits), just_fits);
    // Once closed, a window's memory may belong to something else, so the old rectangle must not
    // be written over the 1, 2, 3, 4.
    game.Close(closed);
    SetRectRaw(closed, {1, 2, 3, 4});
    return game.Call(0x008D0C70);
  };
  game.Call(0x0076D9B0, 0, {1820});
  EXPECT_EQ(RectOf(wide), too_wide);
  EXPECT_EQ(RectOf(closed), (Rect{1, 2, 3, 4}));
  EXPECT_EQ(game.invalidated, (std::vector{std::pair(game.top, kFull)}));
}

TEST(Centring, MovesDialogsToTheMiddleAndOffTheSides) {
  FakeGame game;
  game.Window(game.top, kCentre, kMainMenuVtable);
  // The middle of the layout is 640 by its own count, that of the screen 910. A dialog from 490 to
  // 790 has its middle at 640 and moves by 270; 641 is still near enough, 642 is not. One from 100
  // to 200 moves out of the left side to 270, one that ends at 1600 back to 1550, and one of 1400
  // is wider than the layout and stays.
  const std::vector<std::array<int, 3>> cases = {
      // left, right, moved by
      {490, 790, 270}, {491, 791, 270},   {492, 792, 0}, {491, 790, 0},
      {100, 200, 170}, {1500, 1600, -50}, {0, 1400, 0}};
  std::vector<uint32_t> windows;
  for (const auto& [l, r, by] : cases) windows.push_back(game.Window(game.top, {l, 10, r, 20}));
  // More than one pass, as a dialog that has been moved must not be moved again.
  for (int i = 0; i < 3; ++i) game.Pass();
  for (size_t i = 0; i < cases.size(); ++i) {
    EXPECT_EQ(RectOf(windows[i]).left, cases[i][0] + cases[i][2]) << i;
  }
}

TEST(Centring, RestsWhereTheSidesHaveNoWidth) {
  // (1281 - 1280) / 2 is 0 in whole numbers, so a dialog in the middle has nowhere to go, and not
  // even its old rectangle may be set again.
  FakeGame game(1281, 1024);
  game.Window(game.top, {400, 10, 880, 20});
  game.Pass();
  EXPECT_EQ(game.functions[kSetRect].calls, 0);
}

TEST(WindowLog, TellsOfWideningStrayWindowsAndTheTreeOnRequest) {
  ::setenv("QV_DUMP_WINDOWS", "1", 1);
  FakeGame game;
  const uint32_t frame = game.Window(game.top, kCentre, kAdventureFrameVtable);
  const uint32_t panel = game.Window(frame, {1150, 16, 1550, 1000});
  const uint32_t stray = game.Window(game.top, {300, 10, 700, 20});
  game.Window(game.top, kCentre, kTownWindowVtable);
  const std::string log = test::LogOf([&] {
    for (int i = 0; i < 2; ++i) game.Pass();
  });
  // The panel is logged by the layout's count, 1150 - 270 = 880 and 1550 - 270 = 1280, the stray
  // window by the screen's. Two passes must give each line just once.
  for (const std::string& line :
       {FormatText("qv: widen %08X vt 00900000 880,16-1280,1000 vis 1\n", panel),
        FormatText("qv: off-centre window %08X (vt 00900000) 300,10-700,20\n", stray),
        FormatText("qv:   %08X vt 00979720 rect 0,0-1820,1024 vis 1\n", frame)}) {
    EXPECT_TRUE(log.find(line) != log.npos && log.find(line) == log.rfind(line)) << line << log;
  }
}

class MapList : public testing::Test {
 protected:
  MapList() {
    SetText(dialog + 272, "C:\\Varnholt\\maps\\RandomMaps");
    for (const char* name : {"", "map 2024-05-01", "", "Map 2024-06-03", "map 2024-05"}) {
      // Entries without a name get a vtable that is not a map's. The last two of the five words
      // are the pointer and the size of the string at 8.
      entries.push_back(game.guest.Words({*name ? kMapItemVtable : 1u, 0, 0, 0, 0}));
      SetText(entries.back() + 8, name);
    }
    Wr32(dialog + 292, list);
    Wr32(dialog + 296, list + 20);
    Fill();
  }
  void SetText(uint32_t string, const std::string& text) {
    Wr32(string + 4, game.guest.Text(text));
    Wr32(string + 8, static_cast<uint32_t>(text.size()));
  }
  void Fill() { std::memcpy(GPtr(list), entries.data(), 20); }
  // Gives the slots as digits, each the index in entries of what now stands there; 01234 is the
  // order that Fill() makes.
  std::string OrderAfterPass() {
    game.Pass();
    std::string order;
    for (int i = 0; i < 5; ++i) {
      order += std::to_string(std::ranges::find(entries, Rd32(list + 4 * i)) - entries.begin());
    }
    return order;
  }

  FakeGame game;
  const uint32_t menu = game.Window(game.top, kCentre, kMainMenuVtable);
  const uint32_t dialog = game.Window(menu, {500, 100, 900, 500}, game.Vtable(kNewMapDialogClass));
  const uint32_t list = game.guest.Alloc(20);
  std::vector<uint32_t> entries;
};

TEST_F(MapList, IsPutNewestFirstOnceForEachList) {
  // What is not a map stays in front, then the names go downwards whatever their case: 3 of June,
  // 1 of May, and 4, whose name is only the beginning of that of 1. The 2 at 380 is the slot of
  // the newest map.
  EXPECT_EQ(OrderAfterPass(), "02314");
  EXPECT_EQ(Rd32(dialog + 380), 2u);
  EXPECT_EQ(game.functions[kSortList].calls, 1);
  Fill();
  EXPECT_EQ(OrderAfterPass(), "01234");

  SetText(entries[4] + 8, "map 2025");
  EXPECT_EQ(OrderAfterPass(), "02431");
  // A pass without the dialog makes the hook forget the list, so even the same entries are sorted
  // again when it reopens.
  Fill();
  game.Close(dialog);
  game.Pass();
  game.Append(menu + kChildren, dialog);
  EXPECT_EQ(OrderAfterPass(), "02431");
}

TEST_F(MapList, SelectsAMapByItsName) {
  game.Pass();
  Ctx& c = game.guest.ctx();
  SelectMap(c, dialog, "map 2024-05-01");
  EXPECT_EQ(SelectedMap(dialog), "map 2024-05-01");
  EXPECT_EQ(game.functions[kSortList].calls, 2);
  // A name that is not in the list, or an empty one, leaves the selection as it was.
  SelectMap(c, dialog, "map 2023");
  SelectMap(c, dialog, "");
  EXPECT_EQ(SelectedMap(dialog), "map 2024-05-01");
}

TEST_F(MapList, IsLeftAloneInAnotherFolderAndBetweenOtherWindows) {
  game.Close(dialog);
  game.Window(menu, {});
  game.Append(menu + kChildren, dialog);
  const uint32_t cover = game.Window(menu, {});
  EXPECT_EQ(OrderAfterPass(), "01234");
  // A window above the dialog keeps the list from being sorted, but a help balloon does not count
  // as one.
  Wr32(cover, game.Vtable(kHelpBalloonClass));
  EXPECT_EQ(OrderAfterPass(), "02314");
  Fill();
  // The new name makes this a list not seen before, so only the folder can be what holds the
  // sorting back.
  SetText(entries[4] + 8, "map 2025");
  SetText(dialog + 272, "C:\\Varnholt\\maps\\");
  EXPECT_EQ(OrderAfterPass(), "01234");
}

}  // namespace
}  // namespace recomp::gen
