// What the kernel functions cost that a game calls all the time, next to one that does nothing.
#include <benchmark/benchmark.h>

#include <ranges>
#include <vector>

#include "runtime/guest_process.h"

namespace recomp {
namespace {

// Times kernel functions as guest code calls them, with this empty import as the yardstick for the
// bare way in and out. CallImports builds the guest's stack by hand and dispatches straight to the
// import, which suits the short functions. The event benchmarks go through guest.Kernel instead,
// so its cost is part of their figures. The last one passes control between two threads by means
// of events while four others sleep.
uint64_t hle_Nothing(Ctx&) {
  return 0;
}
// The count of 1 agrees with the single argument that the benchmark pushes.
const hle::Registrar r_Nothing("test.dll", "Nothing", 1, hle_Nothing);

// Calls imports one after the other, each with the same arguments, as translated code does.
void CallImports(benchmark::State& state, GuestProcess& guest,
                 std::initializer_list<uint32_t> arguments, std::initializer_list<gaddr> imports) {
  Ctx& c = guest.ctx();
  const auto push = [&c](uint32_t value) { Wr32(c.esp -= 4, value); };
  const hle::DepthScope guest_code(0);
  for (auto _ : state) {
    for (const gaddr import : imports) {
      // Arguments go on the stack last one first, as stdcall wants, so the first ends up next to
      // the return address that is pushed after them.
      for (const uint32_t argument : std::views::reverse(arguments)) push(argument);
      push(0x401234);
      // Nothing here restores esp: the import has to take off the return address and its
      // arguments, or the stack would creep downwards with each iteration.
      Dispatch(c, import, 0x401230);
    }
  }
}

gaddr Kernel32(const char* name) {
  return hle::ThunkFor("kernel32.dll", name);
}

void Nothing(benchmark::State& state) {
  GuestProcess guest;
  CallImports(state, guest, {0}, {hle::ThunkFor("test.dll", "Nothing")});
}
BENCHMARK(Nothing);

void EnterAndLeaveCriticalSection(benchmark::State& state) {
  GuestProcess guest;
  // A CRITICAL_SECTION has 24 bytes in 32-bit Windows. One thread both enters and leaves, so the
  // section is never contended.
  const uint32_t section = guest.Alloc(24);
  guest.Kernel("InitializeCriticalSection", section);
  CallImports(state, guest, {section},
              {Kernel32("EnterCriticalSection"), Kernel32("LeaveCriticalSection")});
}
BENCHMARK(EnterAndLeaveCriticalSection);

void TlsGetValue(benchmark::State& state) {
  GuestProcess guest;
  CallImports(state, guest, {0}, {Kernel32("TlsGetValue")});
}
BENCHMARK(TlsGetValue);

void GetTickCount(benchmark::State& state) {
  GuestProcess guest;
  CallImports(state, guest, {}, {Kernel32("GetTickCount")});
}
BENCHMARK(GetTickCount);

void SetEventAndWait(benchmark::State& state) {
  GuestProcess guest;
  // An auto-reset event, initially unset. The wait consumes the signal, so each iteration starts
  // from the same state, and its timeout of 0 never matters.
  const uint32_t event = guest.Kernel("CreateEventA", 0, 0, 0, 0);
  for (auto _ : state) {
    guest.Kernel("SetEvent", event);
    guest.Kernel("WaitForSingleObject", event, 0);
  }
}
BENCHMARK(SetEventAndWait);

// To another thread and back, while more threads wait for something else.
void PassControlBetweenThreads(benchmark::State& state) {
  GuestProcess guest;
  const auto wait = [&guest](uint32_t handle) {
    return guest.Kernel("WaitForSingleObject", handle, 0xFFFFFFFF);
  };
  const uint32_t there = guest.Kernel("CreateEventA", 0, 0, 0, 0);
  const uint32_t back = guest.Kernel("CreateEventA", 0, 0, 0, 0);
  // This one is manual-reset, so that setting it once releases all five threads.
  const uint32_t end = guest.Kernel("CreateEventA", 0, 1, 0, 0);
  const uint32_t there_or_end = guest.Words({there, end});
  const gaddr idle = guest.Function(1, [&](Ctx&) { return wait(end); });
  const gaddr answer = guest.Function(1, [&](Ctx&) {
    // The result is the index of the event that was set: 0 is `there` and gets an answer, 1 is
    // `end` and leaves the loop.
    while (guest.Kernel("WaitForMultipleObjects", 2, there_or_end, 0, 0xFFFFFFFF) == 0) {
      guest.Kernel("SetEvent", back);
    }
    return 0;
  });
  std::vector<uint32_t> threads;
  for (const gaddr entry : {answer, idle, idle, idle, idle}) {
    threads.push_back(guest.Kernel("CreateThread", 0, 0, entry, 0, 0, 0));
  }
  for (auto _ : state) {
    guest.Kernel("SetEvent", there);
    wait(back);
  }
  guest.Kernel("SetEvent", end);
  // The threads run lambdas that refer to locals of this function, so they must have finished
  // before it returns.
  for (const uint32_t thread : threads) wait(thread);
}
BENCHMARK(PassControlBetweenThreads)->UseRealTime();

}  // namespace
}  // namespace recomp
