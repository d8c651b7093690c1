// The one place where sound is made: all voices of DirectSound, Miles and Bink, both reverbs, and
// the playback device that asks for their sum.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

#include "audio/digital_reverb.h"
#include "audio/low_pass.h"
#include "audio/miles65.h"
#include "audio/reverb.h"
#include "audio/vec3.h"
#include "audio/voice.h"

struct SDL_AudioStream;

namespace recomp::audio {

class Mixer {
 public:
  Mixer() = default;
  ~Mixer() { Close(); }

  // The audio lock. It is not recursive. The lock of the movies and that of DirectSound's deferred
  // settings come before it, a queue source's own after it. Never call the game while holding it.
  std::mutex& mu() { return mu_; }

  // ---- Without the audio lock: these take it, or wait for the audio thread, which does.

  // Starts the default playback device; if there is none, logs why and returns false. The first to
  // open the mixer fixes its rate. Opening resets both reverbs and the clock.
  bool Open(int rate);
  // Opens it without a device, for a caller that runs Mix itself. Until Close, Open then succeeds
  // and leaves it so.
  void OpenOffline(int rate);
  // The voices, the listener and the rate stay.
  void Close();
  // One chunk of at most kChunk frames, as left and right floats from -1 to 1.
  void Mix(float* out, int frames);

  // ---- With or without it.

  bool is_open() const { return open_; }
  int rate() const { return rate_; }  // 0 until the mixer has been open

  // ---- With the audio lock held.

  // Adding a voice that is listed already does nothing, nor does removing one that is not.
  void Add(Voice* voice);
  void Remove(Voice* voice);

  void set_master(float gain) { master_ = gain; }
  void set_rolloff(float factor) { rolloff_ = factor; }  // of DirectSound's 3-D law
  void SetListener(const Vec3& pos, const Vec3& face, const Vec3& up);
  void SetReverb(int bus, const ReverbParams& params) { reverb_.Set(bus, params); }
  DigitalReverb& digital_reverb() { return digital_; }

  // How much has been mixed since the mixer was opened.
  uint32_t now_ms() const;

  // What the law of the voice's interface makes of its volume, pan and position.
  struct Gains {
    float left = 0, right = 0;
    float send = 0;  // the volume that the digital master reverb hears
  };
  Gains TargetGains(const Voice& voice) const;

 private:
  static void AudioCallback(void* mixer, SDL_AudioStream* stream, int wanted_bytes, int);
  void Init(int rate);
  void MixVoice(Voice& voice, float* out, int frames, bool reverb_active);
  void AddToWetBus(std::span<const Stereo> sound, float volume, float wet);
  void AddDigitalReverb(float* out, int frames);

  std::mutex mu_;
  std::mutex device_mu_;  // one opening or closing at a time; taken before `mu_`
  SDL_AudioStream* stream_ = nullptr;
  std::atomic<bool> open_ = false;
  std::atomic<int> rate_ = 0;
  float master_ = 1;
  LowPassTable low_pass_, send_low_pass_;

  // The buffers have a chunk's size from the start, so that mixing allocates nothing.
  std::vector<Stereo> resampled_;
  Reverb reverb_;
  Voice::PerBus<std::vector<float>> sends_;
  DigitalReverb digital_;
  std::vector<float> wet_;
  std::vector<int32_t> wet_int_, reverb_out_;
  uint64_t mixed_ = 0;

  Vec3 lpos_, lface_{0, 0, 1}, lup_{0, 1, 0};
  float rolloff_ = 1;
  miles65::Listener listener65_;

  std::vector<Voice*> voices_;
};

// The program's mixer. It is never destroyed: the game's threads may outlive the first one.
Mixer& GetMixer();

}  // namespace recomp::audio
