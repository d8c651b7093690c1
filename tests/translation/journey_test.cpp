// A translated game runs to its end, by itself and with hand-written functions in the place of its
// own.
#include <gtest/gtest.h>

#include <functional>
#include <map>

#include "hle/kernel32/connect.h"
#include "platform/host_process.h"
#include "runtime/dispatch.h"
#include "runtime/process/process.h"
#include "runtime/threads/thread.h"
#include "temp_folder.h"

namespace recomp {
namespace {

constexpr gaddr kPaintPass = 0x00720530, kTimerPass = 0x00748970, kShowFrame = 0x008D0C70;
constexpr gaddr kPrepareFrame = 0x008D1360, kWindowRect = 0x008D2E20, kSetDisplayMode = 0x008D3750;

using Replacement = std::function<void(Ctx&, GuestFn translation)>;
std::map<gaddr, Replacement> g_replacements;

void Replaced(gaddr va, GuestFn translation, Ctx& c) {
  const auto replacement = g_replacements.find(va);
  replacement == g_replacements.end() ? translation(c) : replacement->second(c, translation);
}

}  // namespace

namespace gen {
#define REPLACED(va)                      \
  void f_##va##_lifted(Ctx&);             \
  void f_##va(Ctx&);                      \
  void f_##va(Ctx& c) {                   \
    Replaced(0x##va, f_##va##_lifted, c); \
  }
#include "hooks/replaced.inc"
#undef REPLACED
}  // namespace gen

namespace {

uint32_t Play(const test::TempFolder& home = test::TempFolder(), const char* arguments = "") {
  platform::KeepGlobalsAtExit();
  ::setenv("XDG_DATA_HOME", home.path().c_str(), 1);
  const GameConfig config{.id = "qv", .guest_dir = "C:\\Varnholt", .exe_name = "varnholt.exe"};
  hle::ConnectKernel32();
  return RunProcess(config, GAME_DIR "/journey.exe", GAME_DIR, arguments);
}

const auto kEndsWell = testing::ExitedWithCode(0);
const std::string kEnd = ".*the hero arrived at 62, 46 after 121 days";

TEST(Journey, TravelsToItsEnd) {
  const test::TempFolder home;
  EXPECT_EXIT(Play(home), kEndsWell,
              "246 tiles of water, 236 of sand, 1448 of grass, 737 of forest, 405 of mountains"
              ".*there is no saved game" +
                  kEnd);
}

TEST(Journey, GoesOnWithASavedGame) {
  const test::TempFolder home;
  EXPECT_EXIT(Play(home, "rest"), kEndsWell, "there is no saved game");
  EXPECT_EXIT(Play(home), kEndsWell, "the journey goes on after" + kEnd);
  EXPECT_EXIT(Play(home), kEndsWell, "there is no saved game");
}

TEST(Replacements, AnswerForEveryWayOfCalling) {
  // A direct call. The arguments are the replacement's to change, the result is the translation's.
  int modes = 0;
  g_replacements[kSetDisplayMode] = [&](Ctx& c, GuestFn translation) {
    const uint32_t esp = c.esp;
    EXPECT_EQ(Rd32(esp + 4), 800u);
    Wr32(esp + 4, 1024);
    translation(c);
    EXPECT_EQ(c.esp, esp + 4);
    EXPECT_EQ(c.eax, 1024u * 600u);
    ++modes;
  };
  // A call through a pointer.
  int timers = 0;
  g_replacements[kTimerPass] = [&](Ctx& c, GuestFn translation) {
    translation(c);
    ++timers;
  };
  // A call from host code, by address, which another replacement makes.
  int rectangles = 0;
  g_replacements[kWindowRect] = [&](Ctx& c, GuestFn translation) {
    const uint32_t rectangle = Rd32(c.esp + 4);
    translation(c);
    Wr32(rectangle + 8, Rd32(rectangle + 8) + 1);
    ++rectangles;
  };
  g_replacements[kPrepareFrame] = [&](Ctx& c, GuestFn translation) {
    const uint32_t rectangle = c.esp - 64;
    c.esp -= 64;
    CallGuest(c, kWindowRect, {rectangle});
    c.esp += 64;
    EXPECT_EQ(Rd32(rectangle + 8), 1025u);
    translation(c);
  };
  // A replacement that does without its translation returns by itself.
  int paints = 0;
  g_replacements[kPaintPass] = [&](Ctx& c, GuestFn) {
    EXPECT_EQ(Rd32(c.esp + 4), 1025u);
    c.esp += 4;
    ++paints;
  };
  // A jump: the game's function ends with it.
  int frames = 0;
  g_replacements[kShowFrame] = [&](Ctx& c, GuestFn translation) {
    if (++frames == 10) throw GuestThreadExit{77};
    translation(c);
  };
  EXPECT_EQ(Play(), 77u);
  EXPECT_EQ(modes, 1);
  EXPECT_EQ(timers, 9);
  EXPECT_EQ(rectangles, 20);
  EXPECT_EQ(paints, 10);
}

}  // namespace
}  // namespace recomp
