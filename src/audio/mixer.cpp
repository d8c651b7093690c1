/*
 * Sums the playing voices and two reverbs into stereo floats whenever SDL asks for more. Open
 * creates the stream, has Init prepare tables and buffers, and then lets it run; AudioCallback
 * calls Mix chunk by chunk. Within Mix, voices write to the output and to the reverbs' buses, the
 * reverbs add their sound, and the sum is limited. `mu_` keeps the mixing state whole between the
 * audio thread and the callers, while `device_mu_` puts openings and closings in order.
 */
#include "audio/mixer.h"

#include <SDL3/SDL_audio.h>
#include <SDL3/SDL_error.h>
#include <SDL3/SDL_init.h>

#include <algorithm>
#include <array>
#include <cfenv>
#include <cmath>

#include "audio/numbers.h"
#include "runtime/process/log.h"

namespace recomp::audio {
namespace {

constexpr int kChannels = 2;
constexpr int kFrameBytes = kChannels * sizeof(float);
constexpr int kMaxPredelayMs = 500;

Vec3 UnitOr(const Vec3& v, const Vec3& fallback) {
  constexpr float kNoDirection = 1e-6f;
  const auto length = static_cast<float>(Length(v));
  // A zero or NaN length fails the comparison and takes the fallback, so nothing is divided by it.
  return length > kNoDirection ? Vec3{v.x / length, v.y / length, v.z / length} : fallback;
}

}  // namespace

Mixer& GetMixer() {
  static Mixer& mixer = *new Mixer;
  return mixer;
}

bool Mixer::Open(int rate) {
  const std::lock_guard device_lock(device_mu_);
  if (open_) return true;
  if (!SDL_InitSubSystem(SDL_INIT_AUDIO)) {
    WarnF("audio: SDL audio init failed: %s\n", SDL_GetError());
    return false;
  }
  const SDL_AudioSpec spec{.format = SDL_AUDIO_F32, .channels = kChannels, .freq = rate};
  stream_ =
      SDL_OpenAudioDeviceStream(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &spec, AudioCallback, this);
  if (!stream_) {
    WarnF("audio: cannot open a playback device: %s\n", SDL_GetError());
    // SDL counts the users of a subsystem, so each successful init needs its own quit.
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
    return false;
  }
  // SDL opens the stream paused, so no callback runs before the buffers have their size.
  Init(rate);
  SDL_ResumeAudioStreamDevice(stream_);
  WarnF("audio: %d Hz stereo on SDL driver '%s'\n", rate, SDL_GetCurrentAudioDriver());
  return true;
}

void Mixer::OpenOffline(int rate) {
  const std::lock_guard device_lock(device_mu_);
  // Without a device, a second call starts over: new tables, and the clock back at 0.
  if (!stream_) Init(rate);
}

void Mixer::Close() {
  const std::lock_guard device_lock(device_mu_);
  open_ = false;
  if (stream_) {
    SDL_DestroyAudioStream(stream_);
    stream_ = nullptr;
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
  }
  // Taken only once the stream is gone: destroying it may wait for a callback, and the callback's
  // Mix needs this lock.
  const std::lock_guard lock(mu_);
  reverb_.Close();
}

void Mixer::Init(int rate) {
  const std::lock_guard lock(mu_);
  rate_ = rate;
  low_pass_ = DirectLowPassTable(rate);
  send_low_pass_ = SendLowPassTable(rate);
  reverb_.Open(rate);
  digital_.Open(rate, kChunk, kMaxPredelayMs);
  resampled_.resize(kChunk);
  for (std::vector<float>& send : sends_) send.resize(kChannels * kChunk);
  wet_.resize(kChunk);
  wet_int_.resize(kChunk);
  reverb_out_.resize(kChannels * kChunk);
  mixed_ = 0;
  // Set last, because is_open is read without the lock.
  open_ = true;
}

void Mixer::AudioCallback(void* mixer, SDL_AudioStream* stream, int wanted_bytes, int) {
  // This thread inherited its rounding mode from whichever of the game's threads opened the device.
  std::fesetround(FE_TONEAREST);
  std::array<float, kChannels * kChunk> chunk;
  // 12000 bytes are 1500 frames of 8. The last pass may take `left` below zero, which ends the
  // loop too.
  for (int left = wanted_bytes / kFrameBytes; left > 0; left -= kChunk) {
    const int frames = std::min(left, kChunk);
    static_cast<Mixer*>(mixer)->Mix(chunk.data(), frames);
    SDL_PutAudioStreamData(stream, chunk.data(), frames * kFrameBytes);
  }
}

void Mixer::Add(Voice* voice) {
  if (std::ranges::find(voices_, voice) != voices_.end()) return;
  // Reserved here to spare the audio thread. The list does not own the voice, which must be
  // removed before it is destroyed.
  voice->buf_.reserve(kChannels * kChunk);
  voices_.push_back(voice);
}

void Mixer::Remove(Voice* voice) {
  std::erase(voices_, voice);
}

void Mixer::SetListener(const Vec3& pos, const Vec3& face, const Vec3& up) {
  lpos_ = pos;
  // The older laws measure along these axes and need unit length; the 6.5 listener gets the
  // vectors as given.
  lface_ = UnitOr(face, {0, 0, 1});
  lup_ = UnitOr(up, {0, 1, 0});
  listener65_ = miles65::MakeListener(pos, face, up);
}

uint32_t Mixer::now_ms() const {
  // One copy, so that the rate tested is the rate divided by.
  const int rate = rate_;
  return rate ? static_cast<uint32_t>(mixed_ * 1000 / rate) : 0;
}

void Mixer::Mix(float* out, int frames) {
  const std::span samples(out, kChannels * frames);
  // Comes before the early return, so an unopened mixer yields silence.
  std::ranges::fill(samples, 0.0f);
  const std::lock_guard lock(mu_);
  if (rate_ == 0 || frames == 0) return;

  Voice::PerBus<const float*> sends;
  for (int bus = 0; bus < Reverb::kBuses; ++bus) {
    std::fill_n(sends_[bus].begin(), samples.size(), 0.0f);
    sends[bus] = sends_[bus].data();
  }
  // One answer serves the whole chunk: the wet bus is cleared, fed and rendered together or not at
  // all.
  const bool reverb_active = digital_.Begin(now_ms());
  if (reverb_active) std::fill_n(wet_.begin(), frames, 0.0f);

  for (Voice* voice : voices_) {
    if (voice->state == Voice::State::Playing) MixVoice(*voice, out, frames, reverb_active);
  }
  reverb_.Render(sends.data(), out, frames);
  if (reverb_active) AddDigitalReverb(out, frames);
  // Advanced after the voices, which thus share one now_ms within a chunk.
  mixed_ += frames;
  // NaN is tested first because clamp's comparisons would let it through.
  for (float& sample : samples) sample = std::isnan(sample) ? 0 : std::clamp(sample, -1.0f, 1.0f);
}

void Mixer::AddDigitalReverb(float* out, int frames) {
  // This reverb works in integers; dividing by the same scale below restores the level.
  for (int i = 0; i < frames; ++i) wet_int_[i] = NearestEven(wet_[i] * DigitalReverb::kScale);
  std::fill_n(reverb_out_.begin(), kChannels * frames, 0);
  digital_.Render(wet_int_.data(), frames, reverb_out_.data(), /*stereo=*/true);
  for (int i = 0; i < kChannels * frames; ++i) {
    out[i] += static_cast<float>(reverb_out_[i]) / DigitalReverb::kScale;
  }
}

}  // namespace recomp::audio
