// A map as its generator knows it, for people who work on the generator: the levels side by side,
// each cell a square of pixels, turned as the player sees the map.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "random_map/generator/state.h"

namespace qv::random_map {

class MapPicture {
 public:
  explicit MapPicture(const Generator& map);

  bool WritePng(const std::string& path) const;

 private:
  using Colour = uint32_t;  // 0xRRGGBB.

  void Fill(Cell cell, Colour colour);
  Colour GroundOf(Cell cell) const;

  const Generator& map_;
  int32_t width_;
  int32_t height_;
  std::vector<Colour> pixels_;
};

}  // namespace qv::random_map
