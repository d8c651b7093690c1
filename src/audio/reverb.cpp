/*
 * Renders a room's reverb a chunk at a time and adds it to the output. A bus's send is mixed to
 * mono and written to the input line; taps on that line are then summed in blocks, and the tail
 * and echo, which feed back, run frame by frame on the filtered feed. New parameters wait until
 * the next Render, which builds a setup from them and fades from the old taps to the new over that
 * chunk. A bus whose sound has died away is cleared and skipped until something other than zero is
 * sent. Open must come before Render has any effect.
 */
#include "audio/reverb.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <span>
#include <utility>

#include "audio/numbers.h"

namespace recomp::audio {
namespace {

// The latest tap is at 524 ms and the latest echo at 250. The longest line has 100.7, and its
// modulation adds 4.
constexpr double kInputSeconds = 0.55, kEchoSeconds = 0.26, kLineSeconds = 0.1067;

// Taps are summed over a block of frames at a time, which the input line holds beyond its last tap.
constexpr int kBlock = 256;
// The input line's 550 ms leave 26 beyond the latest tap, and a block must fit in there. At 8000
// Hz 256 frames would last 32 ms, so the block shrinks to 160.
constexpr double kMaxBlockSeconds = 0.02;
using Block = std::array<float, kBlock>;

// A peak of -140 dB, under which a chunk counts as silent.
constexpr float kSilence = 1e-7f;
constexpr double kTurn = 2 * std::numbers::pi;

// Four lines take the feed inverted, so the signs cancel in the sum.
constexpr Reverb::PerLine<float> kInSign = {1, 1, -1, 1, -1, -1, 1, -1};
// Each line's modulation is an eighth of a turn ahead of the one before.
constexpr float kDiagonal = std::numbers::sqrt2_v<float> / 2;
constexpr Reverb::PerLine<float> kModCos = {1,  kDiagonal,  0, -kDiagonal,
                                            -1, -kDiagonal, 0, kDiagonal};
constexpr Reverb::PerLine<float> kModSin = {0, kDiagonal,  1,  kDiagonal,
                                            0, -kDiagonal, -1, -kDiagonal};
// Each side takes more of four lines than of the other four, so that the two correlate by 0.7.
constexpr float kOwnShare = 0.46289077f, kOtherShare = 0.18902948f;

// Rounds up to a power of two, which Wrapped needs: 5122 samples at 48 kHz become 8192. The line
// starts silent.
void Allocate(std::vector<float>& line, int samples) {
  line.assign(std::bit_ceil(static_cast<unsigned>(samples)), 0);
}

// The mask also brings negative positions round to the end: in a line of 8192, -1 gives 8191.
int32_t Wrapped(const std::vector<float>& line, int32_t position) {
  return position & (static_cast<int32_t>(line.size()) - 1);
}

float At(const std::vector<float>& line, int32_t position) {
  return line[Wrapped(line, position)];
}

// Lagrange's polynomial through four samples, `t` of the way from `position` to the one before.
float Between(const std::vector<float>& line, int32_t position, float t) {
  // At t = 0 the result is `y` and at t = 1 it is `y1`; the outer two samples only shape the curve
  // in between.
  const float newer = At(line, position + 1), y = At(line, position);
  const float y1 = At(line, position - 1), y2 = At(line, position - 2);
  return y + t * ((-newer / 3 - y / 2 + y1 - y2 / 6) +
                  t * (((newer + y1) / 2 - y) + t * ((y2 - newer) / 6 + (y - y1) / 2)));
}

// A one-pole low-pass that updates its memory and returns it. With a pole of 0 the input passes
// unchanged; the closer to 1, the slower it follows.
float Smooth(float& memory, float x, float pole) {
  return memory += (x - memory) * (1 - pole);
}

void AddTap(const std::vector<float>& line, int32_t start, float gain, std::span<float> sum) {
  if (gain == 0) return;
  while (!sum.empty()) {
    start = Wrapped(line, start);
    // Runs up to the end of the line, then goes on from its start, which keeps the wrap out of the
    // inner loop. From 1000 in a line of 1024, 256 frames split into 24 and 232.
    const size_t count = std::min(sum.size(), line.size() - start);
    const float* samples = &line[start];
    for (size_t i = 0; i < count; ++i) sum[i] += samples[i] * gain;
    sum = sum.subspan(count);
    start += static_cast<int32_t>(count);
  }
}

// Three rounds of turning pairs reach every line from every other, at a fraction of a matrix's
// cost.
void Rotate(Reverb::PerLine<float>& o, float cos, float sin) {
  for (int span = 1; span < Reverb::kLines; span *= 2) {
    for (int i = 0; i < Reverb::kLines; ++i) {
      // The pairs differ in one bit of their index and are taken from the member without it: for a
      // span of 2 these are 0-2, 1-3, 4-6 and 5-7.
      if (i & span) continue;
      const float first = o[i], second = o[i + span];
      o[i] = cos * first + sin * second;
      o[i + span] = cos * second - sin * first;
    }
  }
}

}  // namespace

struct Reverb::Sums {
  enum { kEarlyLeft, kEarlyRight, kBurstLeft, kBurstRight, kFeed, kCount };
  std::array<Block, kCount> of;

