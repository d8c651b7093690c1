// What samples and streams share: a voice of the mixer, its levels, and the callback at its end.
// Every use, the destructor's too, is under the audio lock.
#pragma once

#include <cstdint>

#include "audio/mixer.h"

namespace recomp::hle::miles {

using audio::Voice;

// Of the calls that take volumes as whole numbers.
inline constexpr int32_t kMaxVolume = 127;
float LevelOf(int32_t volume);
uint32_t VolumeOf(float level);

enum class Status : uint32_t { kFree = 1, kDone = 2, kPlaying = 4, kStopped = 8 };
Status StatusOf(const Voice& v);
uint32_t RateOf(const Voice& v);

struct Sound {
  Sound() = default;
  ~Sound() { LeaveMixer(); }
  Sound(const Sound&) = delete;
  Sound& operator=(const Sound&) = delete;

  Voice v;
  bool playing() const { return v.state == Voice::State::Playing; }
  bool paused() const { return v.state == Voice::State::Paused; }
  bool done() const { return v.state == Voice::State::Done; }
  void Start(int64_t frame);
  void Pause();     // if it plays
  void Continue();  // if it is paused
  void LeaveMixer();

  void SetLoopCount(int32_t count);  // 0 is for ever
  void SetRate(int32_t rate);        // 0 is the source's own
  // At the source's own rate; 0 without a source.
  int64_t FrameAt(int32_t ms) const;
  uint32_t MsAt(int64_t frame) const;

  // As the game gave them. ApplyVolume hands them to the voice, by its law.
  float vol = 1;
  float pan = 0.5f;
  float dry = 1;
  float wet = 0;
  void SetVolumePan(float new_vol, float new_pan);
  void SetReverbLevels(float new_dry, float new_wet);
  void ApplyVolume();
  void WakeReverb();

  uint32_t callback = 0;
  // Handles are used again at once, so only this number tells whether an end that was noticed a
  // moment ago is still this sound's. Whatever outdates such an end takes a new one.
  uint32_t seq = 0;
};

using Stream = Sound;

}  // namespace recomp::hle::miles
