// The message loop, and its order against a model.
#include <algorithm>
#include <map>
#include <random>
#include <tuple>

#include "hle/user32/fixture.h"

namespace recomp::hle::user32 {
namespace {

using MessageLoop = Windows;

// Shared by the model and the guest's clock. It has 64 bits, so the model's times go on rising
// where the guest's 32 bits wrap.
uint64_t g_now = 0;

// All that waits is one list, in which the entry of the lowest rank comes first.
class Model {
 public:
  // The order of these names is the rank: Take sorts by kind first.
  enum Kind { kPosted, kQuit, kPaint, kTimer };
  struct Entry {
    Kind kind;
    uint64_t order;
    uint32_t hwnd;
    Seen message;
    uint64_t due = 0, period = 0;
  };

  // A window that is not in the map counts as hidden, and its paint entry waits until it is shown.
  std::map<uint32_t, bool> visible;

  // Posted messages pile up, while a window has one paint entry and one timer per id, and there is
  // one quit. A newer entry replaces the old one but keeps its place in the order. Paint entries
  // are ordered by handle, not by age.
  void Add(Entry entry) {
    entry.order = entry.kind == kPaint ? entry.hwnd : ++count_;
    const auto same = std::ranges::find_if(entries_, [&](const Entry& e) {
      return e.kind == entry.kind && e.kind != kPosted && e.hwnd == entry.hwnd &&
             (e.kind != kTimer || e.message.wparam == entry.message.wparam);
    });
    if (same == entries_.end()) return entries_.push_back(entry);
    entry.order = same->order;
    *same = entry;
  }

  bool Kill(uint32_t hwnd, uint32_t id) {
    return std::erase_if(entries_, [&](const Entry& e) {
      return e.kind == kTimer && e.hwnd == hwnd && e.message.wparam == id;
    });
  }

  // Quit passes any filter of window or range. A range of 0 to 0 lets everything through, and so
  // does window 0; only timers have a due time above 0.
  std::optional<Entry> Take(uint32_t hwnd, uint32_t lo, uint32_t hi, bool remove) {
    std::ranges::sort(entries_, {}, [](const Entry& e) { return std::pair(e.kind, e.order); });
    const auto first = std::ranges::find_if(entries_, [&](const Entry& e) {
      if (e.kind == kQuit) return true;
      if (e.due > g_now || (e.kind == kPaint && !visible[e.hwnd])) return false;
      return (hwnd == 0 || hwnd == e.hwnd) &&
             (lo + hi == 0 || (e.message.msg >= lo && e.message.msg <= hi));
    });
    if (first == entries_.end()) return std::nullopt;
    const Entry taken = *first;
    // A timer stays in the list and is due again one period from now, so ticks that were missed
    // are not made up for.
    if (remove && taken.kind == kTimer) first->due = g_now + taken.period;
    if (remove && taken.kind != kTimer) entries_.erase(first);
    return taken;
  }

