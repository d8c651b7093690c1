// Taps on a tree of windows made by hand, with offsets of its own: two rows of slots, 60 pixels
// each, at y 100 and y 200.
#include "port/army_taps/army_taps.h"

#include <SDL3/SDL.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "base/format.h"
#include "gfx/geometry.h"
#include "port/army_taps/drag.h"
#include "port/army_taps/slots.h"
#include "runtime/guest_process.h"
#include "runtime/process/process.h"
#include "wait_until.h"

namespace qv::army_taps {
namespace {

using namespace recomp;
using gfx::Rect;
using testing::ElementsAre;

// Feeds mouse events to ArmyTapInput over windows that are written word by word into guest memory,
// and reads the drag that two taps produce from SDL's queue. The fixture builds a root with two
// rows of seven slots and puts stacks into the first two slots of the upper one. Button, Slide and
// Tap send input and tell whether it was taken, and Played drains the queue as the game's loop
// would. What has been picked outlives a test, so the fixture lets go of it at the end.
constexpr uint32_t kAnyClass = 0x984000, kRowClass = 0x984CA8, kPointerClass = 0x98D174;
constexpr uint32_t kCreatures = 0x984624, kHero = 0x989298, kNowhere = 0x7F000000;

class ArmyTaps : public testing::Test {
 protected:
  ArmyTaps() {
    SDL_InitSubSystem(SDL_INIT_EVENTS);
    for (const gaddr page : {0x984000, 0xABA000}) g_proc->mem.Commit(page, 4096, Prot::RW);
    Wr32(0xABACF4, top);
    Stack(upper, 0, kCreatures);
    Stack(upper, 1, kHero);
  }
  ~ArmyTaps() override {
    // A press outside the rows drops a stack that is still picked, which would otherwise be
    // carried into the next test.
    Button(true, -1, -1);
    Button(false, -1, -1);
    SDL_Quit();
  }

  // A window has its class at 0, its list of children at 52, its rectangle at 144 and a byte at
  // 160 that tells whether it is shown. The list is a ring, and an empty one is a head that points
  // to itself.
  uint32_t Window(uint32_t parent, Rect rect, uint32_t vtable = kAnyClass) {
    const uint32_t window = guest.Alloc(704), head = guest.Alloc(12);
    Wr32(window, vtable);
    Wr32(window + 52, head);
    Wr32(head, head);
    Wr(window + 144, rect);
    Wr8(window + 160, 1);
    if (parent) {
      uint32_t last = Rd32(parent + 52);
      while (Rd32(last) != Rd32(parent + 52)) last = Rd32(last);
      // A node holds next, previous and window. It is added at the end of the ring, so a window
      // made later lies over its elder siblings.
      Wr32(last, guest.Words({Rd32(parent + 52), last, window}));
    }
    return window;
  }

  // Among the words of each block are numbers, dead addresses and the row itself.
  uint32_t Row(int y) {
    const uint32_t row = Window(top, {0, y, 440, y + 60}, kRowClass);
    Wr32(row + 208, guest.Alloc(44));
    for (int slot = 0; slot < 7; ++slot) {
      const uint32_t own = Window(row, {60 * slot, y, 60 * slot + 60, y + 60});
      // Each slot has a block of 60 bytes from 284 on, with these five words at its end. For slot
      // 6 they end at 284 + 360 + 60 = 704, exactly the size of a window.
      uint32_t at = row + 284 + 60 * slot + 40;
      for (const uint32_t word : {7u, kNowhere, 0xFFFFFFF0, row, own})
        Wr32(std::exchange(at, at + 4), word);
    }
    return row;
  }

  void Stack(uint32_t row, int slot, uint32_t kind) {
    // The army's pointers to its stacks start at 16, so seven of them fill its 44 bytes. The third
    // word of a stack tells what it is.
    Wr32(Rd32(row + 208) + 16 + 4 * slot, guest.Words({0, 0, kind}));
  }

