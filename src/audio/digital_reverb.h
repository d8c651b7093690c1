// The master reverb of Miles' digital driver: a predelay, a low-pass, four combs side by side and
// two allpass filters in a row, on integer samples. It switches itself off when nothing has been
// sent for as long as its tail lasts. Every `now_ms` is the mixer's clock, and every call needs the
// audio lock.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace recomp::audio {

class DigitalReverb {
 public:
  static constexpr float kScale = 1 << 26;  // a sample at full scale
  static constexpr int kRooms = 26;

  // Forgets all settings. `fragment` is the most frames that Render will be given.
  void Open(int rate, int fragment, int max_predelay_ms);

  // Time and predelay in seconds. The low-pass cuts off at `damping` eighths of the rate: at 0
  // nothing passes, and from 4 on everything.
  void SetReverb(float time, float predelay, float damping, uint32_t now_ms);
  // The levels are only kept here; the gain laws apply them.
  void SetLevels(float dry, float wet, uint32_t now_ms);
  // Sets all five. `room` is below kRooms.
  void SetRoomType(int room, uint32_t now_ms);
  float time() const { return time_; }
  float predelay() const { return predelay_; }
  float damping() const { return damping_; }
  float dry() const { return dry_; }
  float wet() const { return wet_; }

  // A sound with that wet level starts: switches the reverb on if it would be heard.
  void Wake(float sample_wet, uint32_t now_ms);
  void Arm(uint32_t now_ms);

  // For the mixer, in each chunk: whether the reverb is on; that a voice sends into it; and its
  // sound, added to `out`.
  bool Begin(uint32_t now_ms);
  void KeepAlive(uint32_t now_ms);
  void Render(const int32_t* in, int frames, int32_t* out, bool stereo);

 private:
  struct Line {
    std::vector<float> s;
    size_t i = 0;

    float Oldest() const { return s[i]; }
    void Push(double sample) {
      s[i] = static_cast<float>(sample);
      if (++i == s.size()) i = 0;
    }
  };
  struct Coefficients {
    std::array<float, 4> comb{};
    std::array<float, 2> allpass{};
    float a0 = 0, b1 = 0, b2 = 0;
    bool undamped = false;
  };

  void Design(float time, float damping);
  bool Audible() const;
  uint32_t HoldMs() const;
  double Damp(double x);
  void Run(std::span<const int32_t> in, int32_t*& out, bool stereo);

  int32_t rate_ = 0;
  float time_ = 0, predelay_ = 0, damping_ = 0;
  float dry_ = 1, wet_ = 1;
  int32_t tail_ms_ = 0;
  bool active_ = false;
  uint32_t timeout_ = 0;

  std::vector<int32_t> ring_;  // the predelay
  uint32_t write_ = 0, read_ = 0;
  int32_t max_predelay_ = 0;  // in samples
  std::array<Line, 4> comb_;
  std::array<Line, 2> allpass_;
  float ax1_ = 0, ax2_ = 0, y1_ = 0, y2_ = 0;  // the low-pass's last inputs, times a0, and outputs
  Coefficients k_;
};

}  // namespace recomp::audio
