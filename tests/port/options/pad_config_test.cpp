/*
 * Loads gamepad settings from a file in a temporary folder and checks the speeds, button bindings
 * and labels that come out, and what is written back. The settings are reached through free
 * functions and outlast a single test, so each test loads a file before it looks at them. Setters
 * save at once to the file that was loaded last, which is why the tests can compare its contents
 * right after a change.
 */
#include "port/options/pad_config.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

#include "file_contents.h"
#include "temp_folder.h"
#include "virtual_pad.h"

namespace qv {
namespace {

using namespace recomp::test;

// The order is that of the button numbers: A is 0, B is 1, ZL is 6, Up is 8 and R3 is 15.
const std::string kDefaultButtons =
    "A=click\nB=esc\nX=spell\nY=wait\nL=hero\nR=defend\nZL=rclick\nZR=enter\nUp=town\nDown=sleep\n"
    "Left=pgup\nRight=pgdn\nPlus=endturn\nMinus=ctrl\nL3=shift\nR3=home\n";

class PadConfig : public testing::Test {
 protected:
  void Load(const std::string& lines) {
    PutContents(file, lines);
    LoadPadConfig(file);
  }

  // Has to stand before the file's path, which is built from it.
  const TempFolder player;
  const std::string file = player / "gamepad.conf";
};

TEST_F(PadConfig, WhatMakesNoSenseIsLeftAtItsDefault) {
  // Speeds are held within their limits: 5 becomes 3 and 0.05 becomes 0.1. Text that is no number
  // gives the least pointer speed, 0.25, while ".5x" counts as 0.5. Keys are matched exactly, so
  // "b" and "pointer " are passed over, and of two valid lines for a button the later one holds.
  const struct {
    const char* lines;
    float pointer, scroll;
    const char* on_b;
  } cases[] = {{"pointer=5\nscroll=0.05\nB=save", 3, 0.1f, "save"},
               {"pointer=x\nscroll=9\nB=jump\nb=none", 0.25f, 1, "esc"},
               {"pointer=nan\r\nscroll=.5x\r\nB=none\r\nB=home\r\n", 0.25f, 0.5f, "home"},
               {"pointer = 2\nscroll\nB=none \n=", 1, 1, "esc"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.lines);
    Load(c.lines);
    EXPECT_EQ(PadPointerSpeed(), c.pointer);
    EXPECT_EQ(PadScrollSpeed(), c.scroll);
    EXPECT_STREQ(PadActionId(PadBinding(1)), c.on_b);
    // Button 16 and action 18 are refused without saving, so the file still has the very text that
    // was loaded.
    SetPadBinding(16, 1);
    SetPadBinding(0, 18);
    EXPECT_EQ(Contents(file), c.lines);
  }
}

TEST_F(PadConfig, APresetKeepsTheSpeedsAndAResetTheStyle) {
  LoadPadConfig(file);
  SetPadPointerSpeed(1.256f);
  EXPECT_EQ(Contents(file), "pointer=1.26\nscroll=1.00\n" + kDefaultButtons);
  SetPadScrollSpeed(0);
  SetPadBinding(15, 14);
  LoadPadConfig(file);
  EXPECT_STREQ(PadActionName(PadBinding(15), "en"), "Save the game (Alt+S)");
  // Puts the buttons back, here R3 from save to home, but keeps both speeds. The reset further
  // down restores the speeds too and keeps only the style.
  ApplyPadPreset(7);
  EXPECT_EQ(Contents(file), "style=switch\npointer=1.26\nscroll=0.10\n" + kDefaultButtons);
  ApplyPadPreset(-3);
  SetPadBinding(0, 0);
  ResetPadConfig();
  EXPECT_EQ(Contents(file), "style=ps\npointer=1.00\nscroll=1.00\n" + kDefaultButtons);
}

TEST_F(PadConfig, ButtonsHaveTheLabelsOfTheConnectedPadUntilAStyleIsChosen) {
  const auto label_with = [](recomp::test::PadModel model) {
    // The pad is unplugged again before the label is returned, so each call sees only its own
    // model.
    const SDL_JoystickID pad = SDL_GetJoystickID(recomp::test::PlugInPad(model));
    const std::string label = PadButtonName(6, "en");
    SDL_DetachVirtualJoystick(pad);
    return label;
  };
  Load("style=sega");
  EXPECT_STREQ(PadButtonName(6, "en"), "LT");
  EXPECT_EQ(label_with(recomp::test::kPlayStationPad), "L2");
  EXPECT_EQ(label_with(recomp::test::kSwitchPad), "ZL");
  // An unknown style does not undo the valid one before it, so the connected pad no longer decides
  // the labels.
  Load("style=xbox\nstyle=sega");
  EXPECT_EQ(label_with(recomp::test::kPlayStationPad), "LT");
  EXPECT_STREQ(PadButtonName(8, "en"), "D-pad ↑");
  EXPECT_STRNE(PadButtonName(8, "de"), "D-pad ↑");
  for (int action = 0; action < PadActionCount(); ++action) {
    EXPECT_STRNE(PadActionName(action, "ru"), PadActionName(action, "en"));
  }
  SDL_Quit();
}

}  // namespace
}  // namespace qv
