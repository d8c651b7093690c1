/*
 * Runs Reverb alone, on interleaved stereo, and checks it in two ways. Against a separate plain
 * implementation it must give the same signal, even when the room changes on the way; and by
 * itself it must decay in the time asked for, end in true silence, and outlive odd parameters. The
 * Render helpers feed a signal chunk by chunk, and Words writes a room as text for the other
 * program. Each reverb is opened at a rate before it gets a room.
 */
#include "audio/reverb.h"

#include <gtest/gtest.h>

#include "audio/eax.h"
#include "base/format.h"
#include "measures.h"

namespace recomp::audio {
namespace {

ReverbParams Room(uint32_t preset) {
  return eax::ToReverb(eax::Preset(preset), 3);
}

// `before_chunk` gets each chunk's first frame.
Signal Render(Reverb& reverb, const Signal& send, int chunk, auto before_chunk) {
  Signal out(send.size());
  const int frames = static_cast<int>(send.size() / 2);
  for (int done = 0; done < frames; done += chunk) {
    // Comes before the chunk is rendered, so a room set here holds from exactly this frame on.
    before_chunk(done);
    const float* bus = &send[2 * done];
    // The last chunk may be shorter than the rest.
    reverb.Render(&bus, &out[2 * done], std::min(chunk, frames - done));
  }
  return out;
}

Signal Render(Reverb& reverb, const Signal& send) {
  return Render(reverb, send, kChunk, [](int) {});
}

Signal Impulse(int frames) {
  Signal signal(2 * frames);
  signal[0] = signal[1] = 1;
  return signal;
}

// The order of the values is a contract with the program that reads them, so a new parameter has
// to be added on both sides. The leading space makes each room a separate argument, with commas
// inside it, and 17 digits carry a float over without loss. The one flag goes last as 1 or 0.
std::string Words(const ReverbParams& p) {
  std::string words;
  for (const float value : {p.size,
                            p.gain,
                            p.gain_lf,
                            p.decay_time,
                            p.decay_hf_ratio,
                            p.decay_lf_ratio,
                            p.reflections_gain,
                            p.reflections_delay,
                            p.reflections_pan[0],
                            p.late_reverb_gain,
                            p.late_reverb_delay,
                            p.late_reverb_pan[0],
                            p.diffusion,
                            p.echo_time,
                            p.echo_depth,
                            p.modulation_time,
                            p.modulation_depth,
                            p.air_absorption_gain_hf,
                            p.hf_reference,
                            p.lf_reference,
                            p.decay_hf_limit ? 1.f : 0.f}) {
    words += FormatText("%s%.17g", words.empty() ? " " : ",", value);
  }
  return words;
}

// The two pans differ in side and size, so swapped channels would show. The high reference of
// 30000 Hz lies above half of the rates it is used with.
constexpr ReverbParams kLopsided = {.size = 0.1f,
                                    .gain_lf = 0.3f,
                                    .decay_time = 3,
                                    .decay_hf_ratio = 2,
                                    .decay_lf_ratio = 0.4f,
                                    .reflections_gain = 1,
                                    .reflections_pan = {-0.5f},
                                    .late_reverb_pan = {0.7f},
                                    .diffusion = 0,
                                    .echo_time = 0.01f,
                                    .echo_depth = 0.6f,
                                    .modulation_time = 0.05f,
                                    .modulation_depth = 0.8f,
                                    .air_absorption_gain_hf = 0.98f,
                                    .hf_reference = 30000,
                                    .lf_reference = 400};
// Its last tap is the latest that there can be.
constexpr ReverbParams kFarthest = {
    .decay_lf_ratio = 2, .reflections_delay = 1, .late_reverb_delay = 1, .diffusion = 0.001f};

struct Change {
  const char* name;
  int rate;
  ReverbParams before, after;
};
class ReverbAgainstPlain : public testing::TestWithParam<Change> {};

// Both programs get the same noise, chunk length and frame of change, then have to agree to within
// -80 dB.
TEST_P(ReverbAgainstPlain, SoundsTheSameThroughAChangeOfRoom) {
  // kChangeAt has to be a multiple of kChunkFrames: the callback sees only 0, 1000, 2000 and so
  // on, and the change would never come at 3500.
  constexpr int kChunkFrames = 1000, kChangeAt = 3000, kFrames = 12000;
  const auto& [name, rate, before, after] = GetParam();
  // Sound goes in for 4000 frames, so the room changes while it still does, and 8000 frames of
  // tail follow.
  const Signal send = Noise(2 * 4000, 2 * kFrames);
  Reverb reverb;
  reverb.Open(rate);
  const Signal out = Render(reverb, send, kChunkFrames, [&](int frame) {
    if (frame == 0 || frame == kChangeAt)
      reverb.Set(0, frame ? GetParam().after : GetParam().before);
  });
  EXPECT_TRUE(PlainReverbAgrees(
      FormatText("room %d %d %d", rate, kChunkFrames, kChangeAt) + Words(before) + Words(after),
      send, out));
}

INSTANTIATE_TEST_SUITE_P(, ReverbAgainstPlain,
                         testing::Values(Change{"Default", 48000, {}, Room(3)},
                                         Change{"Echoes", 22050, Room(14), Room(24)},
                                         Change{"Modulated", 44100, Room(22), Room(25)},
                                         Change{"Lopsided", 22050, kLopsided, kLopsided},
                                         Change{"Farthest", 7440, kFarthest, kFarthest}),
                         [](const auto& info) { return info.param.name; });

TEST(Reverb, DecaysInTheTimeThatTheRoomGives) {
  constexpr int kRate = 22050;
  for (const ReverbParams& room : {ReverbParams{.size = 1, .decay_time = 0.5f},
                                   {.decay_time = 1.49f},
                                   {.decay_time = 4, .diffusion = 0.3f}}) {
    // With the highs decaying like the rest and no limit on them, one slope describes the
    // response, which DecaySeconds relies on. The response lasts 1.5 decay times, a fall of 90 dB,
    // so what is cut off hardly touches the stretch down to -40 dB.
    ReverbParams even = room;
    even.decay_hf_ratio = 1;
    even.decay_hf_limit = false;
    Reverb reverb;
    reverb.Open(kRate);
    reverb.Set(0, even);
    const Signal response =
        Render(reverb, Impulse(static_cast<int>(1.5 * room.decay_time * kRate)));
    // Left and right both count as values, hence twice the rate.
    EXPECT_NEAR(DecaySeconds(response, 2 * kRate), room.decay_time, 0.05 * room.decay_time);
  }
}

TEST(Reverb, FallsSilentOnlyAfterItsLatestSound) {
  constexpr int kRate = 8000;
  Reverb reverb;
  reverb.Open(kRate);
  reverb.Set(0, {.decay_time = 0.2f,
                 .reflections_gain = 0,
                 .reflections_delay = 0.3f,
                 .late_reverb_delay = 0.1f});
  const Signal response = Render(reverb, Impulse(2 * kRate));
  // The late reverb's delay is added to that of the reflections: 0.3 s + 0.1 s is frame 3200 at
  // 8000 Hz. The first sound is that frame's right value, hence the 1.
  EXPECT_EQ(std::ranges::find_if(response, [](float x) { return x != 0; }) - response.begin(),
            2 * 3200 + 1);
  // The last half second, as there are two values to a frame. It begins 1.1 s after the first
  // sound, over five decay times, and must hold exact zeros, not just small numbers.
  const auto end = std::span(response).last(kRate);
  EXPECT_EQ(std::ranges::count(end, 0.0f), kRate);
}

TEST(Reverb, RecoversFromAnyParameter) {
  using P = ReverbParams;
  // Pointers to members let one loop spoil one field at a time. The pans, being arrays, and the
  // flag are not among them.
  for (float P::*field :
       {&P::size, &P::gain, &P::gain_lf, &P::decay_time, &P::decay_hf_ratio, &P::decay_lf_ratio,
        &P::reflections_gain, &P::reflections_delay, &P::late_reverb_gain, &P::late_reverb_delay,
        &P::diffusion, &P::echo_time, &P::echo_depth, &P::modulation_time, &P::modulation_depth,
        &P::air_absorption_gain_hf, &P::hf_reference, &P::lf_reference}) {
    for (const float value : {NAN, INFINITY, -1.0f, 0.0f, 3e38f}) {
      Reverb reverb;
      reverb.Open(4000);
      P room = kLopsided;
      room.*field = value;
      // The default room follows on the same reverb, so anything the odd value left in the delay
      // lines has to be dealt with too.
      for (const P& params : {room, P{}}) {
        reverb.Set(0, params);
        const double energy = Energy(Render(reverb, Noise(5000, 5000)));
        ASSERT_TRUE(std::isfinite(energy)) << Words(room);
      }
      // A reverb that had gone silent for good would pass the check for finite numbers but fail
      // here.
      EXPECT_GT(Energy(Render(reverb, Noise(1000, 1000))), 0) << Words(room);
    }
  }
}

}  // namespace
}  // namespace recomp::audio
