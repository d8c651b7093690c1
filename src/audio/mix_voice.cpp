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

// A low-pass and the level behind it.
struct Path {
  float level = 0;
  Poles poles{};

  friend bool operator==(const Path&, const Path&) = default;
};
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

// Where the ramps of this chunk end. The default is silence.
struct Targets {
  Mixer::Gains gains;
  Path direct;
  Voice::PerBus<Path> sends{};
  float send_volume = 0;

  bool IsFinite() const {
    float sum = gains.left + gains.right + direct.level + send_volume;
    for (const Path& send : sends) sum += send.level;
    return std::isfinite(sum);
  }
};

void Reach(Voice& v, const Targets& targets) {
  v.cur_l_ = targets.gains.left;
  v.cur_r_ = targets.gains.right;
  v.cur_dlf_ = targets.direct.level;
  v.cur_da_ = targets.direct.poles;
  for (int bus = 0; bus < Reverb::kBuses; ++bus) {
    v.cur_slf_[bus] = targets.sends[bus].level;
    v.cur_sa_[bus] = targets.sends[bus].poles;
  }
  v.gains_valid_ = true;
}

// False if the voice does not use the bus.
bool AddToSendBus(Voice& v, std::span<const Stereo> sound, int frames, const Targets& to, int bus,
                  float* send) {
  const Path from{v.cur_slf_[bus], v.cur_sa_[bus]};
  if (from.level <= 0 && to.sends[bus].level <= 0) return false;
  Filter(sound, frames, from, to.sends[bus], v.sy_[bus],
         [send, volume = to.send_volume](size_t i, const Stereo& frame) {
           send[2 * i] += frame[0] * volume;
           send[2 * i + 1] += frame[1] * volume;
         });
  return true;
}

void AddToDirectMix(Voice& v, std::span<const Stereo> sound, int frames, const Targets& to,
                    bool filtered, float* out) {
  Ramp left(v.cur_l_, to.gains.left, frames), right(v.cur_r_, to.gains.right, frames);
  const auto add = [&](size_t i, const Stereo& frame) {
    out[2 * i] += left.Next() * frame[0];
    out[2 * i + 1] += right.Next() * frame[1];
  };
  const Path from{v.cur_dlf_, v.cur_da_};
  if (filtered || from != kUnfiltered || to.direct != kUnfiltered) {
    Filter(sound, frames, from, to.direct, v.dy_, add);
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

  Targets to{.gains = TargetGains(v),
             .direct = {v.direct_lf, LowPass(low_pass_, v.direct_lf, v.direct_hf)},
             .send_volume = v.volume * master_};
  for (int bus = 0; bus < Reverb::kBuses; ++bus) {
    to.sends[bus] = {v.send_lf[bus], LowPass(send_low_pass_, v.send_lf[bus], v.send_hf[bus])};
  }
  // The game's floats arrive unchecked. Such a voice keeps its pace, but is not heard.
  if (!to.IsFinite()) return Reach(v, {});
  if (!v.gains_valid_) Reach(v, to);

  if (reverb_active && v.wet > 0) AddToWetBus(sound, to.gains.send, v.wet);
  bool sends = false;
  for (int bus = 0; bus < Reverb::kBuses; ++bus) {
    sends |= AddToSendBus(v, sound, frames, to, bus, sends_[bus].data());
  }
  AddToDirectMix(v, sound, frames, to, /*filtered=*/sends, out);
  Reach(v, to);
}

void Mixer::AddToWetBus(std::span<const Stereo> sound, float volume, float wet) {
  const int32_t level = miles65::WetGain(volume, master_, digital_.wet(), wet);
  if (level <= 0) return;
  digital_.KeepAlive(now_ms());
  const float gain = static_cast<float>(level) / miles65::kGainScale;
  for (size_t i = 0; i < sound.size(); ++i) wet_[i] += (sound[i][0] + sound[i][1]) / 2 * gain;
}

}  // namespace recomp::audio
