/*
 * Feeds arbitrary bytes to the layer reader, and aborts when a layer that it returns has a pixel
 * count other than width times height.
 */
#include <cstdlib>

#include "game_data/layers.h"
#include "mutate.h"
#include "resource_maker.h"

std::vector<std::vector<uint8_t>> FuzzSeeds() {
  using namespace recomp::test;
  const std::string sheet = Sheet(
      {Solid("a", 3, 2), {"b", 2, 2, {{1, 2, 0}, {0, 2, 1}}, {0, 1, 2, 31, 8, 0}, {1, 2}, 4, 1}});
  return {{sheet.begin(), sheet.end()}};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  for (const auto& [name, image] : qv::random_map::ReadLayers({data, size})) {
    if (image.argb.size() != static_cast<size_t>(image.w * image.h)) std::abort();
  }
  return 0;
}
