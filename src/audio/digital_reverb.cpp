/*
 * Adds an artificial echo of a mono input to a mono or stereo mix. Input goes into a ring, is read
 * back after the predelay, and passes a low-pass, four parallel combs and two all-pass filters in
 * series. Open sizes the delay lines and wipes all settings, so it comes before the setters. A
 * deadline in milliseconds decides how long the reverb stays active: the setters and Wake arm it,
 * KeepAlive pushes it back, and Begin reports whether it has run out.
 */
#include "audio/digital_reverb.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "audio/numbers.h"

namespace recomp::audio {
namespace {

// The order differs from the parameters of SetReverb, where the predelay comes before the damping.
struct Room {
  float wet, time, damping, predelay;
};
constexpr std::array<Room, DigitalReverb::kRooms> kRoomTable = {{
    {0.0f, 1.493f, 0.5f, 0.011f},     {0.25f, 0.1f, 0.0f, 0.002f},
    {0.417f, 0.4f, 0.666f, 0.003f},   {0.75f, 1.499f, 0.166f, 0.011f},
    {0.208f, 0.478f, 0.0f, 0.004f},   {0.3f, 2.309f, 0.68f, 0.017f},
    {0.403f, 4.279f, 0.5f, 0.03f},    {0.5f, 3.961f, 0.5f, 0.029f},
    {0.5f, 2.886f, 1.304f, 0.022f},   {0.361f, 7.284f, 0.332f, 0.03f},
    {0.5f, 10.0f, 0.3f, 0.03f},       {0.153f, 0.259f, 0.55f, 0.03f},
    {0.361f, 1.493f, 0.5f, 0.011f},   {0.444f, 2.697f, 0.638f, 0.02f},
    {0.25f, 1.752f, 0.776f, 0.011f},  {0.111f, 3.145f, 0.472f, 0.088f},
    {0.111f, 2.767f, 0.224f, 0.011f}, {0.2f, 0.8f, 0.2f, 0.3f},
    {0.55f, 3.0f, 0.55f, 0.043f},     {0.12f, 0.8f, 0.18f, 0.1f},
    {0.208f, 1.652f, 1.5f, 0.012f},   {0.652f, 2.886f, 0.25f, 0.021f},
    {1.0f, 1.499f, 0.1f, 0.011f},     {0.875f, 8.392f, 1.388f, 0.011f},
    {0.139f, 10.0f, 1.5f, 0.011f},    {0.486f, 7.563f, 4.0f, 0.011f},
}};

// The delays share no simple ratio, so the echoes of the four combs seldom fall together. At 22050
// Hz the first is 655 samples long.
constexpr std::array kCombDelay = {0.0297f, 0.0371f, 0.0411f, 0.0437f};  // seconds
constexpr std::array kAllpassDelay = {0.005f, 0.0017f};
// They lose 60 dB in 96.854 and 32.924 ms.
constexpr std::array kAllpassFeedback = {0.7000465f, 0.6999996f};
constexpr float kDecayFloor = 0.001f;
constexpr double kPiOver8 = std::numbers::pi / 8;
// The damping that puts the cutoff at half the rate. There and at 0 the low-pass has both poles on
// the unit circle, and within the margin its float coefficients may put them outside.
constexpr float kNoDamping = 4;
constexpr float kDampingMargin = 1e-3f;
constexpr double kLowPassBias = 1e-10;  // keeps the feedback out of the denormal numbers
constexpr double kLeftTap = 0.25, kRightTap = 0.15;
constexpr float kOff = 1e-4f;
constexpr double kMsPerSecond = 1000;
constexpr uint32_t kTailMargin = 100;  // ms

// The sample is rounded before it is added, and the sum is taken in double, so it is clipped
// rather than overflowing.
void Accumulate(int32_t& sum, double sample) {
  sum = Saturated(static_cast<double>(sum) + NearestEvenOrZero(sample));
}

}  // namespace

void DigitalReverb::Open(int rate, int fragment, int max_predelay_ms) {
  *this = {};
  rate_ = rate;
  const int predelay = NearestEven(max_predelay_ms / kMsPerSecond * rate);
  // Rounds the predelay up to whole fragments. At 22050 Hz, 100 ms are 2205 samples; with
  // fragments of 256 that makes nine, or 2304 places.
  ring_.resize(fragment * ((4 * fragment + 4 * predelay - 1) / (4 * fragment)));
  // With more, a fragment would be written over input that has not been read yet.
  max_predelay_ = static_cast<int32_t>(ring_.size()) - fragment;
  // A line has at least one sample, since the filters read the oldest before they push.
  const auto samples = [rate](double seconds) { return std::max(NearestEven(seconds * rate), 1); };
  for (size_t i = 0; i < comb_.size(); ++i) comb_[i].s.resize(samples(kCombDelay[i]));
  for (size_t i = 0; i < allpass_.size(); ++i) allpass_[i].s.resize(samples(kAllpassDelay[i]));
}

void DigitalReverb::Design(float time, float damping) {
  k_ = {.allpass = kAllpassFeedback};
  for (size_t i = 0; time > 0 && i < k_.comb.size(); ++i) {
    // Chosen so that a loop loses 60 dB in the given time: for 1.493 s and the first delay of
    // 0.0297 s the gain is about 0.872. The loop's condition keeps a time of 0 from being divided
    // by.
    k_.comb[i] = static_cast<float>(std::pow(kDecayFloor, double{kCombDelay[i]} * (1 / time)));
  }
  // The cutoff is damping times an eighth of the rate, so 0.5 at 22050 Hz means about 1378 Hz.
  // From just below 4 upwards the filter is passed by, as in the last room of the table.
  if (damping > kNoDamping - kDampingMargin) {
    k_.undamped = true;
  } else if (damping >= kDampingMargin) {
    // Butterworth, by the bilinear transform.
    const double a = 1 / std::tan(damping * kPiOver8);
    const double b = 1 / (a * a + std::numbers::sqrt2 * a + 1);
    k_.a0 = static_cast<float>(b);
    k_.b1 = static_cast<float>(2 * (1 - a * a) * b);
    k_.b2 = static_cast<float>((1 - std::numbers::sqrt2 * a + a * a) * b);
  }
}

void DigitalReverb::SetReverb(float time, float predelay, float damping, uint32_t now_ms) {
  time_ = time;
  predelay_ = predelay;
  damping_ = damping;
  // Set before Arm, which takes its deadline from this. A time of 1.493 s with a predelay of 0.011
  // s gives 1504 ms.
  tail_ms_ = std::max(NearestEven((double{time} + predelay) * kMsPerSecond), 0);
  if (Audible() && !ring_.empty()) {
    Arm(now_ms);
    const int32_t behind = std::clamp(NearestEven(rate_ * double{predelay}), 0, max_predelay_);
    // Adding the size first keeps the unsigned difference from wrapping when the write position is
    // near the start.
    read_ = static_cast<uint32_t>((write_ + ring_.size() - behind) % ring_.size());
  }
  Design(time, damping);
}

void DigitalReverb::SetLevels(float dry, float wet, uint32_t now_ms) {
  dry_ = dry;
  wet_ = wet;
  if (Audible()) Arm(now_ms);
}

void DigitalReverb::SetRoomType(int room, uint32_t now_ms) {
  // A number outside the table throws std::out_of_range, before any setting has changed.
  const Room& chosen = kRoomTable.at(room);
  SetReverb(chosen.time, chosen.predelay, chosen.damping, now_ms);
  SetLevels(1, chosen.wet, now_ms);
}

bool DigitalReverb::Audible() const {
  return wet_ > kOff && time_ > kOff;
}

uint32_t DigitalReverb::HoldMs() const {
  return tail_ms_ + kTailMargin;
}

// A sample that sends nothing to the reverb does not prolong it.
void DigitalReverb::Wake(float sample_wet, uint32_t now_ms) {
  if (sample_wet > kOff && Audible()) Arm(now_ms);
}

void DigitalReverb::Arm(uint32_t now_ms) {
  active_ = true;
  timeout_ = now_ms + HoldMs();
}

bool DigitalReverb::Begin(uint32_t now_ms) {
  if (timeout_ < now_ms) active_ = false;
  return active_;
}

void DigitalReverb::KeepAlive(uint32_t now_ms) {
  // Once the deadline has passed, the unsigned difference wraps to a large number, so an expired
  // reverb is not revived here.
  if (timeout_ - now_ms < HoldMs()) timeout_ = now_ms + HoldMs();
}

// The frames must not exceed the fragment given to Open, or at the longest predelay new input
// covers what is still to be read. Writing goes first, so with no predelay the read finds this
// very input.
void DigitalReverb::Render(const int32_t* in, int frames, int32_t* out, bool stereo) {
  // Visits the next `frames` places of the ring, in pieces up to its end.
  const auto walk = [&](uint32_t& position, auto visit) {
    for (size_t left = frames; left > 0;) {
      const auto piece =
          std::span(ring_).subspan(position, std::min(left, ring_.size() - position));
      visit(piece);
      position = static_cast<uint32_t>((position + piece.size()) % ring_.size());
      left -= piece.size();
    }
  };
  walk(write_, [&](std::span<int32_t> piece) {
    std::copy_n(in, piece.size(), piece.begin());
    in += piece.size();
  });
  walk(read_, [&](std::span<int32_t> piece) { Run(piece, out, stereo); });
}

inline double DigitalReverb::Damp(double x) {
  // The history holds inputs already scaled by a0, which is why the older two enter the sum
  // without it.
  const double xa = x * k_.a0;
  const double y =
      k_.undamped ? x : ax2_ + 2.0 * ax1_ + xa - double{k_.b1} * y1_ - double{k_.b2} * y2_;
  ax2_ = ax1_;
  ax1_ = static_cast<float>(xa);
  y2_ = y1_;
  // Only the stored output gets the bias; the returned one is free of it.
  y1_ = static_cast<float>(y + kLowPassBias);
  return y;
}

// The output pointer is a reference because Render may call this twice, and the second piece must
// go on where the first stopped.
void DigitalReverb::Run(std::span<const int32_t> in, int32_t*& out, bool stereo) {
  const double g1 = k_.allpass[0], g2 = k_.allpass[1];
  for (const int32_t x : in) {
    const double y = Damp(x);
    std::array<double, 4> c;
    for (size_t i = 0; i < c.size(); ++i) {
      c[i] = comb_[i].Oldest();
      // What leaves the comb returns to it, weakened by its gain, together with the new input.
      comb_[i].Push(c[i] * k_.comb[i] + y);
    }
    // The order of the terms affects the rounding, so another order can change the output
    // slightly.
    const auto sum = static_cast<float>(c[1] + c[0] + c[3] + c[2]);

    const double v1 = allpass_[0].Oldest();
    const double u = g1 * v1 + sum;
    allpass_[0].Push(u);
    const auto m = static_cast<float>(v1 - g1 * u);

    // Both sides share the last filter's line, and differ only in how much of its input they take.
    const double v2 = allpass_[1].Oldest();
    const double w = kLeftTap * m + g2 * v2;
    // The line is fed with the left side's value alone; the right side's is worked out afresh and
    // not stored.
    allpass_[1].Push(w);
    Accumulate(*out++, v2 - g2 * w);
    if (stereo) Accumulate(*out++, v2 - g2 * (kRightTap * m + g2 * v2));
  }
}

}  // namespace recomp::audio
