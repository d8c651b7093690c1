// The side pictures and the drawn pointer, on a screen of 1920 x 1080: the layout and the back
// surface begin 28 rows down.
#include "hooks/wings/pictures.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "base/format.h"
#include "file_contents.h"
#include "gfx/present_state.h"
#include "hle/ddraw/surface.h"
#include "hooks/fake_game.h"
#include "hooks/screen.h"
#include "hooks/surfaces.h"
#include "hooks/windows.h"
#include "hooks/wings/choice.h"
#include "hooks/wings/jpeg.h"
#include "log_of.h"
#include "port/options/side_panels.h"
#include "run_command.h"
#include "temp_folder.h"

namespace recomp::gen {
namespace {

using gfx::present_state::Overlays;
using test::RunCommand;

bool Decode(const std::string& file, Image& picture, std::string& reason) {
  return DecodeJpeg({reinterpret_cast<const uint8_t*>(file.data()), file.size()}, &picture,
                    &reason);
}

TEST(WingPictures, AreDecodedAndScaledAsImageMagickDoes) {
  const test::TempFolder folder;
  const std::string path = folder / "a.jpg";
  for (const std::string kind : {"", "-interlace JPEG -set comment hello", "-colorspace Gray"}) {
    ASSERT_EQ(RunCommand("convert rose: -resize 60x40! " + kind + " " + path).exit_code, 0);
    Image picture;
    std::string reason;
    ASSERT_TRUE(Decode(test::Contents(path), picture, reason)) << reason;
    const Image scaled = Scale(picture, 20, 10);
    // The raw output has three bytes for each pixel, blue first. Byte 4 thus belongs to pixel 1
    // and is compared with its bits 8 to 15, the green ones; rounding may differ by 1.
    const std::string theirs =
        RunCommand("convert " + path + " -scale 20x10! -depth 8 bgr:-").output;
    ASSERT_EQ(theirs.size(), 3 * scaled.argb.size());
    for (size_t i = 0; i < theirs.size(); ++i) {
      ASSERT_NEAR(scaled.argb[i / 3] >> i % 3 * 8 & 255, static_cast<uint8_t>(theirs[i]), 1) << i;
    }
  }
}

TEST(WingPictures, ThatAreNoneAreRefusedWithAReason) {
  using namespace std::string_literals;
  // The s suffix keeps the zero bytes inside the literals; as plain C strings they would end at
  // the first one.
  const std::pair<std::string, std::string> cases[] = {
      {"not a picture at all", "no JPEG frame header"},
      {"\xFF\xD8\xFF\xC0\0\x11\x08\xFF\xFF\xFF\xFF\x03\0\0"s, "too large"},
      {"\xFF\xD8\xFF\xC0\0\x11\x08\0\x10\0\x10\x07\0\0"s, "Bogus marker length"},
  };
  for (const auto& [file, want] : cases) {
    Image picture;
    std::string reason;
    EXPECT_FALSE(Decode(file, picture, reason));
    EXPECT_EQ(reason, want);
  }
}

// Both sides are 320 wide, (1920 - 1280) / 2. Without a battle or a town the left one shows
// paradise, green throughout, and the right one hell, red at its inner and blue at its outer edge:
// "GGRB".
class Sides : public testing::Test {
 protected:
  // Two grays, 8/16/8 and 24/48/24 in 5, 6 and 5 bits. Neither reaches a threshold in Shown, so an
  // unpainted side reads as "-".
  static constexpr uint16_t kDark = 0x4208, kLight = 0xC618;

