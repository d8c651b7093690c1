// The gain law of Miles 6.5: the mixer plays by it, and the Miles layer answers queries from it.
#pragma once

#include <cstdint>

#include "audio/vec3.h"

namespace recomp::audio::miles65 {

struct Levels {
  float left = 0, right = 0;  // linear
  float volume = 0;           // linear too: not the one that the game set
  float pan = 0;              // 0 (left) to 1
};

Levels FromVolumePan(float volume, float pan);
Levels FromLevels(float left, float right);
// The volume as the game sets it.
float ReportedVolume(const Levels& levels);

// Gains are whole numbers from 0 to kMaxGain, in units of 1 / kGainScale.
inline constexpr int32_t kGainScale = 2048;
inline constexpr int32_t kMaxGain = kGainScale;
int32_t DirectGain(float level, float master, float driver_dry, float dry);
int32_t WetGain(float volume, float master, float driver_wet, float wet);

struct Source {
  Vec3 pos;
  float volume = 1, min_dist = 1, max_dist = 1e30f;
};

struct Listener {
  Vec3 pos, face{0, 0, 1}, right{1, 0, 0};
  float rolloff = 1;
};

// The directions are taken at the lengths that they have.
Listener MakeListener(const Vec3& pos, const Vec3& face, const Vec3& up);
// A sound in space as the provider "Fast 2D" pans it.
Levels Fast2D(const Source& source, const Listener& listener);

}  // namespace recomp::audio::miles65