  // With a stack in the first slot, as when the next town's row gets the address of the last one's.
  void ShowAnotherArmy(uint32_t row) {
    Wr32(row + 208, guest.Alloc(44));
    Stack(row, 0, kCreatures);
  }

  // Each tells whether the event was taken.
  static bool Button(bool down, int x, int y, uint8_t button = SDL_BUTTON_LEFT) {
    const auto type = down ? SDL_EVENT_MOUSE_BUTTON_DOWN : SDL_EVENT_MOUSE_BUTTON_UP;
    return ArmyTapInput({.button = {.type = type,
                                    .windowID = 9,
                                    .button = button,
                                    .down = down,
                                    .x = static_cast<float>(x),
                                    .y = static_cast<float>(y)}},
                        x, y);
  }
  // From the first slot.
  static bool Slide(float by) {
    return ArmyTapInput(
        {.motion = {.type = SDL_EVENT_MOUSE_MOTION, .windowID = 9, .x = 30, .y = 110 + by}}, -1,
        -1);
  }
  static bool Tap(int x, int y) {
    const bool taken = Button(true, x, y);
    // Press and release must share one fate, or the game would see half a click.
    EXPECT_EQ(Button(false, x, y), taken);
    return taken;
  }

  // So many of the events that reach the game.
  static std::vector<std::string> Played(size_t count = 10) {
    std::vector<std::string> played;
    for (SDL_Event e; played.size() < count && SDL_WaitEventTimeout(&e, 60'000);) {
      EXPECT_EQ(e.motion.windowID, 9u);
      // Played events pass through ArmyTapInput once more on their way to the game, and it must
      // not take its own drag for taps.
      EXPECT_FALSE(ArmyTapInput(e, 0, 0));
      played.push_back(
          e.type == SDL_EVENT_MOUSE_MOTION
              ? FormatText("%X %g,%g %u", e.motion.which, e.motion.x, e.motion.y, e.motion.state)
              : FormatText("%X %s", e.button.which, e.button.down ? "down" : "up"));
    }
    return played;
  }

  // This must stay the first member: the windows below are allocated in it while the members are
  // initialised, before the constructor's body runs.
  GuestProcess guest;
  const uint32_t top = Window(0, {0, 0, 800, 600});
  const uint32_t upper = Row(100), lower = Row(200);
};

TEST_F(ArmyTaps, TwoTapsPlayADragAndTheSecondNeverReachesTheGame) {
  EXPECT_FALSE(Tap(30, 110));
  EXPECT_TRUE(Button(true, 333, 230));
  EXPECT_TRUE(Slide(1));
  EXPECT_TRUE(Button(false, 333, 230));
  // The way from 30, 110 to 333, 230 is played in six steps of 50.5 and 20, with the button down.
  // A move before the press and one after the release make ten events in all. The first word tells
  // played events from the player's, which have 0.
  ASSERT_THAT(Played(),
              ElementsAre("D51D51 30,110 0", "A4A7 down", "D51D51 80.5,130 1", "D51D51 131,150 1",
                          "D51D51 181.5,170 1", "D51D51 232,190 1", "D51D51 282.5,210 1",
                          "D51D51 333,230 1", "A4A7 up", "D51D51 333,230 0"));
  EXPECT_THAT(Played(1), ElementsAre("0 30,111 0"));
  EXPECT_FALSE(Tap(333, 230));
}

TEST_F(ArmyTaps, WhatThePlayerDoesDuringADragComesAfterIt) {
  Tap(30, 110);
  Tap(333, 230);
  EXPECT_TRUE(Slide(20) && Button(true, 90, 110) && Button(false, 90, 110) && Slide(50));
  EXPECT_EQ(Played().back(), "D51D51 333,230 0");
  EXPECT_THAT(Played(4), ElementsAre("0 30,130 0", "0 down", "0 up", "0 30,160 0"));
  EXPECT_FALSE(Slide(60));
}

TEST_F(ArmyTaps, ADoubleClickMovesAStackAndDoesNotPickItAgain) {
  Tap(30, 110);
  EXPECT_TRUE(Tap(333, 230) && Tap(334, 229));
  Played();
  // The third tap must leave nothing behind; the range of types takes in the press, which lies
  // between these two.
  EXPECT_FALSE(SDL_HasEvents(SDL_EVENT_MOUSE_MOTION, SDL_EVENT_MOUSE_BUTTON_UP));
}

TEST_F(ArmyTaps, WhatPicksAndWhatLetsGo) {
  // The pointer comes back before the release, so it is the farthest distance that counts: 12
  // pixels are still a tap, 12.5 are not.
  const auto slide = [](float by) {
    Button(true, 30, 110), Slide(by), Slide(0), Button(false, 30, 110);
  };
  // All cases share one tree, and the last three change it for good, so their order matters. They
  // end with a tap on slot 3 of the lower row, which is empty: a drag follows if a stack is still
  // picked, else the tap goes to the game.
  const struct {
    std::function<void()> before;
    const char* from;  // of the drag that a tap on an empty slot then plays
  } cases[] = {
      {[] {}, nullptr},
      {[&] { slide(12); }, "D51D51 30,110 0"},
      {[&] { slide(-12.5f); }, nullptr},
      {[] { Tap(30, 110), Tap(31, 111); }, nullptr},
      {[] { Tap(30, 110), Tap(90, 110); }, "D51D51 90,110 0"},
      {[&] { Tap(90, 110), slide(13); }, "D51D51 90,110 0"},
      {[] { Tap(30, 110), Tap(430, 110); }, nullptr},
      {[] { Tap(30, 110), Tap(-1, -1); }, nullptr},
      {[] { Tap(30, 110), Button(false, 0, 0, SDL_BUTTON_RIGHT); }, nullptr},
      {[&] { Tap(90, 110), Stack(upper, 1, 0); }, nullptr},
      {[&] { Tap(30, 110), ShowAnotherArmy(upper); }, nullptr},
      {[&] { Tap(30, 110), Wr8(upper + 160, 0); }, nullptr},  // the row's screen has closed
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    c.before();
    EXPECT_EQ(Tap(200, 210), c.from != nullptr);
    EXPECT_TRUE(!c.from || Played().at(0) == c.from);
  }
}

TEST_F(ArmyTaps, FindsOnlySlotsThatAreToBeSeenAndStacksThatAreThere) {
  const auto at = [](int x, int y) {
    const Slot slot = SlotAt(x, y);
    return std::pair(slot.index, slot.filled);
  };
  Stack(upper, 2, kAnyClass);
  Wr32(Rd32(upper + 208) + 16 + 4 * 3, kNowhere);
  Wr32(lower + 208, kNowhere);
  // Left and top edges belong to a slot, right and bottom ones do not: 59, 159 is still slot 0, x
  // 60 is slot 1, and y 160 is outside the row.
  EXPECT_EQ(at(59, 159), std::pair(0, true));
  EXPECT_EQ(at(60, 100), std::pair(1, true));
  EXPECT_EQ(at(60, 160), std::pair(-1, false));
  EXPECT_EQ(at(130, 110), std::pair(2, false));
  EXPECT_EQ(at(190, 110), std::pair(3, false));
  EXPECT_EQ(at(419, 210), std::pair(6, false));

  Window(top, {30, 110, 54, 134}, kPointerClass);
  const uint32_t dialog = Window(top, {0, 0, 100, 300});
  // The dialog covers the slot as long as it is shown. Once it is hidden the slot is found again,
  // although the window of the pointer's class still lies over it.
  EXPECT_EQ(at(30, 110), std::pair(-1, false));
  Wr8(dialog + 160, 0);
  EXPECT_EQ(at(30, 110), std::pair(0, true));

  // The root becomes its own first child, so a walk down the tree would not end by itself; PathAt
  // must stop at 16 windows.
  Wr32(Rd32(Rd32(top + 52)) + 8, top);  // its own child
  EXPECT_EQ(PathAt(700, 500).size(), 16u);
}

}  // namespace
}  // namespace qv::army_taps
