// Voices for tests and benchmarks of the mixer.
#pragma once

#include <algorithm>
#include <cmath>
#include <deque>
#include <memory>
#include <numbers>
#include <utility>
#include <vector>

#include "audio/mixer.h"

namespace recomp::audio {

using Signal = std::vector<float>;

inline Signal Sine(double cycles_per_frame, int frames, double level = 0.5) {
  Signal signal(frames);
  for (int i = 0; i < frames; ++i) {
    signal[i] = static_cast<float>(level * std::sin(2 * std::numbers::pi * cycles_per_frame * i));
  }
  return signal;
}

class SignalSource final : public Source {
 public:
  SignalSource(Signal values, int channels, int rate)
      : Source(channels, rate), values_(std::move(values)) {}

  int Read(float* out, int frames) override {
    const size_t count = std::min<size_t>(frames * channels_, values_.size() - next_);
    std::copy_n(values_.begin() + next_, count, out);
    next_ += count;
    return static_cast<int>(count) / channels_;
  }
  bool Seek(int64_t frame) override {
    next_ = frame * channels_;
    return true;
  }

 private:
  Signal values_;
  size_t next_ = 0;
};

// A mixer without a device, and the voices that play on it.
struct Stage {
  explicit Stage(int rate = 48000) { mixer.OpenOffline(rate); }

  // As it is, with a gain of 1 on both sides.
  Voice& Play(Signal values, int channels = 1, int rate = 48000) {
    Voice& voice = voices.emplace_back();
    voice.src = std::make_unique<SignalSource>(std::move(values), channels, rate);
    voice.state = Voice::State::Playing;
    mixer.Add(&voice);
    return voice;
  }

  // Half of the voices are in an EAX room, muffled; the others use the master reverb.
  void PlayCrowd(int count) {
    mixer.digital_reverb().SetRoomType(9, 0);
    for (int i = 0; i < count; ++i) {
      Voice& voice =
          Play(Sine(0.01 + 0.001 * i, 44100, 0.02), 1 + i / 2 % 2, i % 3 ? 22050 : 44100);
      voice.loops = 0;
      if (i % 2) {
        voice.miles = Voice::Miles::k65;
        voice.wet = 0.5f;
      } else {
        voice.positional = voice.ds3d = true;
        voice.pos = {static_cast<float>(i - 16), 0, 3};
        voice.direct_hf = 0.3f;
        voice.send_lf = {0.8f};
        voice.send_hf = {0.2f};
      }
    }
  }

  // Left and right in turn.
  Signal Mix(int frames) {
    Signal out(2 * frames);
    for (int done = 0; done < frames; done += kChunk) {
      mixer.Mix(&out[2 * done], std::min(kChunk, frames - done));
    }
    return out;
  }
  Signal Left(int frames) {
    const Signal both = Mix(frames);
    Signal left(frames);
    for (int i = 0; i < frames; ++i) left[i] = both[2 * i];
    return left;
  }

  std::deque<Voice> voices;
  Mixer mixer;
};

}  // namespace recomp::audio
