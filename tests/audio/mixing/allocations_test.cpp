// The audio thread must not wait for the heap's lock, which any thread of the game may hold.
#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

#include "audio/eax.h"
#include "voices.h"

namespace {
int g_allocations = 0;
}

[[gnu::noinline]] void* operator new(size_t size) {
  ++g_allocations;
  return std::malloc(size);
}
[[gnu::noinline]] void operator delete(void* block) noexcept {
  std::free(block);
}
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept {
  std::free(block);
}

namespace recomp::audio {
namespace {

TEST(Mixer, AllocatesNothingWhileItMixes) {
  Stage stage;
  stage.PlayCrowd(32);
  Signal out(2 * kChunk);
  ASSERT_GT(std::exchange(g_allocations, 0), 0);
  for (uint32_t chunk = 0; chunk < 60; ++chunk) {
    stage.mixer.SetReverb(0, eax::ToReverb(eax::Preset(chunk), 3));
    stage.mixer.Mix(out.data(), chunk ? kChunk : 1);
  }
  EXPECT_EQ(g_allocations, 0);
}

}  // namespace
}  // namespace recomp::audio
