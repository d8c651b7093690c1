// The low-pass filters that muffle a voice, designed once for a device rate and looked up by how
// much they lose at 5000 Hz.
#pragma once

#include <array>
#include <vector>

namespace recomp::audio {

// a1 and a2 of y = x * (1 + a1 + a2) - a1 * y1 - a2 * y2, which passes low frequencies unchanged.
// Two zeros are no filter.
using Poles = std::array<float, 2>;

// Entry i stands for a loss of i tenths of a decibel, up to 100 dB.
using LowPassTable = std::vector<Poles>;

// For the direct path: a two-pole filter that loses 0.94 of what is asked for.
LowPassTable DirectLowPassTable(int rate);
// For the reverb's send: two one-pole filters in a row.
LowPassTable SendLowPassTable(int rate);

// The filter that takes the linear gain from `lf` at low frequencies to `hf` at high ones. The
// level `lf` itself is for the caller to apply.
Poles LowPass(const LowPassTable& table, float lf, float hf);

// The p of z += (x - z) * (1 - p) for that gain at the angular frequency w.
double OnePole(double gain, double w);

}  // namespace recomp::audio
