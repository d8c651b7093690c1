// What the message loop costs, on the display that the environment names.
#include <SDL3/SDL_events.h>
#include <benchmark/benchmark.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "count_allocations.h"
#include "hle/user32/constants.h"
#include "hle/user32/host.h"
#include "hle/user32/made_up_events.h"
#include "runtime/guest_process.h"

namespace recomp::hle::user32 {
namespace {

using std::chrono::steady_clock;

// A shown window whose queue is empty.
struct Loop {
  Loop() {
    while (guest.Call(peek, message, 0, 0, 0, 1)) {
    }
  }
  ~Loop() { guest.Call("user32.dll", "DestroyWindow", hwnd); }

  GuestProcess guest;
  const gaddr peek = ThunkFor("user32.dll", "PeekMessageA");
  const gaddr get = ThunkFor("user32.dll", "GetMessageA");
  const uint32_t message = guest.Alloc(28);
  const uint32_t hwnd = guest.Call("user32.dll", "CreateWindowExA", 0, "static", "", kWsVisible, 0,
                                   0, 640, 480, 0, 0, 0, 0);
};

// An import that does nothing, with as many arguments.
void EmptyCall(benchmark::State& state) {
  GuestProcess guest;
  const gaddr nothing = ThunkFor("user32.dll", "DrawTextA");
  for (auto _ : state) guest.Call(nothing, 0, 0, 0, 0, 0);
}
BENCHMARK(EmptyCall);

void PeekAtEmptyQueue(benchmark::State& state) {
  Loop loop;
  int64_t allocations = 0;
  for (auto _ : state) {
    const int64_t before = test::t_allocations;
    const bool found = loop.guest.Call(loop.peek, loop.message, 0, 0, 0, 1);
    if (!found) allocations += test::t_allocations - before;
  }
  state.counters["allocations"] = static_cast<double>(allocations);
}
BENCHMARK(PeekAtEmptyQueue);

// GetMessageA waits about a second for a key. The processor's time over the real one is the idle
// loop's share; the counter tells how long the key took.
void IdleUntilAKey(benchmark::State& state) {
  Loop loop;
  const SDL_WindowID window = SDL_GetWindowID(SdlWindowFor(loop.hwnd));
  std::chrono::duration<double, std::milli> delay{};
  for (auto _ : state) {
    std::atomic<steady_clock::time_point> pressed;
    const std::jthread player([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(1005));
      SDL_Event key = InWindow(KeyEvent(SDL_SCANCODE_A, true), window);
      pressed = steady_clock::now();
      SDL_PushEvent(&key);
    });
    loop.guest.Call(loop.get, loop.message, 0, kWmKeyDown, kWmKeyDown);
    delay += steady_clock::now() - pressed.load();
  }
  state.counters["key_ms"] = {delay.count(), benchmark::Counter::kAvgIterations};
}
BENCHMARK(IdleUntilAKey)->Iterations(3)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

// What it costs this machine merely to wake up as often. In a virtual one that is most of the
// above.
void WakeUpForNothing(benchmark::State& state) {
  for (auto _ : state) {
    for (int i = 0; i < 100; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
}
BENCHMARK(WakeUpForNothing)->Iterations(3)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace recomp::hle::user32
