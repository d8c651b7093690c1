// The layouts in which a game can ask for a movie's pixels.
#pragma once

#include <cstdint>

namespace recomp::hle::bink {

// A pixel of a decoded frame.
struct Bgra {
  uint8_t b, g, r, a;
};

struct PixelLayout {
  uint32_t bytes_per_pixel;
  void (*convert_row)(const Bgra* from, uint32_t pixels, uint8_t* to);
};

// Null for a number that names none.
const PixelLayout* FindLayout(uint32_t surface_type);

}  // namespace recomp::hle::bink
