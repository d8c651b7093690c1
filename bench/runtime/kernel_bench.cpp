// What the kernel functions cost that a game calls all the time, next to one that does nothing.
#include <benchmark/benchmark.h>

#include "runtime/guest_process.h"

namespace recomp {
namespace {

// Times single kernel imports, with an import that returns at once as the measure of the bare
// call. CallImports plays the guest caller: it lays out the guest stack and dispatches to each
// import in turn. Each benchmark starts a guest process of its own.
uint64_t hle_Nothing(Ctx&) {
  return 0;
}
const hle::Registrar r_Nothing("test.dll", "Nothing", 1, hle_Nothing);

// Calls imports one after the other, each with the same argument, as translated code does.
void CallImports(benchmark::State& state, GuestProcess& guest, uint32_t argument,
                 std::initializer_list<gaddr> imports) {
  Ctx& c = guest.ctx();
  const hle::DepthScope guest_code(0);
  for (auto _ : state) {
    for (const gaddr import : imports) {
      // Four bytes for the argument and four for the return address below it. Nothing here raises
      // esp again, so each import has to take exactly one argument and pop both.
      c.esp -= 8;
      Wr32(c.esp + 4, argument);
      Wr32(c.esp, 0x401234);
      Dispatch(c, import, 0x401230);
    }
  }
}

gaddr Kernel32(const char* name) {
  return hle::ThunkFor("kernel32.dll", name);
}

void Nothing(benchmark::State& state) {
  GuestProcess guest;
  CallImports(state, guest, 0, {hle::ThunkFor("test.dll", "Nothing")});
}
BENCHMARK(Nothing);

void EnterAndLeaveCriticalSection(benchmark::State& state) {
  GuestProcess guest;
  const uint32_t section = guest.Alloc(24);
  guest.Kernel("InitializeCriticalSection", section);
  // One round is two calls, so compare it with twice the time of Nothing.
  CallImports(state, guest, section,
              {Kernel32("EnterCriticalSection"), Kernel32("LeaveCriticalSection")});
}
BENCHMARK(EnterAndLeaveCriticalSection);

void TlsGetValue(benchmark::State& state) {
  GuestProcess guest;
  CallImports(state, guest, 0, {Kernel32("TlsGetValue")});
}
BENCHMARK(TlsGetValue);

void GetTickCount(benchmark::State& state) {
  GuestProcess guest;
  Ctx& c = guest.ctx();
  const gaddr import = Kernel32("GetTickCount");
  const hle::DepthScope guest_code(0);
  for (auto _ : state) {
    // Without an argument only the return address is pushed, hence a loop of its own.
    c.esp -= 4;
    Wr32(c.esp, 0x401234);
    Dispatch(c, import, 0x401230);
  }
}
BENCHMARK(GetTickCount);

void SetEventAndWait(benchmark::State& state) {
  GuestProcess guest;
  // The second 0 makes an event that resets itself: each wait succeeds at once and leaves it unset
  // for the next round.
  const uint32_t event = guest.Kernel("CreateEventA", 0, 0, 0, 0);
  for (auto _ : state) {
    guest.Kernel("SetEvent", event);
    guest.Kernel("WaitForSingleObject", event, 0);
  }
}
BENCHMARK(SetEventAndWait);

}  // namespace
}  // namespace recomp
