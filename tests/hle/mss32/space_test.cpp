/*
 * Drives the 3D half of the mss32 interface the way a guest program does, by name through `Ail`,
 * and judges it both by what the calls answer and by the sound that `Heard` and `Mix` return. Each
 * test builds its own GuestMiles, and the table-driven ones build one for each row, so handles and
 * levels start afresh. A test usually opens a provider or listener, gets a playing sample from
 * Start3D, changes one setting and then mixes. Results that are more than one word come back
 * through guest memory at `game.out`.
 */
#include <array>
#include <bit>

#include "hle/mss32/guest_miles.h"

namespace recomp::test {
namespace {

// Loads a steady wave of `frames` frames into a new sample and starts it. The wave is 16-bit mono,
// so 100 frames are 200 bytes. The default is long enough to outlast the short mixes; tests that
// need the sample to end pass a small count.
uint32_t Start3D(GuestMiles& game, uint32_t provider, size_t frames = 9999) {
  const uint32_t sample = game.Ail("allocate_3D_sample_handle", provider);
  EXPECT_EQ(game.Ail("set_3D_sample_file", sample, game.Bytes(game.Steady(frames))), 1u);
  game.Ail("start_3D_sample", sample);
  return sample;
}

TEST(Miles3D, ListsItsProviders) {
  GuestMiles game;
  std::vector<std::pair<uint32_t, std::string>> found;
  // The word at `out` is the call's own place in the list and moves on with each call, while the
  // next two receive the provider and the address of its name. An answer of 0 ends the list.
  while (game.Ail("enumerate_3D_providers", game.out, game.out + 4, game.out + 8)) {
    found.emplace_back(Rd32(game.out + 4), GStr(Rd32(game.out + 8)));
  }
  EXPECT_EQ(found, (decltype(found){{kFast2D, "Miles Fast 2D Positional Audio"},
                                    {kEax1, "Creative Labs EAX (TM)"},
                                    {kEax2, "Creative Labs EAX 2 (TM)"},
                                    {kEax3, "Creative Labs EAX 3 (TM)"}}));
  EXPECT_EQ(game.Ail("open_3D_provider", kEax3 + 1), 1u);
}

TEST(Miles3D, HearsASampleFromWhereTheListenerIs) {
  // At twice the least distance, straight to the right.
  const struct {
    const char* library;
    uint32_t provider;
    float right;
  } cases[] = {{"Version 6.1", kFast2D, 0.25f},
               {"Version 6.5", kFast2D, 0.25f},
               {"Version 6.5", kEax1, 0.25f}};
  for (const auto& [library, provider, right] : cases) {
    SCOPED_TRACE(testing::Message() << library << " " << provider);
    GuestMiles game(library);
    const uint32_t listener = game.Ail("open_3D_listener", provider);
    // The listener's x and z differ from each other and from 0, so a gain computed from the
    // sample's absolute position, or a swapped axis in the answer below, would show.
    game.Ail("set_3D_position", listener, 10.0f, 0.0f, 5.0f);
    // The first three numbers are the direction faced and the last three are up. Facing +z with +y
    // up puts +x on the right.
    game.Ail("set_3D_orientation", listener, 0.0f, 0.0f, 1.0f, 0.0f, 1.0f, 0.0f);
    const uint32_t sample = Start3D(game, provider);
    game.Ail("set_3D_sample_distances", sample, 3.0f, 50.0f);
    // The sample is 16 - 10 = 6 away and the least distance is 3, so the gain is 3 / 6. The steady
    // wave's 0.5 becomes 0.25, all of it in the right channel.
    game.Ail("set_3D_position", sample, 16.0f, 0.0f, 5.0f);
    EXPECT_NEAR(game.Heard()[0], 0, 0.002);
    EXPECT_NEAR(game.Heard()[1], right, 0.002);
    // Facing the other way moves the same sound to the left without moving the sample.
    game.Ail("set_3D_orientation", listener, 0.0f, 0.0f, -1.0f, 0.0f, 1.0f, 0.0f);
    EXPECT_NEAR(game.Heard()[0], right, 0.002);
    // A null address skips that coordinate. Only x and z are asked for here, so the second float
    // at `out` is z.
    game.Ail("3D_position", listener, game.out, 0, game.out + 4);
    EXPECT_EQ(game.OutFloat(0), 10);
    EXPECT_EQ(game.OutFloat(1), 5);
    game.Ail("3D_position", sample, game.out, 0, 0);
    EXPECT_EQ(game.OutFloat(0), 16);
  }
}

TEST(Miles3D, TakesVolumesInTheFormOfItsVersion) {
  {
    GuestMiles game("Version 6.1");
    const uint32_t sample = Start3D(game, kFast2D);
    // Version 6.1 takes and returns the volume as an integer.
    game.Ail("set_3D_sample_volume", sample, 64);
    EXPECT_EQ(game.Ail("3D_sample_volume", sample), 64u);
  }
  GuestMiles game("Version 6.5");
  const uint32_t sample = Start3D(game, kFast2D);
  game.Ail("set_3D_sample_volume", sample, 0.3f);
  // Version 6.5 returns a float, which comes back on the x87 stack, so the integer result is 0 and
  // the value has to be taken from the FPU.
  EXPECT_EQ(game.Ail("3D_sample_volume", sample), 0u);
  EXPECT_EQ(std::bit_cast<float>(x87::StoreF32(game.ctx().fpu)), 0.3f);
}

TEST(Miles3D, Fast2DKeepsItsDataWhenItRefusesNew) {
  GuestMiles game("Version 6.5");
  const uint32_t sample = Start3D(game, kFast2D, 100);
  const uint32_t stereo = game.Bytes(Wave({1, 2}, 8000, 2));
  EXPECT_EQ(game.Ail("set_3D_sample_file", sample, stereo), 0u);
  EXPECT_EQ(game.LastError(), "Not mono data");
  // A sound description: format 17, which is IMA ADPCM, then the address and length of the data,
  // 11025 Hz, 4 bits and one channel. The rate is read back further down.
  const uint32_t adpcm = game.Words({17, game.Alloc(8), 8, 11025, 4, 1, 0, 8, 0});
  EXPECT_EQ(game.Ail("set_3D_sample_info", sample, adpcm), 0u);
  EXPECT_EQ(game.LastError(), "Not linear PCM data");
  // The old 100 frames of 2 bytes are still loaded and still playing, so a refusal must come
  // before the sample is touched.
  EXPECT_EQ(game.Ail("3D_sample_length", sample), 200u);
  EXPECT_EQ(game.Ail("3D_sample_status", sample), kPlaying);

  // The EAX provider accepts both the stereo and the ADPCM data that the fast one refuses.
  const uint32_t other = Start3D(game, kEax2);
  game.Ail("register_3D_EOS_callback", other, 0x1234);
  EXPECT_EQ(game.Ail("set_3D_sample_file", other, stereo), 1u);
  EXPECT_EQ(game.Ail("set_3D_sample_info", other, adpcm), 1u);
  EXPECT_EQ(game.Ail("3D_sample_playback_rate", other), 11025u);
  // Registering answers with the callback it replaces, which shows that loading new data has kept
  // the old one.
  EXPECT_EQ(game.Ail("register_3D_EOS_callback", other, 0), 0x1234u);
}

TEST(Miles3D, StartsAtTheBeginningAndResumesAtTheOffset) {
  GuestMiles game;
  const uint32_t sample = Start3D(game, kEax2);
  // Offsets are in bytes. Ten mixed frames advance 20 bytes, so a start that ignores the offset
  // ends at 20 and a resume from 400 ends at 420.
  for (const auto& [call, offset] :
       {std::pair{"start_3D_sample", 20u}, {"resume_3D_sample", 420u}}) {
    game.Ail("end_3D_sample", sample);
    game.Ail("set_3D_sample_offset", sample, 400);
    game.Ail(call, sample);
    game.Mix(10);
    EXPECT_EQ(game.Ail("3D_sample_offset", sample), offset);
  }
}

TEST(Miles3D, KeepsAnEnvironmentForEachProvider) {
  GuestMiles game;
  // Returns only the first word the attribute writes. Longer attributes leave the rest of their
  // structure at `out`, which the checks below use.
  const auto get = [&](uint32_t provider, const char* name) {
    game.Ail("3D_provider_attribute", provider, name, game.out);
    return Rd32(game.out);
  };
  EXPECT_EQ(get(kFast2D, "Maximum supported samples"), 64u);
  // An attribute that the provider lacks reads as -1. The word held 64 from the line before, so
  // the call has to write it.
  EXPECT_EQ(get(kFast2D, "EAX environment selection"), 0xFFFFFFFF);
  EXPECT_EQ(get(kEax2, "EAX3 echo depth"), 0xFFFFFFFF);
  game.Ail("set_3D_room_type", kEax3, 8);
  EXPECT_EQ(get(kEax3, "EAX environment selection"), 8u);
  // The room type set on kEax3 has not reached kEax1, whose environment is still 0. The three
  // floats after it belong to the same structure.
  EXPECT_EQ(get(kEax1, "EAX all parameters"), 0u);
  EXPECT_EQ((Rd<std::array<float, 3>>(game.out + 4)), (std::array{0.5f, 1.49f, 0.5f}));

  EXPECT_EQ(get(kEax2, "EAX all parameters"), static_cast<uint32_t>(-1000));
  // The read above left the whole structure at `out`, so changing its first word and setting it
  // back changes the room level alone. The same field is then read by its own name.
  Wr32(game.out, -700);
  EXPECT_EQ(game.Ail("set_3D_provider_preference", kEax2, "EAX all parameters", game.out), 0u);
  EXPECT_EQ(get(kEax2, "EAX2 room"), static_cast<uint32_t>(-700));
  // An answer of 1 is a refusal: first for a property of a later EAX than the provider's, then for
  // 16 given as the address of the value.
  EXPECT_EQ(game.Ail("set_3D_provider_preference", kEax1, "EAX2 room", game.out), 1u);
  EXPECT_EQ(game.Ail("set_3D_provider_preference", kEax2, "EAX2 room", 16), 1u);
}

TEST(Miles3D, OnlyTheOpenProviderHasAReverb) {
  for (const uint32_t closed : {kEax2, kEax1}) {
    GuestMiles game;
    game.Ail("open_3D_provider", kEax2);
    Start3D(game, kEax2, 500);
    // Closing kEax1, which was not opened, leaves the reverb of kEax2 alone; closing kEax2 itself
    // ends it.
    game.Ail("close_3D_provider", closed);
    // The sample lasts 500 frames, so after 600 it is over and whatever the next 2000 hold is the
    // reverb's tail.
    game.Mix(600);
    EXPECT_EQ(std::ranges::max(game.Mix(2000)) > 1e-4, closed == kEax1);
  }
}

TEST(Miles3D, EffectsLevelAndDistanceDecideWhatTheReverbGets) {
  const struct {
    const char* library;
    uint32_t provider;
    float level, distance_factor;
    // Whether a tail is heard after the sample has ended. A level of 0 or a distance factor of
    // 1000 keeps the sample out of the reverb, and a level of -1 still lets it in.
    bool rings;
  } cases[] = {{"Version 6.1", kEax2, 1, 1, true},   {"Version 6.1", kEax2, 0, 1, false},
               {"Version 6.1", kEax2, -1, 1, true},  {"Version 6.1", kEax2, 1, 1000, false},
               {"Version 6.5", kFast2D, 1, 1, true}, {"Version 6.5", kFast2D, 0, 1, false},
               {"Version 6.1", kFast2D, 1, 1, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    GuestMiles game(c.library);
    game.Ail("open_3D_provider", c.provider);
    // The room of the driver itself. It gives the fast provider a reverb in version 6.5 but not in
    // 6.1, as the last row shows.
    game.Ail("set_digital_master_room_type", game.driver, 6);
    const uint32_t sample = Start3D(game, c.provider, 500);
    game.Ail("set_3D_position", sample, 0.0f, 0.0f, 2.0f);
    game.Ail("set_3D_sample_effects_level", sample, c.level);
    game.Ail("set_3D_distance_factor", c.provider, c.distance_factor);
    game.Mix(600);
    EXPECT_EQ(std::ranges::max(game.Mix(2000)) > 1e-4, c.rings);
    game.Ail("set_3D_distance_factor", c.provider, 1.0f);
  }
}

TEST(Miles3D, LoopsAtItsRateUntilItIsStoppedOrReleased) {
  GuestMiles game;
  const uint32_t sample = Start3D(game, kEax2, 100);
  // A count of 0 loops without end.
  game.Ail("set_3D_sample_loop_count", sample, 0);
  game.Ail("set_3D_sample_playback_rate", sample, 2 * game.kRate);
  // At twice the mixer's rate, 260 mixed frames take 520 from the sample. That is five loops of
  // 100 and 20 frames more, so the offset is 20 * 2 = 40 bytes.
  game.Mix(260);
  game.Ail("stop_3D_sample", sample);
  EXPECT_EQ(game.Heard()[0], 0);
  EXPECT_EQ(game.Ail("3D_sample_status", sample), kStopped);
  EXPECT_EQ(game.Ail("3D_sample_offset", sample), 40u);
  game.Ail("resume_3D_sample", sample);
  EXPECT_GT(game.Heard()[0], 0);
  game.Ail("release_3D_sample_handle", sample);
  EXPECT_EQ(game.Heard()[0], 0);

  // Listeners and samples share one set of handles, so the handle just released for a sample comes
  // back for a listener, and then for a sample again.
  const uint32_t listener = game.Ail("open_3D_listener", kEax2);
  EXPECT_EQ(listener, sample) << "a handle is used again at once";
  game.Ail("close_3D_listener", listener);
  EXPECT_EQ(game.Ail("allocate_3D_sample_handle", kEax2), listener);
}

TEST(Miles3D, AppliesASamplesProperties) {
  GuestMiles game;
  const uint32_t sample = Start3D(game, kEax2);
  const float plain = game.Heard()[0];
  // The level is in hundredths of a decibel: -2000 is -20 dB, which is a tenth of the amplitude.
  EXPECT_EQ(game.Ail("set_3D_sample_preference", sample, "EAX2 sample direct", game.Put(-2000)),
            0u);
  EXPECT_NEAR(game.Heard()[0], plain / 10, 1e-5);
  // The sample belongs to kEax2, so an EAX 3 property is refused.
  EXPECT_EQ(game.Ail("set_3D_sample_preference", sample, "EAX3 sample exclusion", game.out), 1u);
  // Setting all parameters at once replaces the -2000 set before, and the plain level returns.
  EXPECT_EQ(game.Ail("set_3D_sample_preference", sample, "EAX sample all parameters", game.out),
            0u);
  EXPECT_NEAR(game.Heard()[0], plain, 1e-5);
}

}  // namespace
}  // namespace recomp::test