  Sides() {
    ::setenv("QV_WINGS_DIR", folder.path().c_str(), 1);
    game.Surface(kPrimarySurface, 1920, 1080, kDark);
    game.Surface(kBackSurface, 1920, 1024, kDark);
    Make("paradise", "#00FF00", "#00FF00");
    Make("hell", "#FF0000", "#0000FF");
  }
  // Its left and its right half.
  void Make(const std::string& name, const std::string& left, const std::string& right) {
    RunCommand("convert -size 32x32 'xc:" + left + "' 'xc:" + right + "' +append -quality 100 " +
               folder / (name + ".jpg"));
  }
  // The strong channels of the outer and the inner edge of both sides, from left to right.
  std::string Shown() {
    game.Pass();
    std::string shown;
    for (const int x : {0, 319, 1600, 1919}) {
      const Channels565 pixel(game.Pixel(kPrimarySurface, x, 28));
      // The channels end at 31, 63 and 31; the thresholds leave a little room for what JPEG
      // compression changes.
      shown += pixel.red > 28 ? 'R' : pixel.green > 58 ? 'G' : pixel.blue > 28 ? 'B' : '-';
    }
    return shown;
  }
  // A creature for a faction from 0 to 5, a hero for 10 more, nothing for -1.
  uint32_t Army(std::initializer_list<int> stacks) {
    const uint32_t army = game.guest.Alloc(64);
    // The step comes before the check for -1, so an empty place still takes up its four bytes: the
    // first stack is at 16, the third at 24.
    uint32_t slot = army + 12;
    for (const int kind : stacks) {
      slot += 4;
      if (kind < 0) continue;
      const uint32_t stack = game.guest.Alloc(256);
      Wr32(slot, stack);
      Wr32(stack + 8, kind < 10 ? kCreatureStackVtable : kHeroStackVtable);
      // Both kinds of stack get both fields, and the vtable decides which one counts. Kind 14 is a
      // hero with 4 here; kind 4 is creature 504, whose faction 4 stands in the table written
      // below.
      Wr(stack + 168, kind - 10);
      Wr(stack + 156, 500 + kind);
      Wr(0x00AB1F30 + 224 * (500 + kind) + 68, kind);
    }
    return army;
  }

