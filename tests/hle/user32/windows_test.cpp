// Windows from their classes to their end, on any thread.
#include <array>
#include <atomic>
#include <climits>

#include "hle/user32/fixture.h"

// In place of SDL's, whose display without a screen has no modes to choose from.
extern "C" SDL_DisplayMode** SDL_GetFullscreenDisplayModes(SDL_DisplayID, int* count) {
  // The array is static because the list handed out below points into it after the call has
  // returned.
  static std::array<SDL_DisplayMode, 3> modes{};
  modes[0].w = 1024, modes[0].h = 768;
  // At density 2 these 400 by 300 points hold 800 by 600 pixels, so comparing w and h alone would
  // miss that the mode can carry an 800x600 screen.
  modes[1].w = 400, modes[1].h = 300, modes[1].pixel_density = 2;
  modes[2].w = 640, modes[2].h = 480;
  // The one entry too many stays null and ends the list. It must come from SDL's allocator, as
  // callers release the list with SDL_free.
  auto** const list = static_cast<SDL_DisplayMode**>(SDL_calloc(modes.size() + 1, sizeof(void*)));
  for (size_t i = 0; i < modes.size(); ++i) list[i] = &modes[i];
  *count = modes.size();
  return list;
}

namespace recomp::hle::user32 {
namespace {

using testing::HasSubstr;

TEST_F(Windows, ClassesGoByNameInAnyCase) {
  // Offset 36 of a WNDCLASSA holds the class name. Only the case of the name is new, so
  // registering it again fails with 1410, class already exists.
  Wr32(wnd_class + 36, guest.Text("GAME"));
  EXPECT_EQ(User("RegisterClassA", wnd_class), 0u);
  EXPECT_EQ(GetLastError(), 1410u);
  // The Ex variant expects its own size in the first word, where the plain structure has the
  // style, hence 87 for an invalid parameter.
  EXPECT_EQ(User("RegisterClassExA", wnd_class), 0u);
  EXPECT_EQ(GetLastError(), 87u);
  // Below 0x10000 the class argument is an atom and not a pointer. No class has this one, which
  // gives 1407.
  EXPECT_EQ(User("CreateWindowExA", 0, 0xC100, 0, kWsChild, 0, 0, 1, 1, 0, 0, 0, 0), 0u);
  EXPECT_EQ(GetLastError(), 1407u);

  // The three built-in classes have taken their atoms meanwhile.
  EXPECT_EQ(User("RegisterClassExA",
                 guest.Words({48, 0, Rd32(wnd_class + 4), 0, 0, 0, 0, 0, 0, 0, 5, 0})),
            0xC104u);
  // The class registered under the integer 5 is found by it again. The handle is the first one
  // given out, so the failed creation above has used none up.
  EXPECT_EQ(User("CreateWindowExA", 0, 5, 0, kWsChild, 0, 0, 1, 1, 0, 0, 0, 0), 0x10010u);
  EXPECT_EQ(User("UnregisterClassA", "gAme", 0), 1u);
  EXPECT_EQ(Create(), 0u);
}

TEST_F(Windows, CreationShowsItsArgumentsToTheProcedure) {
  using Words = std::array<uint32_t, 12>;
  // Holds a copy of the CREATESTRUCT for each message, since the guest's own need not outlive the
  // call.
  std::vector<Words> shown;
  answer = [&](uint32_t, const Seen& m) {
    shown.push_back(Rd<Words>(m.lparam));
    // Has to be neither 0, which would refuse at WM_NCCREATE, nor -1, which would refuse at
    // WM_CREATE.
    return 1;
  };
  const uint32_t cls = guest.Text("game"), name = guest.Text("5 \x80");
  const uint32_t hwnd =
      User("CreateWindowExA", 1, cls, name, kFramed, 0x80000000, 100, 0x80000000, 9, 2, 3, 4, 5);
  // The structure lists the arguments from last to first. A default x (0x80000000) makes the y of
  // 100 count for nothing and gives 0, 0; a default width likewise discards the height of 9 and
  // gives 640 by 480.
  const Words expected{5, 4, 3, 2, 480, 640, 0, 0, kFramed, name, cls, 1};
  EXPECT_EQ(shown, std::vector(2, expected));
  EXPECT_EQ(sent.at(0).msg, kWmNcCreate);
  // The host's window has the size of the client area: 640 - 8 by 480 - 27.
  EXPECT_EQ(HostSize(hwnd), (Size{632, 453}));
  // The guest's text is in code page 1252, where 0x80 is the euro sign, while SDL wants UTF-8.
  EXPECT_STREQ(SDL_GetWindowTitle(SdlWindowFor(hwnd)), "5 €");
  // The menu argument becomes the ID (-12) of child windows only, and this one is framed. The
  // parent argument makes its owner instead, which GetWindow returns for 4.
  EXPECT_EQ(User("GetWindowLongA", hwnd, -12), 0u);
  EXPECT_EQ(User("GetWindow", hwnd, 4), 2u);
  EXPECT_EQ(User("FindWindowA", "GAME", name), hwnd);
  // The title has to match as a whole, not just at its start.
  EXPECT_EQ(User("FindWindowA", 0, "5"), 0u);
}

TEST_F(Windows, AProcedureMayRefuseItsWindow) {
  // 0 already refuses at WM_NCCREATE. 0xFFFFFFFF passes there, being nonzero, and refuses as -1 at
  // WM_CREATE, so both ways out of a half-made window are taken.
  for (const uint32_t result : {0u, 0xFFFFFFFF}) {
    answer = [result](uint32_t, const Seen&) { return result; };
    EXPECT_EQ(Create(), 0u);
  }
  // Starts at a count that SDL cannot report, so that a call that fails to set it does not pass
  // for zero windows.
  int host_windows = -1;
  SDL_free(SDL_GetWindows(&host_windows));
  EXPECT_EQ(host_windows, 0);
  answer = [](uint32_t, const Seen&) { return 1; };
  // Handles go up by 0x10, and each refused window has used one: 0x10010 and 0x10020 are gone.
  EXPECT_EQ(Create(), 0x10030u);
}

TEST_F(Windows, ADestroyedWindowIsNoWindow) {
  const uint32_t hwnd = Create();
  User("ShowWindow", hwnd, 1);
  User("SetTimer", hwnd, 1, 10, 0);
  Sent();
  // The low four bits of a system command do not belong to it, so 0xF063 has to act as 0xF060,
  // close. That only posts WM_CLOSE; the window goes when the message is dispatched.
  User("SendMessageA", hwnd, kWmSysCommand, 0xF063, 0);
  ASSERT_TRUE(Peek({0, kWmClose, kWmClose}));
  User("DispatchMessageA", out);
  EXPECT_EQ(Sent(), (Messages{{kWmSysCommand, 0xF063}, {kWmClose}, {kWmDestroy}, {kWmNcDestroy}}));
  for (const char* name :
       {"IsWindow", "DestroyWindow", "GetWindowTextLengthA", "IsWindowVisible", "GetClientRect",
        "GetWindowRect", "ShowWindow", "SetWindowTextA", "KillTimer", "SetTimer", "PostMessageA",
        "SendMessageA", "GetFocus", "GetActiveWindow", "RegisterHotKey", "SetWindowLongA"}) {
    // KillTimer gets the ID of the timer set above, so its failure shows that the timer went with
    // the window. GetFocus and GetActiveWindow ignore the arguments and must no longer name the
    // window that had been shown.
    EXPECT_EQ(User(name, hwnd, name == std::string("KillTimer") ? 1 : out, 1, 1), 0u) << name;
  }
  EXPECT_EQ(Sent(), Messages{});
}

TEST_F(Windows, TakeTheirChildrenWithThem) {
  const uint32_t parent = Create(), other = Create(kWsChild);
  const auto child_of = [&](uint32_t owner, const char* cls) {
    return User("CreateWindowExA", 0, cls, "Text", kWsChild, 0, 0, 9, 9, owner, 7, 0, 0);
  };
  // A chain of three: the edit control hangs below the child, not directly below the parent. Its
  // messages go to the built-in class's procedure, so they do not show up in seen.
  const uint32_t child = child_of(parent, "game"), field = child_of(child, "edit");
  std::vector<std::pair<uint32_t, uint32_t>> seen;
  answer = [&](uint32_t hwnd, const Seen& m) -> std::optional<uint32_t> {
    EXPECT_EQ(User("IsWindow", parent), 1u);
    seen.emplace_back(hwnd, m.msg);
    // Asks for the parent's end while that is already under way, and does so for both of the
    // child's messages. This must not start a second round, or messages would appear twice in the
    // list.
    if (hwnd == child) User("DestroyWindow", parent);
    return std::nullopt;
  };
  EXPECT_EQ(User("DestroyWindow", parent), 1u);
  // A parent hears WM_DESTROY before its children and WM_NCDESTROY after them. It stays a window
  // until then, as the check in the procedure demands at each step.
  const std::vector<std::pair<uint32_t, uint32_t>> wanted{
      {parent, kWmDestroy}, {child, kWmDestroy}, {child, kWmNcDestroy}, {parent, kWmNcDestroy}};
  EXPECT_EQ(seen, wanted);
  for (const uint32_t gone : {parent, child, field}) EXPECT_EQ(User("IsWindow", gone), 0u);
  EXPECT_EQ(User("IsWindow", other), 1u);
}

TEST_F(Windows, KeepTheirWordsAndText) {
  const uint32_t hwnd = Create(kWsChild);
  EXPECT_EQ(SdlWindowFor(hwnd), nullptr);
  EXPECT_EQ(User("SetWindowLongA", hwnd, -12, 9), 7u);
  // Index, and what is read back after 5 was written there. The window's extra bytes end at 8: a
  // word at 4 just fits and one at 1 need not be aligned, but one at 5 would reach byte 9. INT_MAX
  // is there because adding the word's size to it overflows. Each value is read before the next
  // write, so it does no harm that the words at 1 and 4 overlap.
  const std::pair<int, uint32_t> kept[] = {{-21, 5}, {-20, 5}, {-8, 5}, {4, 5},      {1, 5},
                                           {5, 0},   {-6, 0},  {-1, 0}, {INT_MAX, 0}};
  for (const auto& [index, value] : kept) {
    User("SetWindowLongA", hwnd, index, 5);
    EXPECT_EQ(User("GetWindowLongA", hwnd, index), value) << index;
  }
  User("ShowWindow", hwnd, 5);
  // A child is shown without becoming active, so no activation or focus messages follow.
  EXPECT_EQ(Sent(), (Messages{{kWmShowWindow, 1}}));
  EXPECT_EQ(User("GetWindowLongA", hwnd, -16), kWsChild | kWsVisible);
  // The room of 4 includes the terminating zero, which leaves three letters, and the result counts
  // only those.
  EXPECT_EQ(User("GetWindowTextA", hwnd, out, 4), 3u);
  EXPECT_EQ(GStr(out), "Tit");

  // Index -4 is the window procedure. The call returns the former one, which has to remain
  // callable: through it the length of "Title" is still 5, while messages sent to the window get
  // 42.
  const uint32_t old = User("SetWindowLongA", hwnd, -4, guest.Function(4, [](Ctx&) { return 42; }));
  EXPECT_EQ(User("SendMessageA", hwnd, kWmGetTextLength, 0, 0), 42u);
  EXPECT_EQ(User("CallWindowProcA", old, hwnd, kWmGetTextLength, 0, 0), 5u);
}

TEST_F(Windows, ShowingActivatesOnce) {
  const uint32_t hwnd = Create();
  // 4 shows without activating. The result of ShowWindow tells whether the window was visible
  // before, not whether the call worked.
  EXPECT_EQ(User("ShowWindow", hwnd, 4), 0u);
  EXPECT_EQ(Sent(), (Messages{{kWmShowWindow, 1}}));
  EXPECT_EQ(User("ShowWindow", hwnd, 0), 1u);
  EXPECT_EQ(User("ShowWindow", hwnd, 1), 0u);
  // Only now, with command 1, do the activation messages come, and in this order: the application,
  // the window, then the focus.
  EXPECT_EQ(Sent(), (Messages{{kWmShowWindow, 0},
                              {kWmShowWindow, 1},
                              {kWmActivateApp, 1},
                              {kWmActivate, 1},
                              {kWmSetFocus}}));
  EXPECT_EQ(User("WindowFromPoint", 0, 0), hwnd);
  User("CloseWindow", hwnd);
  // A minimized window still counts as visible, which is why restoring it returns 1 below.
  EXPECT_TRUE(User("IsIconic", hwnd) && User("IsWindowVisible", hwnd));
  EXPECT_EQ(User("ShowWindow", hwnd, 9), 1u);
  EXPECT_FALSE(User("IsIconic", hwnd));
  EXPECT_EQ(Sent(), Messages{});
}

// By the task bar, say.
TEST_F(Windows, AreNoLongerIconicOnceThePlayerHasBroughtThemBack) {
  const uint32_t hwnd = Create();
  SetExclusiveMode(hwnd, 640, 480);
  User("ShowWindow", hwnd, 1);
  for (const bool active : {false, true}) {
    User("CloseWindow", hwnd);
    // The first round takes the focus away as a host normally does on minimizing. The second
    // leaves that event out, so the return must be noticed even if the window never stopped being
    // active.
    if (!active) Give(hwnd, {.type = SDL_EVENT_WINDOW_FOCUS_LOST});
    EXPECT_TRUE(User("IsIconic", hwnd));
    Give(hwnd, {.type = SDL_EVENT_WINDOW_FOCUS_GAINED});
    EXPECT_FALSE(User("IsIconic", hwnd));
  }
}

TEST_F(Windows, MovingTellsWhatHasChanged) {
  const uint32_t hwnd = Create(kFramed, {100, 50}, {640, 480});
  User("ClientToScreen", hwnd, out);
  // The client area begins 4 to the right of the window's corner and 23 below it: 100 + 4 and 50 +
  // 23.
  EXPECT_EQ(Rd<Point>(out), (Point{104, 73}));
  // The result packs the shift that was applied, as two signed 16-bit halves: -73 (0xFFB7) for y
  // above -104 (0xFF98) for x.
  EXPECT_EQ(User("MapWindowPoints", 0, hwnd, out, 1), 0xFFB7FF98);
  EXPECT_EQ(Rd<Point>(out), Point{});
  User("MoveWindow", hwnd, 100, 50, 640, 480, 1);
  // Flags 0x43 mean no size, no move, show. The numbers 1 to 4 must therefore be ignored, and the
  // window becomes visible without a message.
  User("SetWindowPos", hwnd, 0, 1, 2, 3, 4, 0x43);
  EXPECT_EQ(Sent(), Messages{});
  EXPECT_TRUE(User("IsWindowVisible", hwnd));
  User("MoveWindow", hwnd, -1, 2, 308, 527, 1);
  // The size is that of the client area, 308 - 8 by 527 - 27, with the height in the upper half.
  // 0x2FFFF is y 2 above x -1.
  EXPECT_EQ(Sent(), (Messages{{kWmSize, 0, 500 << 16 | 300}, {kWmMove, 0, 0x2FFFF}}));
  EXPECT_EQ(HostSize(hwnd), (Size{300, 500}));

  // Sums of position and size overflow an int here. The host's window must stay within a bound
  // whatever the guest asks for.
  User("MoveWindow", hwnd, INT_MAX, INT_MIN, INT_MAX, INT_MIN, 1);
  EXPECT_EQ(User("GetWindowRect", hwnd, out), 1u);
  EXPECT_LE(HostSize(hwnd).w, 16384);
}

TEST_F(Windows, AnAdjustedRectangleGivesTheClientAreaThatWasAskedFor) {
  // Outer rectangles for the client area 100, 50 to 732, 503. A sizing border takes 4 on each
  // side, another border 3, and a caption 19 more at the top: 50 - 4 - 19 = 27. The menu that the
  // call below announces adds nothing.
  const std::pair<uint32_t, Rect> frames[] = {{0xC40000, {96, 27, 736, 507}},
                                              {0xC00000, {97, 28, 735, 506}},
                                              {0x800000, {97, 47, 735, 506}},
                                              {0x040000, {96, 46, 736, 507}},
                                              {kPopup, {100, 50, 732, 503}}};
  for (const auto& [style, frame] : frames) {
    SCOPED_TRACE(style);
    Wr(out, Rect{100, 50, 732, 503});
    EXPECT_EQ(User("AdjustWindowRect", out, style, 1), 1u);
    EXPECT_EQ(Rd<Rect>(out), frame);
    // Creation has to subtract just what AdjustWindowRect has added, so each style must come back
    // to 632 by 453.
    const uint32_t hwnd = Create(style, {frame.left, frame.top},
                                 {frame.right - frame.left, frame.bottom - frame.top});
    EXPECT_EQ(HostSize(hwnd), (Size{632, 453}));
    // ScreenToClient takes a point, not a rectangle: 99 - 100 and 52 - 50 change the first two
    // numbers, and both sevens behind them must survive.
    Wr(out, Rect{99, 52, 7, 7});
    EXPECT_EQ(User("ScreenToClient", hwnd, out), 1u);
    EXPECT_EQ(Rd<Rect>(out), (Rect{-1, 2, 7, 7}));
  }
}

TEST_F(Windows, SettersTellWhatWasBefore) {
  const uint32_t hwnd = Create();
  // The result tells whether the window was disabled before, so the first call returns 0 and the
  // next 1.
  EXPECT_EQ(User("EnableWindow", hwnd, 0), 0u);
  EXPECT_EQ(User("IsWindowEnabled", hwnd), 0u);
  // Any nonzero value enables, also one whose low byte is zero.
  EXPECT_EQ(User("EnableWindow", hwnd, 0x100), 1u);
  EXPECT_EQ(User("IsWindowEnabled", hwnd), 1u);
  EXPECT_EQ(User("EnableWindow", hwnd + 1, 1), 0u);
  EXPECT_EQ(Sent(), Messages{});

  EXPECT_EQ(User("SetCursor", User("LoadCursorA", 0, 32512)), 0u);
  // Returns the cursor set just before, whose handle is 0x10000 plus its ID 32512 (0x7F00).
  EXPECT_EQ(User("SetCursor", 0), 0x17F00u);
  User("SetCapture", hwnd);
  User("ReleaseCapture");
  // Would return the window itself if ReleaseCapture had left it in place.
  EXPECT_EQ(User("SetCapture", hwnd), 0u);
}

TEST_F(Windows, WhatIsPutInTheForegroundIsActiveAndHasTheFocus) {
  // The second handle was never given out by a creation, yet it is taken and reported like the
  // first.
  for (const uint32_t hwnd : {Create(), 0x1234u}) {
    EXPECT_EQ(User("SetForegroundWindow", hwnd), 1u);
    EXPECT_EQ(User("GetActiveWindow"), hwnd);
    EXPECT_EQ(User("GetFocus"), hwnd);
  }
}

TEST_F(Windows, TakeTheSmallestModeWithEnoughPixelsWhenExclusive) {
  ::setenv("QV_FULLSCREEN", "exclusive", 1);
  // 640x480 has an exact match, though 1024x768 comes first in the list. For 800x600 the dense
  // 400x300 mode has just enough pixels and beats 1024x768. No mode suffices for 1280x1024, so
  // none is named.
  const std::pair<Size, std::string> cases[] = {{{640, 480}, "640x480 screen, host mode 640x480"},
                                                {{800, 600}, "800x600 screen, host mode 400x300"},
                                                {{1280, 1024}, "1280x1024 screen"}};
  for (const auto& test : cases) {
    const uint32_t hwnd = Create(kPopup | kWsVisible, {}, {320, 200});
    // The line break directly after the expected text matters: without it the last case would also
    // pass if a host mode followed.
    EXPECT_THAT(LogOf([&] { SetExclusiveMode(hwnd, test.first.w, test.first.h); }),
                HasSubstr("fullscreen for a " + test.second + "\n"));
    User("DestroyWindow", hwnd);
  }
}

TEST_F(Windows, GoFullScreenWhileTheyCoverTheDisplay) {
  const auto full = [](uint32_t hwnd) {
    return (SDL_GetWindowFlags(SdlWindowFor(hwnd)) & SDL_WINDOW_FULLSCREEN) != 0;
  };
  const uint32_t hwnd = Create(kPopup | kWsVisible);
  EXPECT_TRUE(Windowed());
  ASSERT_EQ(User("EnumDisplaySettingsA", 0, 1, out), 1u);
  EXPECT_EQ(GStr(out), "QV Display");
  // The word at 40 flags which fields are valid: depth, width, height and frequency. Their values
  // start at 104, with the display flags, here 0, before the frequency.
  EXPECT_EQ(Rd32(out + 40), 0x5C0000u);
  EXPECT_EQ((Rd<std::array<int, 5>>(out + 104)), (std::array{16, 800, 600, 0, 60}));
  EXPECT_EQ(User("EnumDisplaySettingsA", 0, 6, out), 0u);
  // Flag 2 only tests the mode. The work area is still that of the 768 lines before, less 19 for a
  // caption: 749.
  EXPECT_EQ(User("ChangeDisplaySettingsA", out, 2), 0u);
  EXPECT_EQ(User("GetSystemMetrics", 17), 749u);

  EXPECT_EQ(LogOf([&] { User("ChangeDisplaySettingsA", out, 0); }),
            "user32: window 10010 fullscreen for a 800x600 screen\n");
  EXPECT_TRUE(full(hwnd));
  EXPECT_EQ(guest.Call("gdi32.dll", "GetDeviceCaps", 0, 8), 800u);
  // Offset 108 is the width. No mode is 1000 wide, so the change is refused with -2, bad mode.
  Wr32(out + 108, 1000);
  EXPECT_EQ(User("ChangeDisplaySettingsA", out, 0), 0xFFFFFFFE);
  // Ten pixels to the right, the window no longer covers the whole display and has to leave full
  // screen.
  User("MoveWindow", hwnd, 10, 0, 800, 600, 0);
  EXPECT_FALSE(full(hwnd));
  SetExclusiveMode(hwnd, 640, 480);
  EXPECT_TRUE(full(hwnd));
  SetWindowed(true);
  EXPECT_FALSE(full(hwnd));
  // Leaving full screen gives the window the size of the guest's mode, not that of the host's
  // display.
  EXPECT_EQ(HostSize(hwnd), (Size{640, 480}));
  User("ChangeDisplaySettingsA", 0, 0);
  EXPECT_EQ(User("GetSystemMetrics", 0), 1024u);
}

TEST_F(Windows, WhatCannotBeServedEndsTheProgram) {
  const auto fatal = testing::ExitedWithCode(3);
  // Each EXPECT_EXIT runs its statement in a child process, so nothing that it initializes carries
  // over to the next. The changes to the environment between them are made in the parent and do
  // last.
  EXPECT_EXIT(GuestThread([&] { Create(); }), fatal, "SDL video requested off the main thread");
  ::setenv("QV_FULLSCREEN", "fullscreen", 1);
  EXPECT_EXIT(Windowed(), fatal, "FULLSCREEN=fullscreen: expected window, desktop or exclusive");
  // Without these variables SDL can find neither a display server nor a driver named for it.
  for (const char* name : {"SDL_VIDEO_DRIVER", "DISPLAY", "WAYLAND_DISPLAY", "XDG_RUNTIME_DIR"}) {
    ::unsetenv(name);
  }
  EXPECT_EXIT(Create(), fatal,
              "SDL_Init: (No available video device|there is no display)[^\n]*\n$");
}

TEST_F(Windows, OpenWithoutTheCursorThatWasHiddenBeforeThem) {
  g_proc->game.own_cursor = false;
  // ShowCursor keeps a count and returns it: hiding takes it from 0 to -1. The cursor is visible
  // while the count is not negative, so one call with 1 brings it back.
  EXPECT_EQ(User("ShowCursor", 0), 0xFFFFFFFF);
  Create();
  EXPECT_FALSE(SDL_CursorVisible());
  EXPECT_EQ(User("ShowCursor", 1), 0u);
  EXPECT_TRUE(SDL_CursorVisible());
}

TEST_F(Windows, OtherThreadsDoNotWaitForTheMainOneToChangeThem) {
  const uint32_t hwnd = Create();
  const std::string log = LogOf([&] {
    // The returned jthread is a temporary and joins at the end of this statement. Both calls must
    // therefore finish while the main thread pumps nothing, or the test would hang here.
    GuestThread([&] {
      User("SetWindowTextA", hwnd, "Later");
      User("MoveWindow", hwnd, 0, 0, 320, 200, 0);
    });
  });
  EXPECT_THAT(log, HasSubstr("SendMessage 5 to hwnd 10010 owned by thread 100 from thread 104"));
  // The host's window changes only when the main thread pumps its events, since SDL's video calls
  // belong to that thread.
  EXPECT_STREQ(SDL_GetWindowTitle(SdlWindowFor(hwnd)), "Title");
  PumpHostEvents();
  EXPECT_STREQ(SDL_GetWindowTitle(SdlWindowFor(hwnd)), "Later");
  EXPECT_EQ(HostSize(hwnd), (Size{320, 200}));
}

TEST_F(Windows, OtherThreadsGetOneEvenWhenTheMainOneWaitsForThem) {
  // Video has to be started on the main thread, as a request from another one ends the program.
  EnsureSdlVideo();
  std::atomic<uint32_t> hwnd = 0;
  {
    const std::jthread served = GuestThread([&] { hwnd = Create(); });
    // Here the main thread pumps while it waits, so it can serve the creation as it happens.
    EXPECT_TRUE(WaitUntil([&] { return PumpHostEvents(), hwnd != 0; }));
  }
  // Here it sits in join() and serves nothing. Creation must return a handle all the same, and the
  // host's window follows with the next pump.
  GuestThread([&] {
    hwnd = Create();
    SDL_CleanupTLS();  // what SDL keeps for a thread that has called it
  }).join();
  PumpHostEvents();
  int host_windows = 0;
  SDL_free(SDL_GetWindows(&host_windows));
  EXPECT_EQ(host_windows, 2);
  EXPECT_NE(SdlWindowFor(hwnd), nullptr);
}

TEST_F(Windows, AnEditControlEditsItsSelection) {
  const uint32_t edit = Create(kWsChild, {}, {}, "EDIT");
  const auto send = [&](uint32_t msg, auto wparam, auto lparam) {
    return User("SendMessageA", edit, msg, wparam, lparam);
  };
  const auto text = [&] { return send(kWmGetText, 100, out), GStr(out); };
  send(kWmSetText, 0, "abc");
  // Selects "b", which the next message replaces by "XY". The caret then stands behind the new
  // text, at 3, and the selection is empty: 3 in both halves.
  send(0xB1, 1, 2);
  send(0xC2, 0, "XY");
  EXPECT_EQ(text(), "aXYc");
  EXPECT_EQ(send(0xB0, 0, 0), 0x30003u);
  send(kWmSetText, 0, "bcde");
  // The letter lands in front of the new text, so the caret position 3 from before was not kept.
  send(kWmChar, 'a', 0);
  EXPECT_EQ(text(), "abcde");
  // The ends come out of order and beyond the text. They are reported sorted and clipped to its
  // length: from 1 to 5.
  send(0xB1, 9, 1);
  EXPECT_EQ(send(0xB0, 0, 0), 0x50001u);
  // A start of -1 drops the selection. With the limit of 5 set next, backspace removes "e", the
  // tab is ignored, "x" fills the text up again and "y" finds no room.
  send(0xB1, -1, 0);
  send(0xC5, 5, 0);
  for (const char c : {'\b', '\t', 'x', 'y'}) send(kWmChar, c, 0);
  EXPECT_EQ(text(), "abcdx");
  User("SetWindowTextA", edit, "z");
  send(kWmChar, '\b', 0);
  send(kWmChar, '\b', 0);
  EXPECT_EQ(text(), "");
}

TEST_F(Windows, TheGamesLogWindowWritesToOurs) {
  // 0x804 makes the control read-only and multi-line, the style by which a log is told from a
  // field to type in.
  const uint32_t log = Create(kWsChild | 0x804, {}, {}, "edit");
  testing::internal::CaptureStdout();
  User("SendMessageA", log, 0xC2, 0, "one\r\ntwo\rthree\n");
  // A typed key must not reach the output, as the control is read-only. Once 0xCF has lifted that,
  // inserted text is no longer written out either.
  User("SendMessageA", log, kWmChar, '\r', 0);
  User("SendMessageA", log, 0xCF, 0, 0);
  User("SendMessageA", log, 0xC2, 0, "unseen");
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "one\ntwo\nthree\n");
  EXPECT_EQ(User("SendMessageA", log, 0xBA, 0, 0), 3u);
}

TEST_F(Windows, ButtonsAndPicturesKeepTheirState) {
  const uint32_t button = Create(kWsChild, {}, {}, "button"),
                 picture = Create(kWsChild, {}, {}, "static");
  User("SendMessageA", button, 0xF1, 1, 0);
  EXPECT_EQ(User("SendMessageA", button, 0xF0, 0, 0), 1u);
  User("SendMessageA", picture, 0x172, 0, 8);
  // Setting an icon returns the picture it replaces. That is the 8 set through the other message,
  // so both share one place.
  EXPECT_EQ(User("SendMessageA", picture, 0x170, 9, 0), 8u);
  EXPECT_EQ(User("SendMessageA", picture, kWmNcHitTest, 0, 0), 1u);
  EXPECT_EQ(LogOf([&] {
              // Sent twice, but warned about once: a game that repeats a message must not flood
              // the log.
              for (int i = 0; i < 2; ++i) User("SendMessageA", button, 0xF5, 0, 0);
            }),
            "warning: button control: message 00F5 not modelled, returning 0\n");
}

}  // namespace
}  // namespace recomp::hle::user32