 private:
  std::vector<Entry> entries_;
  uint64_t count_ = 0;
};

TEST_F(MessageLoop, GivesMessagesInTheModelsOrder) {
  g_now = 0xFFFFFFFF - 100'000;  // the guest's clock wraps on the way
  g_message_clock = [] { return g_now; };
  const uint32_t windows[] = {0, Create(kWsChild), Create(kWsChild), Create(kWsChild)};
  const std::pair<uint32_t, uint32_t> ranges[] = {
      {0, 0}, {0, 0}, {kWmPaint, kWmPaint}, {0x100, kWmTimer}, {0x401, 0x402}, {0, 0x400}};
  // A fixed seed, and plain remainders instead of a library's distribution, give the same steps on
  // each run, so the step printed on failure can be found again.
  std::mt19937 random(11);
  const auto below = [&](uint32_t bound) { return static_cast<uint32_t>(random() % bound); };
  Model model;
  std::map<Model::Kind, int> taken;
  for (int step = 0; step < 100'000; ++step) {
    const uint32_t any = windows[below(4)], hwnd = windows[1 + below(3)], small = below(3);
    const uint32_t number = below(200);
    // Seven of the sixteen numbers change something; the other nine look for a message.
    switch (below(16)) {
      case 0:
        User("PostMessageA", any, 0x400 + small, number, step);
        model.Add({Model::kPosted, 0, any, {0x400 + small, number, uint32_t(step)}});
        break;
      case 1:
        if (small) break;
        User("PostQuitMessage", number);
        model.Add({Model::kQuit, 0, 0, {kWmQuit, number}});
        break;
      case 2:
        User("InvalidateRect", hwnd, 0, 0);
        model.Add({Model::kPaint, 0, hwnd, {kWmPaint}});
        break;
      case 3:
        User("ShowWindow", hwnd, model.visible[hwnd] = small != 0);
        break;
      case 4: {
        User("SetTimer", hwnd, small, number, step);
        // Periods under 10 ms are raised to 10.
        const uint64_t period = std::max(number, 10u);
        model.Add(
            {Model::kTimer, 0, hwnd, {kWmTimer, small, uint32_t(step)}, g_now + period, period});
        break;
      }
      case 5:
        ASSERT_EQ(User("KillTimer", hwnd, small) != 0, model.Kill(hwnd, small));
        break;
      case 6:
        g_now += number / 2;
        break;
      default:
        const auto [lo, hi] = ranges[below(6)];
        // One time in three the message is only looked at and stays, so a look must not change the
        // order either.
        const auto ours = Peek({any, lo, hi}, small != 0);
        const auto models = model.Take(any, lo, hi, small != 0);
        ASSERT_EQ(ours.has_value(), models.has_value()) << step;
        if (!ours) break;
        ASSERT_EQ(ours->hwnd, models->hwnd) << step;
        ASSERT_EQ((Seen{ours->msg, ours->wparam, ours->lparam}), models->message) << step;
        ++taken[models->kind];
    }
  }
  // Guards against a run that proves little: each of the four kinds must have been taken, and the
  // clock must have passed 32 bits.
  EXPECT_EQ(taken.size(), 4u);
  EXPECT_GT(g_now, 0xFFFFFFFF);
}

TEST_F(MessageLoop, PaintsWhatWasInvalidatedMeanwhile) {
  const uint32_t hwnd = Create(kWsChild | kWsVisible);
  // Without width the rectangle is empty and asks for no painting.
  User("InvalidateRect", hwnd, guest.Put(Rect{5, 5, 5, 9}), 0);
  EXPECT_FALSE(Peek());
  User("InvalidateRect", hwnd, guest.Put(Rect{10, 10, 20, 20}), 0);
  User("InvalidateRect", 0, guest.Put(Rect{50, 5, 60, 15}), 0);
  EXPECT_EQ(Taken(0, 0), Messages{{kWmPaint}});
  EXPECT_EQ(User("BeginPaint", hwnd, out), hwnd | 0x40000000);
  // The two rectangles are joined into the smallest that holds both; window 0 stood for each
  // window.
  EXPECT_EQ(Rd<Rect>(out + 8), (Rect{10, 5, 60, 20}));
  User("InvalidateRect", hwnd, 0, 0);
  User("BeginPaint", hwnd, out);
  EXPECT_EQ(Rd<Rect>(out + 8), (Rect{0, 0, 800, 600}));
  // BeginPaint has taken the whole invalid area, including what was added after the first
  // BeginPaint, so no paint message is left.
  EXPECT_FALSE(Peek());
}

TEST_F(MessageLoop, AThreadsTimerCallsItsProcedure) {
  g_message_clock = [] { return g_now; };
  const gaddr procedure = guest.Function(4, [](Ctx& c) { return Arg32(c, 2) + Arg32(c, 3); });
  // Without a window the id asked for, 1, is ignored and a new one is handed out.
  EXPECT_EQ(User("SetTimer", 0, 1, 0xFFFFFFFF, procedure), 0x7F01u);
  EXPECT_EQ(User("SetTimer", 0, 1, 50, procedure), 0x7F02u);
  g_now = 0x70;
  // Timers belong to the thread that set them, so another thread sees none although one is due.
  GuestThread([&] { EXPECT_FALSE(Peek()); });
  EXPECT_EQ(User("GetMessageA", out, 0, 0, 0), 1u);
  // The procedure adds the timer's id and the time: 0x7F02 + 0x70. The first timer, with its huge
  // period, is not due.
  EXPECT_EQ(User("DispatchMessageA", out), 0x7F72u);
}

TEST_F(MessageLoop, WaitsUntilAnotherThreadPostsAndRunsTheHookMeanwhile) {
  static std::atomic<int> passes;
  SetGuestMessagePumpHook([](Ctx&) { ++passes; });
  for (const uint32_t style : {kWsChild, kPopup}) {  // without SDL's video, and with it
    const uint32_t hwnd = Create(style);
    passes = 0;
    const std::jthread poster = GuestThread([&] {
      // The message is held back until the hook has run three times, so GetMessageA has to wait
      // and call it meanwhile.
      WaitUntil([] { return passes > 2; });
      User("PostMessageA", hwnd, 0x400, 0, 0);
    });
    EXPECT_EQ(User("GetMessageA", out, 0, 0x400, 0x400), 1u);
    EXPECT_EQ(Rd32(out), hwnd);
  }
  User("PostQuitMessage", 7);
  // Quit gets through a range that does not contain it, and its code is still in wparam.
  EXPECT_EQ(User("GetMessageA", out, 0, 0x400, 0x400), 0u);
  EXPECT_EQ(Rd<Msg>(out).wparam, 7u);
}

TEST_F(MessageLoop, WaitsForObjectsOrPostedMessages) {
  const uint32_t event = guest.Kernel("CreateEventA", 0, 1, 0, 0);
  const uint32_t handles = guest.Words({event});
  User("InvalidateRect", Create(kWsChild | kWsVisible), 0, 0);
  // The waiting paint does not end the wait, whatever the mask says; 0x102 is a timeout.
  EXPECT_EQ(User("MsgWaitForMultipleObjects", 0, 0, 0, 0, 0xFF), 0x102u);
  const uint64_t start = Milliseconds();
  EXPECT_EQ(User("MsgWaitForMultipleObjects", 1, handles, 0, 20, 0xFF), 0x102u);
  EXPECT_GE(Milliseconds() - start, 20u);
  const std::jthread setter = GuestThread([&] { guest.Kernel("SetEvent", event); });
  EXPECT_EQ(User("MsgWaitForMultipleObjects", 1, handles, 0, -1, 0), 0u);
  User("PostMessageA", 0, 0x400, 0, 0);
  // The event is manual-reset and still set, yet the posted message is told first: 1 is the number
  // of handles. The mask of 0 does not keep it out.
  EXPECT_EQ(User("MsgWaitForMultipleObjects", 1, handles, 0, -1, 0), 1u);
}

}  // namespace
}  // namespace recomp::hle::user32
