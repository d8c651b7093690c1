// Everything that the Miles interface remembers. The audio lock guards it, and is never held while
// guest code may run: in a callback, or to make guest memory readable.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "audio/eax.h"
#include "audio/mixer.h"
#include "hle/mss32/sample.h"

namespace recomp::hle::miles {

inline constexpr size_t kProviderCount = 4;
inline constexpr uint32_t kPrefMixerChannels = 1;

struct Timer {
  uint32_t cb = 0;
  uint32_t user = 0;
  std::chrono::microseconds period{0};
  bool running = false;
  std::chrono::steady_clock::time_point next{};
};

struct State {
  // The game's own Miles is 6.5 or later: it passes volumes as floats and expects that gain law.
  bool float_api = false;
  Voice::Miles MilesOf(Prov prov = Prov::kFast2D) const;

  // They steer nothing, and only go back to the game.
  std::map<uint32_t, uint32_t> prefs{
      {0, 131}, {kPrefMixerChannels, 64}, {2, 127}, {35, 64}, {42, 8}};
  std::string last_error;
  uint32_t error_buf = 0;
  uint32_t redist_buf = 0;
  struct FileCallbacks {
    uint32_t open = 0;
    uint32_t close = 0;
    uint32_t read = 0;
  } file;

  // A handle is the address of an empty block of guest memory. The one released last is used first.
  std::vector<uint32_t> free_blocks;
  uint32_t NewBlock();  // 0 when the guest's heap is full

  uint32_t driver = 0;
  int32_t master = kMaxVolume;
  bool service_started = false;
  bool IsDriver(uint32_t handle) const { return handle != 0 && handle == driver; }

  std::map<uint32_t, Sample> samples;
  std::map<uint32_t, Stream> streams;
  uint32_t NewSample(bool is3d, Prov prov);
  uint32_t seq = 0;
  uint32_t NextSeq() { return ++seq; }

  std::map<uint32_t, Timer> timers;
  uint32_t next_timer = 1;

  uint32_t listener = 0;
  audio::Vec3 lpos{0, 0, 0};
  audio::Vec3 lface{0, 0, 1};
  audio::Vec3 lup{0, 1, 0};
  float distance_factor = 1;
  bool IsListener(uint32_t handle) const { return handle != 0 && handle == listener; }

  std::array<uint32_t, kProviderCount> provider_names{};
  std::array<audio::eax::Listener, kProviderCount> eax;
  Prov active = Prov::kFast2D;  // the provider whose environment the reverb plays
  audio::eax::Listener& EaxOf(Prov prov) { return eax[static_cast<size_t>(prov)]; }
  void ApplyEaxAll();
};

// The state, and the audio lock for the length of a scope.
class LockedState {
 public:
  State* operator->() const;
  State& operator*() const { return *operator->(); }

 private:
  const std::lock_guard<std::mutex> lock_{audio::GetMixer().mu()};
};

// For those whose caller holds the lock.
State& S();

}  // namespace recomp::hle::miles
