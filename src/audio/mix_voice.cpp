// One voice's way through a chunk: from the resampler into the wet bus, the send bus and the direct
// mix. Every gain and coefficient moves in a straight line from where the last chunk left it.
#include <algorithm>
#include <cmath>

#include "audio/mixer.h"
#include "audio/numbers.h"

namespace recomp::audio {
namespace {

// Source frames for each output frame. No sound comes near it, but a damaged header may ask for
// millions, and the audio lock would not be free again.
constexpr double kMaxStep = 256;

class Ramp {
 public:
  Ramp(float from, float to, int frames)
      : value_(from), step_((to - from) / static_cast<float>(frames)) {}
  float Next() { return value_ += step_; }

 private:
  float value_, step_;
};

using Path = Voice::Path;
using Levels = Voice::Levels;
constexpr Path kUnfiltered{.level = 1};

// Hands each filtered frame to `take`, with its index.
void Filter(std::span<const Stereo> sound, int frames, const Path& from, const Path& to,
            Voice::FilterMemory& memory, auto take) {
  Ramp level(from.level, to.level, frames);
  Ramp first(from.poles[0], to.poles[0], frames), second(from.poles[1], to.poles[1], frames);
  Voice::FilterMemory past = memory;
  for (size_t i = 0; i < sound.size(); ++i) {
    const float gain = level.Next(), a1 = first.Next(), a2 = second.Next();
    Stereo frame = sound[i];
    for (size_t side = 0; side < frame.size(); ++side) {
      const float y = frame[side] * (1 + a1 + a2) - a1 * past[side][0] - a2 * past[side][1];
      past[side] = {y, past[side][0]};
      frame[side] = y * gain;
    }
    take(i, frame);
  }
  memory = past;
  for (auto& side : memory) std::ranges::for_each(side, Settle);
}

bool IsFinite(const Levels& levels) {
  float sum = levels.left + levels.right + levels.direct.level;
  for (const Path& send : levels.sends) sum += send.level;
  return std::isfinite(sum);
}

// False if the voice does not use the bus.
bool AddToSendBus(std::span<const Stereo> sound, int frames, const Path& from, const Path& to,
                  Voice::FilterMemory& memory, float volume, float* send) {
  if (from.level <= 0 && to.level <= 0) return false;
  Filter(sound, frames, from, to, memory, [send, volume](size_t i, const Stereo& frame) {
    send[2 * i] += frame[0] * volume;
    send[2 * i + 1] += frame[1] * volume;
  });
  return true;
}

void AddToDirectMix(std::span<const Stereo> sound, int frames, const Levels& from, const Levels& to,
                    Voice::FilterMemory& memory, bool filtered, float* out) {
  Ramp left(from.left, to.left, frames), right(from.right, to.right, frames);
  const auto add = [&](size_t i, const Stereo& frame) {
    out[2 * i] += left.Next() * frame[0];
    out[2 * i + 1] += right.Next() * frame[1];
  };
  if (filtered || from.direct != kUnfiltered || to.direct != kUnfiltered) {
    Filter(sound, frames, from.direct, to.direct, memory, add);
  } else {
    for (size_t i = 0; i < sound.size(); ++i) add(i, sound[i]);
  }
}

}  // namespace

void Mixer::MixVoice(Voice& v, float* out, int frames, bool reverb_active) {
  if (!v.src) return v.End();
  const double rate = v.rate > 0 ? double{v.rate} : v.src->rate();
  if (rate <= 0) return v.End();
  const auto sound =
      v.Resample(std::min(rate / rate_, kMaxStep), std::span(resampled_).first(frames));
  if (sound.empty()) return;

  const Gains gains = TargetGains(v);
  const float send_volume = v.volume * master_;
  Levels to{.left = gains.left,
            .right = gains.right,
            .direct = {v.direct_lf, LowPass(low_pass_, v.direct_lf, v.direct_hf)}};
  for (int bus = 0; bus < Reverb::kBuses; ++bus) {
    to.sends[bus] = {v.send_lf[bus], LowPass(send_low_pass_, v.send_lf[bus], v.send_hf[bus])};
  }
  // The game's floats arrive unchecked. Such a voice keeps its pace, but is not heard.
  const bool finite = IsFinite(to) && std::isfinite(send_volume);
  const Levels from = v.reached_.value_or(to);
  v.reached_ = finite ? to : Levels{};
  if (!finite) return;

  if (reverb_active && v.wet > 0) AddToWetBus(sound, gains.send, v.wet);
  bool sends = false;
  for (int bus = 0; bus < Reverb::kBuses; ++bus) {
    sends |= AddToSendBus(sound, frames, from.sends[bus], to.sends[bus], v.sy_[bus], send_volume,
                          sends_[bus].data());
  }
  AddToDirectMix(sound, frames, from, to, v.dy_, /*filtered=*/sends, out);
}

void Mixer::AddToWetBus(std::span<const Stereo> sound, float volume, float wet) {
  const int32_t level = miles65::WetGain(volume, master_, digital_.wet(), wet);
  if (level <= 0) return;
  digital_.KeepAlive(now_ms());
  const float gain = static_cast<float>(level) / miles65::kGainScale;
  for (size_t i = 0; i < sound.size(); ++i) wet_[i] += (sound[i][0] + sound[i][1]) / 2 * gain;
}

}  // namespace recomp::audio
