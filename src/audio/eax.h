// The environment effects of EAX 1, 2 and 3 in one form: the room and each sound's place in it, the
// ways in which the game reads and writes them, and what they mean to the mixer. Levels are in
// millibels and times in seconds. A `version` is 1, 2 or 3.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "audio/reverb.h"

namespace recomp::audio::eax {

float MbToGain(float millibels);
int32_t GainToMb(float gain);  // -10000 to 10000

// ---- The room

// Listener::flags: what follows a change of the room's size, and whether air limits the decay.
inline constexpr uint32_t kDecayTimeScale = 1;
inline constexpr uint32_t kReflectionsScale = 2;
inline constexpr uint32_t kReflectionsDelayScale = 4;
inline constexpr uint32_t kReverbScale = 8;
inline constexpr uint32_t kReverbDelayScale = 16;
inline constexpr uint32_t kDecayHfLimit = 32;
inline constexpr uint32_t kEchoTimeScale = 64;
inline constexpr uint32_t kModulationTimeScale = 128;

// The number after those of the presets.
inline constexpr uint32_t kCustomEnvironment = 26;

// As a provider starts. Up to `flags` this is the block of EAX 3, byte for byte.
struct Listener {
  uint32_t environment = 0;
  float environment_size = 7.5f;  // metres
  float environment_diffusion = 1;
  int32_t room = -1000, room_hf = -100, room_lf = 0;
  float decay_time = 1.49f, decay_hf_ratio = 0.83f, decay_lf_ratio = 1;
  int32_t reflections = -2602;
  float reflections_delay = 0.007f;
  std::array<float, 3> reflections_pan{};
  int32_t reverb = 200;
  float reverb_delay = 0.011f;
  std::array<float, 3> reverb_pan{};
  float echo_time = 0.25f, echo_depth = 0;
  float modulation_time = 0.25f, modulation_depth = 0;
  float air_absorption_hf = -5;  // for each metre
  float hf_reference = 5000, lf_reference = 250;
  float room_rolloff_factor = 0;
  uint32_t flags = kDecayTimeScale | kReflectionsScale | kReflectionsDelayScale | kReverbScale |
                   kReverbDelayScale | kDecayHfLimit;
  float volume = 0.5f, damping = 0.5f;  // EAX 1, kept for reading back

  friend bool operator==(const Listener&, const Listener&) = default;
};

// An unknown number gives the first.
Listener Preset(uint32_t environment);
ReverbParams ToReverb(const Listener& listener, int version);

// ---- A sound in it

// Source::flags: what distance changes by itself.
inline constexpr uint32_t kDirectHfAuto = 1;
inline constexpr uint32_t kRoomAuto = 2;
inline constexpr uint32_t kRoomHfAuto = 4;

// As a sample starts. Up to `flags` this is the block of EAX 3, byte for byte.
struct Source {
  int32_t direct = 0, direct_hf = 0, room = 0, room_hf = 0;
  int32_t obstruction = 0;
  float obstruction_lf_ratio = 0;
  int32_t occlusion = 0;
  float occlusion_lf_ratio = 0.25f, occlusion_room_ratio = 1.5f, occlusion_direct_ratio = 1;
  int32_t exclusion = 0;
  float exclusion_lf_ratio = 1;
  int32_t outside_volume_hf = 0;
  float doppler_factor = 0, rolloff_factor = 0, room_rolloff_factor = 0, air_absorption_factor = 1;
  uint32_t flags = kDirectHfAuto | kRoomAuto | kRoomHfAuto;
  float reverb_mix = -1;  // EAX 1, linear; below 0: none set

  friend bool operator==(const Source&, const Source&) = default;
};

// Linear gains for a voice's filters.
struct Levels {
  float direct_lf = 1, direct_hf = 1, room_lf = 1, room_hf = 1;
};
Levels SourceLevels(const Source& source, const Listener& listener, float distance,
                    float min_distance, int version);

// ---- The game's property blocks, at any alignment

inline constexpr size_t kListener1Bytes = 16, kListener2Bytes = 56, kListener3Bytes = 112;
inline constexpr size_t kSource2Bytes = 52, kSource3Bytes = 72;

void ReadListener1(const uint8_t* block, Listener* listener);
void ReadListener2(const uint8_t* block, Listener* listener);
void ReadListener3(const uint8_t* block, Listener* listener);
void WriteListener1(const Listener& listener, uint8_t* block);
void WriteListener2(const Listener& listener, uint8_t* block);
void WriteListener3(const Listener& listener, uint8_t* block);
void ReadSource2(const uint8_t* block, Source* source);
void ReadSource3(const uint8_t* block, Source* source);
void WriteSource2(const Source& source, uint8_t* block);
void WriteSource3(const Source& source, uint8_t* block);

// ---- The named attributes of a Miles provider

// Set the attribute from `value` or get it into `value`: 4 bytes, or 12 for the two pans. False if
// the version has none of that name.
bool ListenerAttribute(Listener* listener, std::string_view name, int version, void* value,
                       bool set);
bool SourceAttribute(Source* source, std::string_view name, int version, void* value, bool set);

// The reverb mix of EAX 1 falls by this much for each factor of ten.
inline constexpr double kMixMbPerDecade = 3333.3333;
inline constexpr int32_t kSilentMb = -10000;

}  // namespace recomp::audio::eax