  const test::TempFolder folder;
  FakeGame game{1920, 1080};
};

TEST_F(Sides, ArePaintedExactlyAsThePresentationExpectsThem) {
  SetRectRaw(game.top, {0, 28, 1920, 1052});
  EXPECT_EQ(Shown(), "GGRB");
  ASSERT_EQ(Overlays().size(), 2u);
  for (const gfx::PresentOverlay& side : Overlays()) {
    // The width iw is that of the picture file, two squares of 32 side by side, while w is the
    // width on the screen.
    ASSERT_EQ(std::tuple(side.y, side.w, side.h, side.iw), std::tuple(28, 320, 1024, 64));
    // 320 is no multiple of 7, so the samples fall on other columns in the next row and reach
    // every column within seven rows.
    for (int i = 0; i < side.w * side.h; i += 7) {
      const int x = side.x + i % side.w, y = i / side.w;
      const uint16_t pixel = game.Pixel(kPrimarySurface, x, y + 28);
      ASSERT_EQ(game.Pixel(kBackSurface, x, y), pixel);
      // The reference holds the colour as it reads back from 16 bits, which is coarser than the
      // one in the picture.
      ASSERT_EQ(side.ref[i],
                gfx::DecodePixel(reinterpret_cast<const uint8_t*>(&pixel), gfx::Format::R5G6B5));
    }
  }
  EXPECT_EQ(game.Pixel(kPrimarySurface, 0, 27), kDark);
  EXPECT_EQ(game.Pixel(kPrimarySurface, 320, 28), kDark);

  // Turning the panels on blackens the sides, and turning them off has to bring the pictures back
  // in the next pass.
  qv::ApplySidePanels(true);
  game.Pass();
  EXPECT_EQ(game.Pixel(kPrimarySurface, 1919, 1051), 0);
  qv::ApplySidePanels(false);
  EXPECT_EQ(Shown(), "GGRB");
}

TEST_F(Sides, WaitForASurfaceThatTheGameHasLocked) {
  ddraw::Self(Rd32(kPrimarySurface)).locked = true;
  EXPECT_EQ(Shown(), "----");
  ddraw::Self(Rd32(kPrimarySurface)).locked = false;
  EXPECT_EQ(Shown(), "GGRB");
}

TEST_F(Sides, AreMeasuredAndPaintedIn32BitsToo) {
  game.Surface(kPrimarySurface, 1920, 1080, 0x40C8, gfx::Format::X8R8G8B8);
  // With the usual weights: 0.299 * 200 + 0.587 * 64 + 0.114 * 200 = 120.2.
  EXPECT_EQ(FieldLuma(game.guest.ctx()), 120);  // of 0xC840C8
  game.Pass();
  const auto pixel = [&](int x) {
    uint32_t value = 0;
    std::memcpy(&value, &game.Pixel(kPrimarySurface, x, 28), sizeof value);
    return value;
  };
  EXPECT_EQ(pixel(1599), 0x40C840C8u);
  // The mask drops the low four bits of each colour, which JPEG may change, but keeps the whole
  // top byte, which has to be 0.
  EXPECT_EQ(pixel(1600) & 0xFFF0F0F0, 0xF00000u);
  EXPECT_EQ(pixel(1919) & 0xFFF0F0F0, 0x0000F0u);
}

TEST_F(Sides, ComeBackWhereTheGameHasPaintedButSpareItsPointer) {
  SetRectRaw(game.top, {0, 28, 1920, 1052});
  // On the back surface, 28 rows higher, this is row 10, columns 10 and 11: the middle two of the
  // four pixels compared below.
  game.Window(game.top, {10, 38, 12, 39}, kCursorWindowVtable);
  game.Pass();
  const uint16_t green = game.Pixel(kBackSurface, 9, 10);
  using Row = std::array<uint16_t, 4>;
  const Row painted = {kLight, kLight, 0, kLight};
  const auto after_paint = [&](const Rect& changed) {
    game.functions[0x00720530].body = [&](Ctx& c) {
      std::ranges::copy(painted, &game.Pixel(kBackSurface, 9, 10));
      return Wr(hle::Arg32(c, 0), changed), 0;
    };
    game.Call(0x00720530, game.top, {game.guest.Alloc(16)});
    Row row;
    std::copy_n(&game.Pixel(kBackSurface, 9, 10), row.size(), row.begin());
    return row;
  };
  // The layout begins at column 320, so this change touches no side and the row stays as the game
  // painted it.
  EXPECT_EQ(after_paint(Layout()), painted);
  // One column of overlap, 319, is enough to restore the side. Of the pointer's two pixels the
  // light one survives, while the one of value 0 gives way to the picture.
  EXPECT_EQ(after_paint({319, 28, 400, 40}), (Row{green, kLight, green, green}));
}

TEST_F(Sides, OfABattleFollowItsArmiesOnceItCanBeSeen) {
  // Factions 2 and 1 have two stacks each, and the one met first wins. In the next army the hero
  // 14 counts for 4 and the three of kind 7 for nothing, as factions end at 5.
  EXPECT_EQ(ArmyFaction(Army({-1, 2, -1, -1, 1, 1, 2})), 2);
  EXPECT_EQ(ArmyFaction(Army({3, 14, 4, 7, 7, 7})), 4);
  EXPECT_EQ(ArmyFaction(Army({-1, 6})), -1);
  EXPECT_EQ(ArmyFaction(0), -1);

  Make("life_light", "#0000FF", "#0000FF");
  Make("life_dark", "#FF0000", "#FF0000");
  Make("death_dark", "#00FF00", "#0000FF");
  const uint32_t battle = game.Window(game.top, Layout(), kCombatWindowVtable);
  // The third and fourth words are the armies of the left and the right side: a creature of
  // faction 0, life, and a hero of faction 2, death.
  Wr32(battle + 320, game.guest.Words({0, 0, Army({0}), Army({12})}));
  EXPECT_EQ(Shown(), "GGRB");
  // The window alone does not change the sides. This field must be set, and the field of play must
  // also be brighter than the almost black 0x0841 painted next.
  Wr32(battle + 260, 1);
  game.Surface(kPrimarySurface, 1920, 1080, 0x0841);
  EXPECT_EQ(Shown(), "GGRB");
  game.Surface(kPrimarySurface, 1920, 1080, kDark);
  // Each channel of kDark is 64 when widened to 8 bits by a shift: 8 << 3 and 16 << 2.
  EXPECT_EQ(FieldLuma(game.guest.ctx()), 64);
  // A dark field takes the light picture, hence blue for life. Death has only a dark one, which
  // serves instead, and it is mirrored on the right: its green left half lies at the outer edge.
  EXPECT_EQ(Shown(), "BBBG");
}

TEST_F(Sides, OfATownComeWhileItsScreenIsStillBeingBuilt) {
  Make("chaos_dark", "#FF0000", "#0000FF");
  Make("chaos_light", "#00FF00", "#00FF00");
  game.Surface(kPrimarySurface, 1920, 1080, kLight);
  const uint32_t town = game.Window(0, {}, kTownVtable);
  Wr32(town + 280, 3);
  // Checks from inside the function, before it has returned, that the town passed as its argument
  // already decides the sides. The field is light here, so the dark picture is taken.
  game.functions[0x008AC0C0].body = [&](Ctx&) {
    game.Call(0x008D0C70);
    EXPECT_EQ(Shown(), "RBBR");
    return 0;
  };
  game.Call(0x008AC0C0, game.Window(game.top, Layout(), kTownWindowVtable), {town});
  EXPECT_EQ(Shown(), "RBBR");
}

TEST_F(Sides, OfATownThatWasBuiltInTheDarkComeWithItsFirstLight) {
  Make("chaos_light", "#FF0000", "#0000FF");
  Make("chaos_dark", "#00FF00", "#00FF00");
  const uint32_t town = game.Window(0, {}, 0x00995F4C);
  Wr32(town + 280, 3);
  const uint32_t screen = game.Window(game.top, Layout(), 0x009966E4);
  Wr32(screen + 1744, town);
  // Nothing can be measured on a black screen, so the general pictures stay until the next surface
  // has some light.
  game.Surface(kPrimarySurface, 1920, 1080, 0);
  EXPECT_EQ(Shown(), "GGRB");
  game.Surface(kPrimarySurface, 1920, 1080, kDark);
  EXPECT_EQ(Shown(), "RBBR");
  game.Surface(kPrimarySurface, 1920, 1080, kLight);
  EXPECT_EQ(Shown(), "RBBR") << "a town is measured once";
  game.Close(screen);
  EXPECT_EQ(Shown(), "GGRB");
}

TEST_F(Sides, StayUnpaintedWithAPictureMissingOrBrokenAndTheLogSaysSoOnce) {
  std::filesystem::remove(folder / "paradise.jpg");
  std::ofstream(folder / "hell.jpg") << "no picture";
  const std::string log = test::LogOf([&] {
    // The second pass must neither paint nor repeat the messages; below, find and rfind have to
    // meet at the same place.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(Shown(), "----");
  });
  for (const char* line : {"/paradise.jpg cannot be read: ",
                           "/hell.jpg (10 bytes, 0x0) not decoded: no JPEG frame header\n",
                           "qv: no wings paradise, hell in /"}) {
    EXPECT_TRUE(log.find(line) != log.npos && log.find(line) == log.rfind(line)) << line << log;
  }
  EXPECT_EQ(game.Pixel(kPrimarySurface, 0, 28), kDark);
  EXPECT_TRUE(Overlays().empty());
}

// The game's pointer is a square whose first pixel has the colour of the ground.
class Pointer : public testing::Test {
 protected:
  static constexpr uint16_t kGround = 0x1234;

