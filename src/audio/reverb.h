// The reverb of the room that the game describes with EAX. One delay line holds what the voices
// send. Taps on it give the early reflections and the dense burst with which the late sound sets
// in, and feed a tail of eight lines and an echo. Every call needs the audio lock.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace recomp::audio {

// Gains are linear and times in seconds. Values outside their ranges count as the nearest limit.
struct ReverbParams {
  float size = 7.5f;  // metres
  float gain = 0.32f, gain_lf = 1;
  float decay_time = 1.49f, decay_hf_ratio = 0.83f, decay_lf_ratio = 1;
  float reflections_gain = 0.05f, reflections_delay = 0.007f;
  std::array<float, 3> reflections_pan{};  // of the pans only x is heard
  float late_reverb_gain = 1.26f, late_reverb_delay = 0.011f;
  std::array<float, 3> late_reverb_pan{};
  float diffusion = 1;
  float echo_time = 0.25f, echo_depth = 0;
  float modulation_time = 0.25f, modulation_depth = 0;
  float air_absorption_gain_hf = 0.994f;
  float hf_reference = 5000, lf_reference = 250;  // Hz
  bool decay_hf_limit = true;
};

class Reverb {
 public:
  static constexpr int kBuses = 1;

  // Both return the parameters to their defaults. A closed reverb renders nothing.
  void Open(int rate);
  void Close();
  // Takes effect over the next chunk.
  void Set(int bus, const ReverbParams& params);
  // Adds each bus's answer to its send to `out`. All are pairs of left and right.
  void Render(const float* const* sends, float* out, int frames);

  static constexpr int kLines = 8;
  template <class T>
  using PerLine = std::array<T, kLines>;

  struct Tap {
    int32_t delay = 0;
    float l = 0, r = 0;
  };

  // The parameters as the filters need them. Delays are in samples, and each `_a` is a pole.
  struct Setup {
    std::vector<Tap> reflections, burst;
    std::vector<Tap> feed;  // into the tail and the echo; only `l` counts
    float lf_a = 1;         // the input's high-pass; 1: none
    float burst_a = 0;      // the low-pass of the burst and the feed

    PerLine<int32_t> line_len{};
    PerLine<float> line_g{}, hf_a{};  // gain and damping of one pass
    float lfs_a = 0;                  // and its low shelf
    PerLine<float> lfs_gain{};
    float rot_c = 1, rot_s = 0;  // the rotation that mixes the lines
    float tail_in = 0;

    float echo_gain = 0, echo_feedback = 0, echo_a = 0;
    int32_t echo_delay = 1;
    float late_l = 1, late_r = 1;
    float mod_depth = 0, mod_step = 0;  // samples; radians for each sample

    // Makes room for the most taps that there can be. After it, Build allocates nothing.
    void Reserve();
    void Build(const ReverbParams& params, int rate);
  };

 private:
  // What the taps give for some frames.
  struct Sums;

  struct Bus {
    ReverbParams params;
    Setup s, prev;
    bool dirty = true;  // `s` does not follow `params` yet
    bool fade = false;  // this chunk goes over from the taps of `prev` to those of `s`

    // Their lengths are powers of two.
    std::vector<float> in, echo;
    PerLine<std::vector<float>> line;
    int32_t in_pos = 0, echo_pos = 0, line_pos = 0;
    float lf_x = 0, lf_z = 0;
    std::array<float, 2> burst_z{};
    float feed_z = 0, echo_z = 0;
    PerLine<float> hf_z{}, lfs_z{};
    double mod_phase = 0;

    int64_t idle = 0;   // frames since anything was sent
    bool quiet = true;  // the tail has died away, and the bus is skipped

    void Clear();
    void TakeInput(const float* send, int frames);
    void SumTaps(const Setup& setup, int frames, Sums& sums) const;
    std::array<float, 2> RunTail();
    float RunEcho();
    void SettleFilters();
  };

  void Apply(Bus& bus) const;
  void RenderBus(Bus& bus, const float* send, float* out, int frames) const;

  int32_t rate_ = 0;
  std::array<Bus, kBuses> buses_;
};

}  // namespace recomp::audio