  // These are frames `done` to `done + count` of a chunk, over which `old` gives way to them.
  void FadeFrom(const Sums& old, int done, int count, int chunk) {
    for (int sum = 0; sum < kCount; ++sum) {
      for (int i = 0; i < count; ++i) {
        // The added 1 makes the last frame of the chunk reach the new taps fully. In a chunk of
        // 512, the first block of 256 ends at one half.
        const float share = static_cast<float>(done + i + 1) / static_cast<float>(chunk);
        of[sum][i] = old.of[sum][i] + (of[sum][i] - old.of[sum][i]) * share;
      }
    }
  }
};

void Reverb::Open(int rate) {
  Close();
  rate_ = rate;
  for (Bus& bus : buses_) {
    Allocate(bus.in, static_cast<int>(kInputSeconds * rate));
    Allocate(bus.echo, static_cast<int>(kEchoSeconds * rate));
    for (std::vector<float>& line : bus.line) Allocate(line, Nearest(kLineSeconds * rate));
    bus.s.Reserve();
    // Apply swaps the two setups, so both need the room.
    bus.prev.Reserve();
  }
}

void Reverb::Close() {
  *this = Reverb();
}

void Reverb::Set(int bus, const ReverbParams& params) {
  buses_.at(bus).params = params;
  // The setup is built in the next Render, so of several calls before it the last one counts.
  buses_.at(bus).dirty = true;
}

void Reverb::Render(const float* const* sends, float* out, int frames) {
  if (rate_ == 0 || frames < 1) return;
  for (Bus& bus : buses_) {
    const float* send = *sends++;
    if (bus.dirty) Apply(bus);
    if (std::any_of(send, send + 2 * frames, [](float x) { return x != 0; })) {
      bus.idle = 0;
      bus.quiet = false;
    } else {
      bus.idle += frames;
    }
    if (!bus.quiet) RenderBus(bus, send, out, frames);
  }
}

void Reverb::Apply(Bus& bus) const {
  // A quiet bus has no old sound to fade from.
  bus.fade = !bus.quiet;
  // Swapping keeps the vectors' capacity in both setups, so Build can refill the older one without
  // allocating.
  std::swap(bus.prev, bus.s);
  bus.s.Build(bus.params, rate_);
  bus.dirty = false;
}

void Reverb::RenderBus(Bus& bus, const float* send, float* out, int frames) const {
  const Setup& s = bus.s;
  const bool fade = std::exchange(bus.fade, false);
  const int block = std::clamp(static_cast<int>(kMaxBlockSeconds * rate_), 1, kBlock);
  Sums sums, old;
  float peak = 0;
  for (int done = 0; done < frames; done += block) {
    const int count = std::min(block, frames - done);
    // Has to come before SumTaps, which counts back from the position that this moves on.
    bus.TakeInput(send + 2 * done, count);
    bus.SumTaps(s, count, sums);
    if (fade) {
      bus.SumTaps(bus.prev, count, old);
      sums.FadeFrom(old, done, count, frames);
    }
    for (int i = 0; i < count; ++i) {
      const float early_left = Smooth(bus.burst_z[0], sums.of[Sums::kBurstLeft][i], s.burst_a) +
                               sums.of[Sums::kEarlyLeft][i];
      const float early_right = Smooth(bus.burst_z[1], sums.of[Sums::kBurstRight][i], s.burst_a) +
                                sums.of[Sums::kEarlyRight][i];
      // RunTail and RunEcho both read `feed_z`, so it must be brought up to date before them.
      Smooth(bus.feed_z, sums.of[Sums::kFeed][i], s.burst_a);
      const auto [late_left, late_right] = bus.RunTail();
      const float echo = bus.RunEcho();
      const float left = (echo + late_left) * s.late_l + early_left;
      const float right = (echo + late_right) * s.late_r + early_right;
      // After an overflow, what is not a number would circle in the lines for good.
      if (!std::isfinite(left + right)) return bus.Clear();
      *out++ += left;
      *out++ += right;
      peak = std::max({peak, std::abs(left), std::abs(right)});
    }
  }
  bus.SettleFilters();
  // By then the input line has been overwritten since the last sound. A silent chunk before that
  // could be just the gap ahead of a late tap.
  if (bus.idle > std::ssize(bus.in) && peak < kSilence) bus.Clear();
}

void Reverb::Bus::Clear() {
  std::ranges::fill(in, 0.0f);
  std::ranges::fill(echo, 0.0f);
  for (std::vector<float>& samples : line) std::ranges::fill(samples, 0.0f);
  lf_x = lf_z = feed_z = echo_z = 0;
  burst_z = {};
  hf_z = lfs_z = {};
  quiet = true;
}

void Reverb::Bus::TakeInput(const float* send, int frames) {
  for (int i = 0; i < frames; ++i) {
    float x = (send[2 * i] + send[2 * i + 1]) / 2;
    if (s.lf_a < 1) {
      lf_z = (s.lf_a + 1) / 2 * (x - lf_x) + s.lf_a * lf_z;
      Settle(lf_z);
      // `x` becomes the filtered sample, and `lf_x` keeps the unfiltered one for the next round.
      lf_x = std::exchange(x, lf_z);
    }
    in[in_pos] = x;
    in_pos = Wrapped(in, in_pos + 1);
  }
}

// For the frames that were taken last.
void Reverb::Bus::SumTaps(const Setup& setup, int frames, Sums& sums) const {
  const auto add_up = [&](const std::vector<Tap>& taps, float Tap::*side, Block& block) {
    const auto sum = std::span(block).first(frames);
    std::ranges::fill(sum, 0.0f);
    // `in_pos - frames` is the first of the frames just taken, and the tap's delay counts back
    // from there.
    for (const Tap& tap : taps) AddTap(in, in_pos - frames - tap.delay, tap.*side, sum);
  };
  add_up(setup.reflections, &Tap::l, sums.of[Sums::kEarlyLeft]);
  add_up(setup.reflections, &Tap::r, sums.of[Sums::kEarlyRight]);
  add_up(setup.burst, &Tap::l, sums.of[Sums::kBurstLeft]);
  add_up(setup.burst, &Tap::r, sums.of[Sums::kBurstRight]);
  add_up(setup.feed, &Tap::l, sums.of[Sums::kFeed]);
}

inline std::array<float, 2> Reverb::Bus::RunTail() {
  PerLine<float> o;
  if (s.mod_depth > 0) {
    const auto sin = static_cast<float>(std::sin(mod_phase));
    const auto cos = static_cast<float>(std::cos(mod_phase));
    // The tables hold the cosine and sine of i eighths of a turn, so the sum below is
    // sin(mod_phase + i * kTurn / 8), and one pair of calls serves all lines.
    for (int i = 0; i < kLines; ++i) {
      const float delay =
          static_cast<float>(s.line_len[i]) + s.mod_depth * (kModCos[i] * sin + kModSin[i] * cos);
      const auto whole = static_cast<int32_t>(delay);
      o[i] = Between(line[i], line_pos - whole, delay - static_cast<float>(whole));
    }
  } else {
    for (int i = 0; i < kLines; ++i) o[i] = At(line[i], line_pos - s.line_len[i]);
  }
  for (int i = 0; i < kLines; ++i) {
    const float damped = Smooth(hf_z[i], o[i] * s.line_g[i], s.hf_a[i]);
    // Adds a share of the low-passed signal, so low frequencies are scaled by about `lfs_gain` and
    // high ones pass. A gain of 1 changes nothing.
    o[i] = damped + (s.lfs_gain[i] - 1) * Smooth(lfs_z[i], damped, s.lfs_a);
  }
  // Summed here because Rotate overwrites `o`.
  const float even = o[0] + o[2] + o[4] + o[6], odd = o[1] + o[3] + o[5] + o[7];

  Rotate(o, s.rot_c, s.rot_s);
  const float feed = s.tail_in * feed_z;
  for (int i = 0; i < kLines; ++i) line[i][line_pos] = feed * kInSign[i] + o[i];
  // The lines are allocated at one size, so a single position serves them all.
  line_pos = Wrapped(line[0], line_pos + 1);
  mod_phase += s.mod_step;
  if (mod_phase > kTurn) mod_phase -= kTurn;
  return {kOtherShare * even + kOwnShare * odd, kOwnShare * even + kOtherShare * odd};
}

inline float Reverb::Bus::RunEcho() {
  Smooth(echo_z, At(echo, echo_pos - s.echo_delay), s.echo_a);
  // The low-pass lies inside the loop, so each repeat is duller than the last.
  echo[echo_pos] = s.echo_feedback * echo_z + feed_z;
  echo_pos = Wrapped(echo, echo_pos + 1);
  return echo_z * s.echo_gain;
}

void Reverb::Bus::SettleFilters() {
  Settle(feed_z);
  Settle(echo_z);
  std::ranges::for_each(burst_z, Settle);
  std::ranges::for_each(hf_z, Settle);
  std::ranges::for_each(lfs_z, Settle);
}

}  // namespace recomp::audio