  Pointer() {
    game.Surface(kBackSurface, 1920, 1024, kGround);
    SetRectRaw(game.top, {0, 28, 1920, 1052});
    game.functions[0x00720530].body = [this](Ctx& c) {
      EXPECT_EQ(std::tuple(c.ecx, Rd32(c.esp), hle::Arg32(c, 0)),
                std::tuple(game.top, game.return_address, changed));
      // From the screen to the back surface, which begins 28 rows down, and cut to its bounds,
      // since Pixel checks none.
      const Rect r = Intersection(Moved(RectOf(window), 0, -28), {0, 0, 1920, 1024});
      // Starts at 1 to leave the first pixel as ground; it comes out as the transparent 0 in
      // Square.
      for (int i = 1; i < r.width() * r.height(); ++i) {
        game.Pixel(kBackSurface, r.left + i % r.width(), r.top + i / r.width()) =
            IsVisible(window) ? colour : kGround;
      }
      // The result of Paint is therefore the number of times the hook has run the game's function:
      // 1 for an ordinary pass, 4 when it takes a picture.
      return ++passes;
    };
  }
  int Paint() {
    passes = 0;
    return static_cast<int>(game.Call(0x00720530, game.top, {changed}));
  }
  static std::vector<uint32_t> Picture() { return gfx::present_state::Pictures()[0].image; }
  static std::vector<uint32_t> Square(uint32_t argb) { return {0, argb, argb, argb}; }

