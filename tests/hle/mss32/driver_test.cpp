/*
 * Checks the driver as a whole: the volume law chosen from the library's version text,
 * preferences, master volume, shutdown, opening a device and reverb. Most expectations are levels
 * taken from the mixer while a steady tone at half of full scale plays, so 0.5 means a gain of 1.
 * Each test builds its own game, which opens the mixer offline before the driver. Only after a
 * shutdown does opening the driver reach for a real device.
 */
#include <SDL3/SDL_hints.h>

#include <array>

#include "hle/mss32/guest_miles.h"

namespace recomp::test {
namespace {

TEST(MilesDriver, FollowsTheLawOfTheVersionThatTheGameShips) {
  // The newer law lowers the centre to 1663/2048 of the older, about 0.406.
  constexpr float kCentre61 = 0.5f, kCentre65 = 0.5f * 1663 / 2048;
  // The text is found behind zero bytes too, hence the explicit length of 16. The minor number is
  // read whole, so 6.10 is above 6.5, and the first match decides. Text behind a mebibyte of other
  // data is not found, which leaves the older law.
  const std::pair<std::string, float> cases[] = {
      {"Version 6.1c", kCentre61},
      {std::string("MZ\0\0Version 6.5e", 16), kCentre65},
      {"Version 6.10", kCentre65},
      {"Version 6.4 Version 6.5", kCentre61},
      {std::string(1 << 20, 'x') + "Version 6.5", kCentre61}};
  for (const auto& [library, heard] : cases) {
    GuestMiles game(library);
    game.Ail("start_sample", game.Sample(game.Steady(999)));
    EXPECT_EQ(game.Heard(), (audio::Stereo{heard, heard})) << library.substr(0, 30);
  }
}

TEST(MilesDriver, KeepsPreferencesAndTheMasterVolume) {
  GuestMiles game;
  EXPECT_EQ(game.Ail("open_digital_driver", 0, 0, 0, 0), game.driver);
  // Setting returns the former value, here the default of 127.
  EXPECT_EQ(game.Ail("set_preference", 2, 100), 127u);
  EXPECT_EQ(game.Ail("get_preference", 2), 100u);
  EXPECT_EQ(game.Ail("get_preference", 7), 0u);
  EXPECT_EQ(GStr(game.Ail("set_redist_directory", "miles")), ".");
  game.Ail("start_sample", game.Sample(game.Steady(999)));
  // Volumes are clamped to 0 to 127: 64 gives 0.5 * 64 / 127, and 200 counts as 127.
  for (const auto& [volume, heard] : {std::pair{-5, 0.0f}, {64, 32 / 127.0f}, {200, 0.5f}}) {
    game.Ail("set_digital_master_volume", game.driver, volume);
    EXPECT_FLOAT_EQ(game.Heard()[0], heard);
  }
}

TEST(MilesDriver, ShutsDownAndUsesItsHandlesAgain) {
  GuestMiles game;
  const uint32_t sample = game.Sample(game.Steady(999));
  const uint32_t stream = game.Stream(game.Steady(999));
  game.Ail("start_sample", sample);
  game.Ail("start_stream", stream);
  // Marks the handle's memory, so that the 0 read at the end shows that reuse clears it.
  Wr32(sample, 5);
  game.Ail("shutdown");
  EXPECT_FALSE(audio::GetMixer().is_open());
  EXPECT_EQ(game.Ail("sample_status", sample), kFree);
  EXPECT_EQ(game.Ail("allocate_sample_handle", game.driver), 0u);

  audio::GetMixer().OpenOffline(game.kRate);
  EXPECT_EQ(game.Heard()[0], 0);
  EXPECT_EQ(game.Ail("open_digital_driver", 0, 0, 0, 0), game.driver);
  // Handles come back last one first, and samples and streams share them: the old stream's handle
  // now serves a sample.
  EXPECT_EQ(game.Ail("allocate_sample_handle", game.driver), stream);
  EXPECT_EQ(game.Ail("allocate_sample_handle", game.driver), sample);
  EXPECT_EQ(Rd32(sample), 0u);
}

TEST(MilesDriver, OpensTheDeviceOrSaysWhyNot) {
  GuestMiles game;
  game.Ail("shutdown");
  // No such audio driver exists, so the device cannot open and whatever needs it returns 0.
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "none", SDL_HINT_OVERRIDE);
  const std::string log =
      LogOf([&] { EXPECT_EQ(game.Ail("open_digital_driver", 0, 16, 2, 0), 0u); });
  EXPECT_NE(log.find("audio: "), std::string::npos);
  EXPECT_EQ(game.LastError(), "No digital audio device available");
  EXPECT_EQ(game.Ail("allocate_sample_handle", 0), 0u);
  EXPECT_EQ(game.Ail("allocate_3D_sample_handle", kEax2), 0u);
  EXPECT_EQ(game.Ail("open_3D_listener", kEax2), 0u);
  EXPECT_EQ(game.Ail("open_stream", 0, "music", 0), 0u);

  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE);
  EXPECT_NE(game.Ail("open_digital_driver", 0, 16, 2, 0), 0u);
  // A rate of 0 was asked for, which gives 44100.
  EXPECT_EQ(audio::GetMixer().rate(), 44100);
}

TEST(MilesDriver, SendsSamplesThroughItsReverb) {
  GuestMiles game;
  const uint32_t sample = game.Sample(game.Steady(999));
  game.Ail("start_sample", sample);
  game.Ail("set_digital_master_reverb_levels", game.driver, 0.5f, 0.75f);
  // The dry level halves the tone. The reverb adds nothing yet within these first frames.
  EXPECT_FLOAT_EQ(game.Heard()[0], 0.25f);
  game.Ail("digital_master_reverb_levels", game.driver, game.out, game.out + 4);
  game.Ail("set_digital_master_reverb", game.driver, 2.0f, 0.01f, 3.0f);
  EXPECT_EQ(LogOf([&] { game.Ail("set_digital_master_room_type", game.driver, -1); }),
            "warning: mss32: AIL_set_digital_master_room_type: room -1 out of range\n");
  // A null pointer skips the middle value. The others also show that the refused room changed
  // nothing.
  game.Ail("digital_master_reverb", game.driver, game.out + 8, 0, game.out + 12);
  EXPECT_EQ((Rd<std::array<float, 4>>(game.out)), (std::array{0.5f, 0.75f, 2.0f, 3.0f}));

  game.Ail("set_sample_reverb_levels", sample, 1.5f, 1.0f);
  // The sample's dry level of 1.5 counts as 1; otherwise this would be 0.375.
  EXPECT_FLOAT_EQ(game.Heard()[0], 0.25f);
  game.Mix(2000);
  EXPECT_EQ(game.Ail("sample_status", sample), kDone);
  // The sample of 999 frames is over, so what still sounds is the reverb's tail.
  EXPECT_GT(std::ranges::max(game.Mix(1000)), 0.001f);
}

}  // namespace
}  // namespace recomp::test
