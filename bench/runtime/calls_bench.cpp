// What it costs when guest code calls through a pointer, calls an import, and faults.
#include <benchmark/benchmark.h>

#include "runtime/guarded_call.h"
#include "runtime/guest_process.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

using namespace test;

constexpr uint32_t kLeaf = 0x402000;
constexpr uint32_t kNothing = 0x60000000;

uint64_t hle_Nothing(Ctx&) {
  return 0;
}
const hle::Registrar r_Nothing("test.dll", "Nothing", 0, hle_Nothing);

void f_00402000(Ctx& c) {
  c.esp += 4;
}

void CallRepeatedly(benchmark::State& state, Ctx& c, gaddr target) {
  const hle::DepthScope guest_code(0);
  for (auto _ : state) {
    c.esp -= 4;
    Wr32(c.esp, 0x401234);
    Dispatch(c, target, 0x401230);
  }
}

void IndirectCall(benchmark::State& state) {
  GuestProcess guest({{kLeaf, f_00402000}});
  CallRepeatedly(state, guest.ctx(), kLeaf);
}
BENCHMARK(IndirectCall);

void ImportedCall(benchmark::State& state) {
  GuestProcess guest;
  CallRepeatedly(state, guest.ctx(), hle::ThunkFor("test.dll", "Nothing"));
}
BENCHMARK(ImportedCall);

void FaultThatAFrameCatches(benchmark::State& state) {
  GuestProcess guest({kGuardedCallFunctions.begin(), kGuardedCallFunctions.end()});
  const gaddr handler =
      guest.Function(0, [](Ctx& c) -> uint32_t { ContinueInHandlerBlock(c, hle::Arg32(c, 1)); });
  for (auto _ : state) guest.Call(kGuarded, kRead, kNothing, handler);
}
BENCHMARK(FaultThatAFrameCatches);

// The handler opens the page, the access runs again, and the page is closed for the next round.
void FaultThatAHandlerServes(benchmark::State& state) {
  GuestProcess guest({kGuardedCallFunctions.begin(), kGuardedCallFunctions.end()});
  const gaddr handler = guest.Function(0, [](Ctx&) -> uint32_t {
    g_proc->mem.Commit(kNothing, kGuestPage, Prot::RW);
    return 0;
  });
  for (auto _ : state) {
    guest.Call(kGuarded, kRead, kNothing, handler);
    g_proc->mem.Decommit(kNothing, kGuestPage, false);
  }
}
BENCHMARK(FaultThatAHandlerServes);

}  // namespace
}  // namespace recomp