  FakeGame game{1920, 1080};
  const uint32_t changed = game.guest.Alloc(16);
  const uint32_t window = game.Window(game.top, {500, 28, 502, 30}, kCursorWindowVtable);
  // A change of this word in the pointer's child window is what tells one look from another.
  const uint32_t look = game.Window(window, {}) + 216;
  uint16_t colour = 0xF810;
  int passes = 0;
};

TEST_F(Pointer, IsTakenOnceForEachLookAndEachDrag) {
  EXPECT_EQ(Paint(), 4);
  // 0xF810 has red 31, green 0 and blue 16, and 16 * 255 / 31 is 131, or 0x83.
  EXPECT_EQ(Picture(), Square(0xFFFF0083));
  EXPECT_FALSE(IsVisible(window));
  EXPECT_EQ(Paint(), 1);

  colour = 0x07E0;
  Wr32(look, 1);
  EXPECT_EQ(Paint(), 4);
  EXPECT_EQ(Picture(), Square(0xFF00FF00));
  // A drag is taken anew both times, even with the same look. Going back to look 0 takes one pass
  // and shows the old violet although the colour is now green, so that picture was kept.
  for (int drag = 0; drag < 2; ++drag) {
    Wr32(window, kDragWindowVtable);
    EXPECT_EQ(Paint(), 4);
    EXPECT_EQ(Paint(), 1);
    Wr32(window, kCursorWindowVtable);
    Wr32(look, 0);
    EXPECT_EQ(Paint(), 1);
    EXPECT_EQ(Picture(), Square(0xFFFF0083));
  }
}

TEST_F(Pointer, IsLeftToTheGameOnRequest) {
  ::setenv("QV_GPU_CURSOR", "0", 1);
  EXPECT_EQ(Paint(), 1);
  EXPECT_TRUE(IsVisible(window));
}

TEST_F(Pointer, IsTakenFromASurfaceThatTheGameHoldsLocked) {
  // Unlike the sides, which wait for the lock to go, the pointer is still taken.
  ddraw::Self(Rd32(kBackSurface)).locked = true;
  Paint();
  EXPECT_EQ(Picture(), Square(0xFFFF0083));
}

TEST_F(Pointer, HasItsDragsToldInTheLogOnRequest) {
  ::setenv("QV_DUMP_DRAG", "1", 1);
  const auto log_of_pass = [&] {
    testing::internal::CaptureStderr();
    game.Pass();
    return testing::internal::GetCapturedStderr();
  };
  game.Pass();
  Wr32(window, kDragWindowVtable);
  EXPECT_TRUE(log_of_pass().find(FormatText("drag:   %08X vt 009880FC rect 500,28-502,30 vis 1\n",
                                            window)) != std::string::npos);
  SetRectRaw(window, {600, 50, 602, 52});
  EXPECT_TRUE(log_of_pass().starts_with(
      FormatText("warning: qv: drag: %08X vt 009880FC moved to 600,50 (2x2), ", window)));
  Wr32(window, kCursorWindowVtable);
  EXPECT_EQ(log_of_pass(), "warning: qv: drag: the pointer window is back (1 moves)\n");
}

TEST_F(Pointer, ThatFirstShowsAcrossAnEdgeIsTakenAtOnceAndAnewWhenMoreOfItIs) {
  constexpr uint32_t kViolet = 0xFFFF0083;
  Paint();
  Wr32(look, 1);
  SetRectRaw(window, {1919, 500, 1921, 502});
  EXPECT_EQ(Paint(), 4);
  // Only column 1919 is on the surface. Its upper pixel is the ground and its lower one violet;
  // the right column is off the screen and stays 0.
  EXPECT_EQ(Picture(), (std::vector<uint32_t>{0, 0, kViolet, 0}));
  EXPECT_EQ(Paint(), 1);

  SetRectRaw(window, {1918, 500, 1920, 502});
  game.Pass();
  // Now that the whole pointer fits, the pass asks for a repaint of its place, given relative to
  // the top window: 500 - 28 = 472.
  EXPECT_EQ(game.invalidated.back(), std::pair(game.top, Rect{1918, 472, 1920, 474}));
  EXPECT_EQ(Paint(), 4);
  EXPECT_EQ(Picture(), Square(kViolet));
  // Back across the edge less of it shows, and the complete picture is kept.
  SetRectRaw(window, {1919, 500, 1921, 502});
  EXPECT_EQ(Paint(), 1);
  EXPECT_EQ(Picture(), Square(kViolet));
}

}  // namespace
}  // namespace recomp::gen
