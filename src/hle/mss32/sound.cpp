/*
 * Turns what the game asks of a sound into the state of its mixer voice. Start resets the voice,
 * gives the sound a new number and only then adds it to the mixer; Pause and Continue change the
 * state and leave that number alone. Levels are stored as the game gave them, then ApplyVolume
 * copies them to the voice according to its law. The rest converts between the game's units and
 * those of the voice.
 */
#include "hle/mss32/sound.h"

#include <algorithm>
#include <cmath>

#include "hle/mss32/state.h"

namespace recomp::hle::miles {
namespace {

constexpr int64_t kMsPerSecond = 1000;

}  // namespace

using audio::GetMixer;

float LevelOf(int32_t volume) {
  // Clamped first, so 200 gives 1 and -5 gives 0.
  return static_cast<float>(std::clamp(volume, 0, kMaxVolume)) / kMaxVolume;
}

uint32_t VolumeOf(float level) {
  return static_cast<uint32_t>(std::lround(level * kMaxVolume));
}

Status StatusOf(const Voice& v) {
  if (v.state == Voice::State::Playing) return Status::kPlaying;
  return v.state == Voice::State::Paused ? Status::kStopped : Status::kDone;
}

uint32_t RateOf(const Voice& v) {
  if (v.rate > 0) return static_cast<uint32_t>(std::lround(v.rate));
  return v.src ? v.src->rate() : 0;
}

void Sound::Start(int64_t frame) {
  v.Seek(frame);
  v.passes = 0;
  v.eos = false;
  v.reached_.reset();
  v.state = Voice::State::Playing;
  // An end that was collected before this start no longer matches and is dropped.
  seq = S().NextSeq();
  GetMixer().Add(&v);
  WakeReverb();
}

void Sound::Pause() {
  if (playing()) v.state = Voice::State::Paused;
}

void Sound::Continue() {
  if (!paused()) return;
  v.Play();
  GetMixer().Add(&v);
  WakeReverb();
}

void Sound::LeaveMixer() {
  GetMixer().Remove(&v);
}

void Sound::SetLoopCount(int32_t count) {
  v.loops = std::max(count, 0);
}

void Sound::SetRate(int32_t rate) {
  v.rate = static_cast<float>(rate);
}

int64_t Sound::FrameAt(int32_t ms) const {
  // The product is taken in 64 bits: one minute at 44100 Hz is 2,646,000,000 before the division,
  // too much for 32.
  return v.src ? int64_t{v.src->rate()} * ms / kMsPerSecond : 0;
}

uint32_t Sound::MsAt(int64_t frame) const {
  if (!v.src || v.src->rate() == 0) return 0;
  return static_cast<uint32_t>(frame * kMsPerSecond / v.src->rate());
}

void Sound::SetVolumePan(float new_vol, float new_pan) {
  vol = new_vol;
  pan = new_pan;
  ApplyVolume();
}

void Sound::SetReverbLevels(float new_dry, float new_wet) {
  dry = std::clamp(new_dry, 0.0f, 1.0f);
  wet = std::clamp(new_wet, 0.0f, 1.0f);
  ApplyVolume();
  if (playing()) WakeReverb();
}

void Sound::ApplyVolume() {
  v.volume = vol;
  v.pan = pan;
  if (v.positional) return;  // its provider has the say in the rest
  v.wet = wet;
  if (v.miles == Voice::Miles::k65) {
    v.dry = dry;
  } else {
    // The older law knows no dry level; a filter with one gain for all frequencies stands in.
    v.direct_lf = v.direct_hf = dry * GetMixer().digital_reverb().dry();
  }
}

void Sound::WakeReverb() {
  // Reads the voice's level, not the sound's, so ApplyVolume has to run before it.
  GetMixer().digital_reverb().Wake(v.wet, GetMixer().now_ms());
}

}  // namespace recomp::hle::miles
