// The audio thread must not wait for the heap's lock, which any thread of the game may hold. This
// counts what our code allocates; FFmpeg, while it decodes an MP3, goes to the heap its own way.
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>

#include "audio/decoders.h"
#include "audio/eax.h"
#include "count_allocations.h"
#include "media.h"
#include "voices.h"

namespace recomp::audio {
namespace {

TEST(Mixer, AllocatesNothingWhileItMixes) {
  Stage stage;
  stage.PlayCrowd(32);
  // Both files loop several times, and the queue runs dry.
  for (const char* format : {"-f wav", "-f mp3"}) {
    std::string err;
    Voice& voice = stage.Play({});
    voice.src = MakeSource(std::make_shared<const test::File>(test::Encode(format, 0.2)), &err);
    voice.loops = 0;
  }
  auto queue = std::make_unique<QueueSource>(1, 48000);
  queue->Push(Sine(0.01, 5000).data(), 5000);
  stage.Play({}).src = std::move(queue);

  Signal out(2 * kChunk);
  ASSERT_GT(std::exchange(test::t_allocations, 0), 0);
  for (uint32_t chunk = 0; chunk < 60; ++chunk) {
    stage.mixer.SetReverb(0, eax::ToReverb(eax::Preset(chunk), 3));
    stage.mixer.Mix(out.data(), chunk ? kChunk : 1);
  }
  EXPECT_EQ(test::t_allocations, 0);
  for (const Voice& voice : stage.voices) EXPECT_EQ(voice.state, Voice::State::Playing);
}

}  // namespace
}  // namespace recomp::audio
