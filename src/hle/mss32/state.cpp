/*
 * Hands out handles for samples, chooses the gain law of a voice and owns the one state that the
 * calls share. Handles are guest blocks, taken from the released ones before the heap is asked.
 * LockedState reaches the same object through S(), with the audio lock held around it.
 */
#include "hle/mss32/state.h"

#include <cstring>

#include "runtime/memory/heaps.h"

namespace recomp::hle::miles {
namespace {

constexpr uint32_t kBlockSize = 32;

}  // namespace

Voice::Miles State::MilesOf(Prov prov) const {
  return float_api && prov == Prov::kFast2D ? Voice::Miles::k65 : Voice::Miles::k61;
}

uint32_t State::NewBlock() {
  if (free_blocks.empty()) return static_cast<uint32_t>(HeapAllocProcess(kBlockSize, true));
  const uint32_t block = free_blocks.back();
  free_blocks.pop_back();
  // A released block may still carry what was written to it, and a handle's block starts out
  // zeroed.
  std::memset(GPtr(block), 0, kBlockSize);
  return block;
}

uint32_t State::NewSample(bool is3d, Prov prov) {
  const uint32_t handle = NewBlock();
  // A failed allocation leaves no sample behind under handle 0.
  if (handle != 0) samples.try_emplace(handle, handle, is3d, prov);
  return handle;
}

void State::ApplyEaxAll() {
  for (auto& [handle, sample] : samples) {
    if (sample.is3d) sample.ApplyEax();
  }
}

State* LockedState::operator->() const {
  return &S();
}

State& S() {
  static State& state = *new State;  // the service thread uses it to the very end
  return state;
}

}  // namespace recomp::hle::miles
