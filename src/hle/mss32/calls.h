// What the handlers of the Miles interface share. Nearly all of them look like this one:
//
//   uint64_t hle_AIL_start_sample(Ctx& c) {
//     if (const LockedSample sample{c}) sample->Play();
//     return 0;
//   }
//   const Export r_AIL_start_sample("_AIL_start_sample@4", hle_AIL_start_sample);
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <type_traits>

#include "audio/decoders.h"
#include "hle/arguments.h"
#include "hle/mss32/state.h"
#include "runtime/imports/hle.h"

namespace recomp::hle::miles {

inline constexpr const char* kDll = "mss32.dll";

// Registers a function by its decorated name, which ends in the size of its arguments.
struct Export : Registrar {
  Export(const char* name, Fn fn, int32_t priority = 0);
};

// Null, with a warning, when the handle is not of that kind.
Sample* FindSample(uint32_t handle, bool is3d);
Stream* FindStream(uint32_t handle);

// The sound that a call's first argument names, and the audio lock for the length of a scope.
template <class T, bool kIs3d = false>
class LockedSound {
 public:
  explicit LockedSound(const Ctx& c) : handle_(Arg32(c, 0)) {
    if constexpr (std::is_same_v<T, Sample>) {
      sound_ = FindSample(handle_, kIs3d);
    } else {
      sound_ = FindStream(handle_);
    }
  }

  explicit operator bool() const { return sound_ != nullptr; }
  T* operator->() const { return sound_; }
  T& operator*() const { return *sound_; }

  // Destroys it and frees its handle.
  void Release() const {
    if (!sound_) return;
    std::is_same_v<T, Sample> ? state_->samples.erase(handle_) : state_->streams.erase(handle_);
    state_->free_blocks.push_back(handle_);
  }

 private:
  const LockedState state_;
  const uint32_t handle_;
  T* sound_ = nullptr;
};
using LockedSample = LockedSound<Sample>;
using Locked3DSample = LockedSound<Sample, true>;
using LockedStream = LockedSound<Stream>;

// An unknown handle has a status too, and gives no warning.
template <class Sounds>
uint32_t StatusIn(const Sounds& sounds, uint32_t handle) {
  const auto found = sounds.find(handle);
  return static_cast<uint32_t>(found == sounds.end() ? Status::kFree : StatusOf(found->second.v));
}

// These may run the guest's exception handlers, so they come before the lock.
std::optional<std::span<const uint8_t>> ReadableBytes(Ctx& c, gaddr address, uint32_t size);
std::optional<audio::WavInfo> WavInfoOf(Ctx& c, gaddr image);

// Gives a sample a copy of a WAVE file in guest memory. False, with a warning, when there is no
// such sample or the file cannot be played. It takes the lock itself.
bool SetFile(Ctx& c, uint32_t handle, gaddr image, bool is3d);

}  // namespace recomp::hle::miles
