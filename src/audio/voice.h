// One sound as the mixer sees it. It belongs to the layer that plays it (a DirectSound buffer, a
// Miles sample or stream, a movie's track). While it is in the mixer's list, every access needs the
// audio lock, and it has to leave the list before it or its source is destroyed.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "audio/low_pass.h"
#include "audio/reverb.h"
#include "audio/source.h"
#include "audio/vec3.h"

namespace recomp::audio {

// The most frames that are mixed, or read from a source, at a time.
inline constexpr int kChunk = 1024;

// Left, then right.
using Stereo = std::array<float, 2>;

struct Voice {
  // Only playing voices are mixed. The mixer sets Done; the owner sets the others.
  enum class State : int32_t { Idle, Playing, Paused, Done };
  // The version of Miles whose gain law applies.
  enum class Miles : uint8_t { k61, k65 };
  template <class T>
  using PerBus = std::array<T, Reverb::kBuses>;

  std::unique_ptr<Source> src;
  State state = State::Idle;
  Miles miles = Miles::k61;
  float volume = 1;
  // Miles: 0 (left) to 1. DirectSound: hundredths of a decibel, negative towards the left.
  float pan = 0.5f;
  float dry = 1;      // Miles 6.5 only
  float rate = 0;     // frames per second; 0 or less: the source's own
  int32_t loops = 1;  // passes to play; 0: for ever
  int32_t passes = 0;

  bool positional = false;
  bool ds3d = false;  // if positional, then by DirectSound's law
  bool dsound = false;
  bool head_relative = false;  // DirectSound: `pos` moves and turns with the listener
  Vec3 pos;
  float min_dist = 1, max_dist = 1e30f;

  // Linear gains at low and high frequencies: of the direct path, and into the send-bus reverb.
  float direct_lf = 1, direct_hf = 1;
  PerBus<float> send_lf{}, send_hf{};
  float wet = 0;  // into the digital master reverb

  bool eos = false;  // the mixer has reached the end; the owner clears it

  // Drops what was read ahead. Gains and filters go on as they were.
  void Seek(int64_t frame);
  // Starts a voice that stands still, and at once as loud as it is to be: its last gains may be
  // those of another sound. One that plays goes on.
  void Play();
  // Source frames, counted on from the last seek or the start of this pass.
  int64_t Position() const { return pos_; }

  // For the mixer: the next frames, `step` source frames apart. Fewer if the voice has ended.
  std::span<Stereo> Resample(double step, std::span<Stereo> out);
  void End();

  // Where the voice is: `frac_` of the way from frame `a_`, whose number is `pos_`, to `b_`.
  int64_t pos_ = 0;
  double frac_ = 0;
  bool primed_ = false;  // `a_` and `b_` are loaded
  bool at_end_ = false;  // `a_` is the last frame, and `b_` a copy of it
  Stereo a_{}, b_{};
  std::vector<float> buf_;  // read ahead, as the source gave it
  size_t buf_head_ = 0;     // its next frame

  // A low-pass and the level behind it.
  struct Path {
    float level = 0;
    Poles poles{};

    friend bool operator==(const Path&, const Path&) = default;
  };
  // Where a chunk's ramps end. The default is silence.
  struct Levels {
    float left = 0, right = 0;
    Path direct;
    PerBus<Path> sends{};
  };
  std::optional<Levels> reached_;  // by the last chunk; without it, the next one has no ramps

  // The direct and the send filters' last two outputs for each channel.
  using FilterMemory = std::array<std::array<float, 2>, 2>;
  FilterMemory dy_{};
  PerBus<FilterMemory> sy_{};
};

}  // namespace recomp::audio
