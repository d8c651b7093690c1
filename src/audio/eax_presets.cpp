/*
 * Builds a complete set of room settings from a preset number. One table holds the fields that
 * vary between presets, and a second one, matched to it row by row, holds the two EAX 1 values
 * kept for reading back. Preset joins the two rows and leaves the other fields at the defaults of
 * Listener. Setting the environment by name and reading an EAX 1 block both begin with its result,
 * so settings made before them are lost.
 */
#include <iterator>

#include "audio/eax.h"

namespace recomp::audio::eax {
namespace {

// A row's position is its environment number, so rows can't be moved or inserted without
// renumbering. Row 0 repeats the defaults of Listener.
constexpr struct {
  float size, diffusion;
  int32_t room_hf;
  float decay_time, decay_hf_ratio;
  int32_t reflections;
  float reflections_delay;
  int32_t reverb;
  float reverb_delay, echo_time, echo_depth, modulation_time, modulation_depth;
  // 63 sets the six flags up to kDecayHfLimit; 31 leaves that one out, so air does not limit the
  // decay. No row scales the echo or modulation time with the size.
  uint32_t flags;
} kPresets[] = {
    {7.5f, 1, -100, 1.49f, 0.83f, -2602, 0.007f, 200, 0.011f, 0.25f, 0, 0.25f, 0, 63},
    {1.4f, 1, -6000, 0.17f, 0.1f, -1204, 0.001f, 207, 0.002f, 0.25f, 0, 0.25f, 0, 63},
    {1.9f, 1, -454, 0.4f, 0.83f, -1646, 0.002f, 53, 0.003f, 0.25f, 0, 0.25f, 0, 63},
    {1.4f, 1, -1200, 1.49f, 0.54f, -370, 0.007f, 1030, 0.011f, 0.25f, 0, 0.25f, 0, 63},
    {2.5f, 1, -6000, 0.5f, 0.1f, -1376, 0.003f, -1104, 0.004f, 0.25f, 0, 0.25f, 0, 63},
    {11.6f, 1, -300, 2.31f, 0.64f, -711, 0.012f, 83, 0.017f, 0.25f, 0, 0.25f, 0, 63},
    {21.6f, 1, -476, 4.32f, 0.59f, -789, 0.02f, -289, 0.03f, 0.25f, 0, 0.25f, 0, 63},
    {19.6f, 1, -500, 3.92f, 0.7f, -1230, 0.02f, -2, 0.029f, 0.25f, 0, 0.25f, 0, 63},
    {14.6f, 1, 0, 2.91f, 1.3f, -602, 0.015f, -302, 0.022f, 0.25f, 0, 0.25f, 0, 31},
    {36.2f, 1, -698, 7.24f, 0.33f, -1166, 0.02f, 16, 0.03f, 0.25f, 0, 0.25f, 0, 63},
    {50.3f, 1, -1000, 10.05f, 0.23f, -602, 0.02f, 198, 0.03f, 0.25f, 0, 0.25f, 0, 63},
    {1.9f, 1, -4000, 0.3f, 0.1f, -1831, 0.002f, -1630, 0.03f, 0.25f, 0, 0.25f, 0, 63},
    {1.8f, 1, -300, 1.49f, 0.59f, -1219, 0.007f, 441, 0.011f, 0.25f, 0, 0.25f, 0, 63},
    {13.5f, 1, -237, 2.7f, 0.79f, -1214, 0.013f, 395, 0.02f, 0.25f, 0, 0.25f, 0, 63},
    {7.5f, 0.3f, -270, 1.49f, 0.86f, -1204, 0.007f, -4, 0.011f, 0.125f, 0.95f, 0.25f, 0, 63},
    {38, 0.3f, -3300, 1.49f, 0.54f, -2560, 0.162f, -229, 0.088f, 0.125f, 1, 0.25f, 0, 63},
    {7.5f, 0.5f, -800, 1.49f, 0.67f, -2273, 0.007f, -1691, 0.011f, 0.25f, 0, 0.25f, 0, 63},
    {100, 0.27f, -2500, 1.49f, 0.21f, -2780, 0.3f, -1434, 0.1f, 0.25f, 1, 0.25f, 0, 31},
    {17.5f, 1, -1000, 1.49f, 0.83f, -10000, 0.061f, 500, 0.025f, 0.125f, 0.7f, 0.25f, 0, 63},
    {42.5f, 0.21f, -2000, 1.49f, 0.5f, -2466, 0.179f, -1926, 0.1f, 0.25f, 1, 0.25f, 0, 63},
    {8.3f, 1, 0, 1.65f, 1.5f, -1363, 0.008f, -1153, 0.012f, 0.25f, 0, 0.25f, 0, 31},
    {1.7f, 0.8f, -1000, 2.81f, 0.14f, 429, 0.014f, 1023, 0.021f, 0.25f, 0, 0.25f, 0, 63},
    {1.8f, 1, -4000, 1.49f, 0.1f, -449, 0.007f, 1700, 0.011f, 0.25f, 0, 1.18f, 0.348f, 63},
    {1.9f, 0.5f, 0, 8.39f, 1.39f, -115, 0.002f, 985, 0.03f, 0.25f, 0, 0.25f, 1, 31},
    {1.8f, 0.6f, -400, 17.23f, 0.56f, -1713, 0.02f, -613, 0.03f, 0.25f, 1, 0.81f, 0.31f, 31},
    {1, 0.5f, -151, 7.56f, 0.91f, -626, 0.02f, 774, 0.03f, 0.25f, 0, 4, 1, 31},
};

// These are copied as they are, without SetEffectVolume or SetDamping. Preset 1 thus has a volume
// of 0.25 with the room at -1000, while setting that volume by name would put the room at -1602.
constexpr struct {
  float volume, damping;
} kEax1Presets[] = {
    {0.5f, 0.5022f},    {0.25f, 0.4026f},   {0.4173f, 0.6638f}, {0.6531f, 0.1625f},
    {0.2082f, 0.0967f}, {0.5f, 0.888f},     {0.4032f, 0.5038f}, {0.5f, 0.5032f},
    {0.5f, 1.3f},       {0.3614f, 0.3281f}, {0.5f, 0.2974f},    {0.1531f, 0.5474f},
    {0.3614f, 0.5038f}, {0.4441f, 0.6352f}, {0.25f, 0.5f},      {0.111f, 0.5026f},
    {0.111f, 0.4965f},  {0.1941f, 0.4957f}, {1.0f, 0.5022f},    {0.097f, 0.1712f},
    {0.2082f, 1.5f},    {0.6524f, 0.2473f}, {1.0f, 0.8074f},    {0.876f, 1.39f},
    {0.1392f, 0.6625f}, {0.4864f, 0.8069f},
};
// Preset checks its number against kCustomEnvironment alone before it indexes both tables, so both
// must have exactly that many rows.
static_assert(std::size(kPresets) == kCustomEnvironment &&
              std::size(kEax1Presets) == kCustomEnvironment);

}  // namespace

Listener Preset(uint32_t environment) {
  // kCustomEnvironment itself also lands here, so the result then reports environment 0, not 26.
  if (environment >= kCustomEnvironment) environment = 0;
  const auto& row = kPresets[environment];
  // Fields not named here, such as room, the pans and the air absorption, take their defaults from
  // Listener. The names must stay in the order of its declaration, or this won't compile.
  return {.environment = environment,
          .environment_size = row.size,
          .environment_diffusion = row.diffusion,
          .room_hf = row.room_hf,
          .decay_time = row.decay_time,
          .decay_hf_ratio = row.decay_hf_ratio,
          .reflections = row.reflections,
          .reflections_delay = row.reflections_delay,
          .reverb = row.reverb,
          .reverb_delay = row.reverb_delay,
          .echo_time = row.echo_time,
          .echo_depth = row.echo_depth,
          .modulation_time = row.modulation_time,
          .modulation_depth = row.modulation_depth,
          .flags = row.flags,
          .volume = kEax1Presets[environment].volume,
          .damping = kEax1Presets[environment].damping};
}

}  // namespace recomp::audio::eax
